import { readList, readRecord, readText } from '#shared/values.ts'
import { unwrapResult } from './envelope.ts'
import { request } from './request.ts'

/** What the maker configures for every client. */

export type AvatarPreset = { title: string; url: string }

/** The service's answer, unread: `shared/models/catalogue.ts` makes the one catalogue of it, here and on the host. */
export const fetchClientConfigModels = (modelType = 'text'): Promise<unknown> =>
  request.get('/api/client-config/models', { params: { modelType: modelType.trim().toLowerCase() || 'text' } })

export async function fetchAvatarPresets(presetType = 'user'): Promise<AvatarPreset[]> {
  const type = presetType.trim().toLowerCase() === 'agent' ? 'agent' : 'user'
  const answer = await request.get('/api/client-config/avatar-presets', { params: { type } })
  return readList(Array.isArray(answer) ? answer : unwrapResult(answer, '获取头像列表失败'))
    .map(readRecord)
    .map(({ title, url }) => ({ title: readText(title), url: readText(url) }))
    .filter(({ url }) => url !== '')
}

/** For `applyClientConfig` of the user store, and for the readers of further fields. */
export const syncClientConfig = async (options?: { timeoutMs: number }) =>
  unwrapResult(await request.get('/api/client-config/sync', options), '同步客户端配置失败')

export const fetchReferralRewardConfig = async () =>
  unwrapResult(await request.get('/api/client-config/referral-reward'), '获取邀请奖励配置失败')
