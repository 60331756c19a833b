import type { UserState } from './userRecord.ts'

/** Who somebody is on this machine, also before the service has given them a number. */
export const resolveAccountId = ({
  userId,
  phone,
  username,
}: Pick<UserState, 'userId' | 'phone' | 'username'>): string =>
  [userId, phone, username].map((part) => String(part ?? '').trim()).find(Boolean) ?? ''
