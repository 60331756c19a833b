import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { request } from './request.ts'
import { useUserStore } from '../session/user.ts'
import { fetchUserTokenDetailPage, pollClientState } from './account.ts'
import { fetchAvatarPresets } from './clientConfig.ts'

const get = vi.spyOn(request, 'get')
beforeEach(() => {
  get.mockReset()
  setActivePinia(createPinia())
})

it('avatar presets come with or without an envelope; one without a picture is dropped', async () => {
  get.mockResolvedValueOnce([{ title: ' 猫 ', url: 'a.png ' }, { title: 'x' }])
  expect(await fetchAvatarPresets('AGENT ')).toEqual([{ title: '猫', url: 'a.png' }])
  expect(get).toHaveBeenCalledWith('/api/client-config/avatar-presets', { params: { type: 'agent' } })
  get.mockResolvedValueOnce({ code: 500 })
  await expect(fetchAvatarPresets()).rejects.toThrow('获取头像列表失败')
})

describe('the client poll', () => {
  const lost = vi.fn().mockRejectedValue(new Error('no answer'))
  it.each([
    [undefined, { getClientPlatform: async () => 'mac-m' }, 'mac-m'],
    ['Windows', { getClientPlatform: async () => 'mac-m' }, 'windows'],
    [undefined, { getClientPlatform: async () => 'linux', getPlatform: async () => 'darwin' }, 'mac-inter'],
    [undefined, { getClientPlatform: lost, getPlatform: lost }, undefined],
  ])('platform %s on host %o is %s', async (platform, host, sent) => {
    vi.stubGlobal('launcher', host)
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('X11; Linux')
    get.mockResolvedValue({ code: 200, data: { nickname: 'x' } })
    expect(await pollClientState({ platform, version: '1.7.8' })).toEqual({ nickname: 'x' })
    expect(get).toHaveBeenCalledWith('/user/poll', { params: { platform: sent, version: '1.7.8', build: undefined } })
  })

  it('a failure forgets the expiring points of the account that asked, and of no other', async () => {
    const user = useUserStore()
    const fail = (during: () => void) =>
      get.mockImplementationOnce(async () => {
        during()
        throw new Error('offline')
      })
    user.$patch({ token: 'a', expiringPoints7Days: 3, expiryBalanceSource: 'poll' })
    fail(() => {
      user.token = 'b'
    })
    await expect(pollClientState()).rejects.toThrow('offline')
    expect(user.expiringPoints7Days).toBe(3)
    fail(() => undefined)
    await expect(pollClientState()).rejects.toThrow('offline')
    expect(user.expiringPoints7Days).toBeNull()
  })
})

it('the points ledger is asked page by page', async () => {
  const post = vi.spyOn(request, 'post').mockResolvedValue({ code: 200, data: {} })
  await fetchUserTokenDetailPage({ pageNum: '3', pageSize: 0 })
  expect(post).toHaveBeenCalledWith('/user/token/detail/page', {
    startDate: undefined,
    endDate: undefined,
    pageNum: 3,
    pageSize: 10,
  })
})
