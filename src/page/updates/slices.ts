import type { Ref } from 'vue'
import { createSlice } from '../look/slice.ts'

/** The card in the chat that offers a newer client. */
export interface ClientUpdate {
  readonly optionalUpdateCardVisible: Readonly<Ref<boolean>>
  readonly optionalUpdateLatestVersion: Readonly<Ref<string>>
  readonly optionalUpdateCardActionText: Readonly<Ref<string>>
  dismissOptionalUpdateCard(): void
  openOptionalUpdateCard(): void
}
export const clientUpdateSlice = createSlice<ClientUpdate>('client update')
