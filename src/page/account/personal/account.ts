import type { UserState } from '../../session/userRecord.ts'

/** How somebody is called, and by what the service knows them. */
export function describeAccount({
  nickname,
  username,
  phone,
  userId,
}: Pick<UserState, 'nickname' | 'username' | 'phone' | 'userId'>) {
  const [own, login, number, id] = [nickname, username, phone, String(userId)].map((text) => text.trim())
  const name = own || login || number || '当前用户'
  return { name, initial: [...name][0]!.toUpperCase(), id: login || number || (id && `ID ${id}`) || '个人中心' }
}
