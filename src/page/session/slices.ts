import type { ComputedRef, Ref } from 'vue'
import { createSlice } from '../look/slice.ts'

/** What every screen of the workbench may know of the workbench itself. `workbench/slices.ts` lends all slices, in order. */

export interface Navigation {
  /** Key of the chosen menu entry; see `workbench/menu.ts`. */
  readonly activeMenu: Readonly<Ref<string>>
  /** Raised each time the chat's entry is chosen, also when the chat is open already. */
  readonly chatMenuReselectSignal: Readonly<Ref<number>>
  openMenu(key: string): void
  refreshActiveSection(): void
  /** True until the workbench has finished its start. */
  readonly dashboardInitializing: Readonly<Ref<boolean>>
  readonly clientPlatform: Readonly<Ref<'windows' | 'mac' | ''>>
  readonly imUnreadTotal: ComputedRef<number>
  /** What the contacts page itself counts; undefined until it has. */
  readonly imConversationUnreadTotal: Ref<number | undefined>
  openPersonalCenter(): void
  openPointsDetailDialog(): void
}
export const navigationSlice = createSlice<Navigation>('navigation')

export interface Onboarding {
  completeOnboardingTask(taskId: string): boolean
  restartOnboardingTour(): void
}
export const onboardingSlice = createSlice<Onboarding>('onboarding')

export interface InviteCard {
  readonly inviteCardCollapsed: Readonly<Ref<boolean>>
  dismissInviteCard(): void
  openInviteGiftDialog(): void
}
export const inviteCardSlice = createSlice<InviteCard>('invite card')
