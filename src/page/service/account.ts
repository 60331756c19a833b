import { readNumber } from '#shared/values.ts'
import { launcher } from '../launcher/launcher.ts'
import { request } from './request.ts'
import { useUserStore } from '../session/user.ts'
import { unwrapResult } from './envelope.ts'

/** Under which name the service releases the client for this machine. */
export type ReleasePlatform = 'windows' | 'mac-inter' | 'mac-m'

const isReleasePlatform = (name: unknown): name is ReleasePlatform =>
  ['windows', 'mac-inter', 'mac-m'].includes(name as string)

/** A system's own name does not tell the processor: a Mac counts as the older kind. */
function mapSystemName(name: string | undefined): ReleasePlatform | undefined {
  if (isReleasePlatform(name)) return name
  const system = name?.trim().toLowerCase() ?? ''
  if (['win32', 'windows'].includes(system)) return 'windows'
  return ['darwin', 'mac'].includes(system) ? 'mac-inter' : undefined
}

async function resolvePollPlatform(given?: string): Promise<ReleasePlatform | undefined> {
  const known = mapSystemName(given)
  if (known) return known
  const released = await launcher()
    .getClientPlatform?.()
    .catch(() => undefined)
  if (isReleasePlatform(released)) return released
  const agent = navigator.userAgent.toLowerCase()
  return (
    mapSystemName(
      await launcher()
        .getPlatform?.()
        .catch(() => undefined),
    ) ?? (agent.includes('windows') ? 'windows' : agent.includes('mac') ? 'mac-inter' : undefined)
  )
}

/** The news of the account and the client, for `applyPollPayload` of the user store. */
export async function pollClientState({
  platform,
  version,
  build,
}: { platform?: string; version?: string; build?: number } = {}) {
  const user = useUserStore()
  const { token } = user
  const params = { platform: await resolvePollPlatform(platform), version, build }
  try {
    return unwrapResult(await request.get('/user/poll', { params }), '轮询客户端状态失败')
  } catch (error) {
    // The last known figure may be wrong by now, but only for the account that it belongs to.
    if (user.token === token) user.applyExpiryBalance(undefined, 'poll')
    throw error
  }
}

/** The signed-in user's record, for `applyUserInfoPayload` of the user store. */
export const getCurrentUserInfo = async () => unwrapResult(await request.get('/user/info'), '获取用户信息失败')

export const checkIn = async () => unwrapResult(await request.post('/user/check-in'), '签到失败')

export const updateAvatar = async ({ avatar, nickname }: { avatar?: string | null; nickname?: string | null }) =>
  unwrapResult(
    await request.put('/user/avatar', { avatar: avatar ?? '', nickname: nickname ?? '' }),
    '更新用户信息失败',
  )

export type TokenDetailQuery = {
  startDate?: string
  endDate?: string
  pageNum?: number | string
  pageSize?: number | string
}

export const fetchUserTokenDetailPage = async ({ startDate, endDate, pageNum, pageSize }: TokenDetailQuery = {}) =>
  unwrapResult(
    await request.post('/user/token/detail/page', {
      startDate,
      endDate,
      pageNum: readNumber(pageNum) || 1,
      pageSize: readNumber(pageSize) || 10,
    }),
    '获取积分明细失败',
  )
