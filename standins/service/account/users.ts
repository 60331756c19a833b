import { createHash, randomBytes, randomInt } from 'node:crypto'
import { DAY_MS } from '../core/time.ts'
import type { Id } from '../core/store.ts'
import type { World } from '../core/world.ts'

export interface User {
  /** Inside the exact range: clients send user ids back as numbers. */
  id: number
  phone: string
  username: string
  nickname: string
  avatar: string
  isCreator: boolean
  needProfileConfig: boolean
  inviteCode: string
  llmApiKey: string
  points: number
  createdAt: number
  /** Created for the story that the world tells: answers messages by itself. */
  resident?: boolean
}

interface Session {
  /** The token's hash: the database alone lets nobody in. */
  id: string
  userId: number
  createdAt: number
  newUser: boolean
}

export interface LedgerEntry {
  id: Id
  userId: number
  bizType: string
  bizTypeText: string
  changePoints: number
  pointFlow: 'IN' | 'OUT'
  balanceAfterPoints: number
  createdAt: number
  expiresAt?: number
  modelName?: string
  remark?: string
  uncachedPromptTokens?: number
  cachedPromptTokens?: number
  completionTokens?: number
  totalTokens?: number
  /** From which of the user's points a charge was taken. */
  chargedByPool?: Record<string, number>
}

export const users = (world: World) => world.store.of<User>('user')
export const ledger = (world: World) => world.store.of<LedgerEntry>('ledger')
const sessions = (world: World) => world.store.of<Session>('session')

const hashOf = (token: string): string => createHash('sha256').update(token).digest('hex')

export const secret = (bytes = 24): string => randomBytes(bytes).toString('base64url')

export function openSession(world: World, user: User, newUser: boolean): string {
  const token = secret()
  sessions(world).put({ id: hashOf(token), userId: user.id, createdAt: Date.now(), newUser })
  return token
}

export const sessionOf = (world: World, token: string): Session | undefined =>
  token ? sessions(world).get(hashOf(token)) : undefined

export function userOfToken(world: World, token: string): User | undefined {
  const session = sessionOf(world, token)
  return session && users(world).get(session.userId)
}

export function endAllSessions(world: World): void {
  for (const { id } of sessions(world).all()) sessions(world).remove(id)
}

const WELCOME_POINTS = 2000

export function createUser(world: World, phone: string, fields: Partial<User> = {}): User {
  return world.store.together(() => {
    let id: number
    do id = randomInt(10_000_000, 99_999_999)
    while (users(world).get(id))
    const user = users(world).put({
      id,
      phone,
      username: `user_${id}`,
      nickname: `用户${phone.slice(-4)}`,
      avatar: `${world.filesUrl}/static/avatars/user-${(id % 8) + 1}.svg`,
      isCreator: false,
      needProfileConfig: true,
      inviteCode: randomBytes(4).toString('hex').toUpperCase(),
      llmApiKey: `sk-local-${secret()}`,
      points: 0,
      createdAt: Date.now(),
      ...fields,
    })
    return changePoints(world, user.id, WELCOME_POINTS, {
      bizType: 'REGISTER_REWARD',
      bizTypeText: '注册奖励',
      remark: '欢迎来到 Quelvar',
      expiresAt: Date.now() + 30 * DAY_MS,
    })
  })
}

type Reason = Pick<LedgerEntry, 'bizType' | 'bizTypeText'> & Partial<LedgerEntry>

/** The only way to change a balance: every change leaves a line in the ledger. */
export function changePoints(world: World, userId: number, change: number, reason: Reason): User {
  return world.store.together(() => {
    const user = users(world).get(userId)
    if (!user) throw new Error(`no user ${userId}`)
    const points = user.points + change
    const gift = Math.min(-change, expiringPoints(world, user))
    ledger(world).put({
      id: world.store.nextId(),
      userId,
      createdAt: Date.now(),
      ...reason,
      ...(change < 0
        ? {
            chargedByPool: {
              ...(gift ? { GIFT: gift } : {}),
              ...(-change > gift ? { PRINCIPAL: -change - gift } : {}),
            },
          }
        : {}),
      changePoints: Math.abs(change),
      pointFlow: change < 0 ? 'OUT' : 'IN',
      balanceAfterPoints: points,
    })
    return users(world).change(userId, { points })
  })
}

/** Rewards that end within a week, as far as the balance still holds them. */
export function expiringPoints(world: World, user: User): number {
  const now = Date.now()
  const ending = ledger(world)
    .filter((entry) => entry.userId === user.id && entry.pointFlow === 'IN' && (entry.expiresAt ?? 0) > now)
    .filter((entry) => (entry.expiresAt ?? 0) < now + 7 * DAY_MS)
    .reduce((sum, entry) => sum + entry.changePoints, 0)
  return Math.max(0, Math.min(user.points, ending))
}
