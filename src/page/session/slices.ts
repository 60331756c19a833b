import type { ComputedRef, Ref } from 'vue'
import { createSlice } from '../look/slice.ts'

/** What every screen of the workbench may know of the workbench itself. `workbench/slices.ts` lends all slices, in order. */

export interface Navigation {
  /** Key of the chosen menu entry; see `workbench/menu.ts`. */
  readonly activeMenu: Readonly<Ref<string>>
  /** Raised each time the chat's entry is chosen, also when the chat is open already. */
  readonly chatMenuReselectSignal: Readonly<Ref<number>>
  /** An application fills the window: nobody sees what happens in the open place. */
  readonly isPlaceCovered: Readonly<Ref<boolean>>
  openMenu(key: string): Promise<void>
  /** After a choice in the spine, also of the place that is open already. */
  onMenuChosen(step: (key: string) => void): () => void
  /** What the open place shows is read again, after the agents of this machine have changed. */
  refreshActiveSection(): Promise<void>
  /** True until the workbench has finished its start. */
  readonly dashboardInitializing: Readonly<Ref<boolean>>
  readonly clientPlatform: Readonly<Ref<'windows' | 'mac' | ''>>
  readonly imUnreadTotal: ComputedRef<number>
  /** What the contacts page itself counts; undefined until it has. */
  readonly imConversationUnreadTotal: Ref<number | undefined>
}
export const navigationSlice = createSlice<Navigation>('navigation')

/** What the account's own area opens over any screen. The spine shows a way to each that is there. */
export interface AccountEntries {
  openPersonalCenter?(): void
  openPointsDetailDialog?(): void
  /** The benefit centre: check-in, invitations and tutorials. */
  openInviteGiftDialog?(options?: { focusVideoRewards?: boolean }): void
}
export const accountEntriesSlice = createSlice<AccountEntries>('account entries')

/** The balance in the spine. */
export interface PointsDisplay {
  readonly displayedPoints: Readonly<Ref<number>>
  readonly isCounting: Readonly<Ref<boolean>>
  /** After points were earned: reads the balance and counts up to it. */
  refreshRewardBalance(): Promise<void>
}
export const pointsDisplaySlice = createSlice<PointsDisplay>('points display')

export interface Onboarding {
  completeOnboardingTask(taskId: string): boolean
  restartOnboardingTour(): void
}
export const onboardingSlice = createSlice<Onboarding>('onboarding')

export interface InviteCard {
  readonly inviteCardCollapsed: Readonly<Ref<boolean>>
  dismissInviteCard(): void
}
export const inviteCardSlice = createSlice<InviteCard>('invite card')
