import type { AccountEntries } from '../session/slices.ts'

/** What the account's own area opens over any screen, a line for each. The spine shows a way to every one of them. */
export const createAccountEntries = ({ openInviteGiftDialog }: Pick<AccountEntries, 'openInviteGiftDialog'>): AccountEntries => ({
  openInviteGiftDialog,
})
