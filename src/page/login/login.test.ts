import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { request } from '../service/request.ts'
import { router } from '../app/router.ts'
import { useUserStore } from '../session/user.ts'
import { finalizeLogin } from './finalizeLogin.ts'
import { legalDocs } from './legal.ts'
import { useWechatQr } from './wechatQr.ts'

beforeEach(() => {
  vi.useFakeTimers()
  setActivePinia(createPinia())
  vi.spyOn(router, 'replace').mockResolvedValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

describe('the QR panel', () => {
  const code = { code: 200, data: { sceneStr: 'scene', qrcodeUrl: 'qr.png' } }
  let answers: unknown[] = []

  function openPanel() {
    const get = vi.spyOn(request, 'get').mockImplementation(async (path) => {
      const answer = path.endsWith('/qrcode') ? code : (answers.shift() ?? { code: 200, data: { status: 'WAITING' } })
      if (answer instanceof Error) throw answer
      return answer
    })
    const outcome = { success: vi.fn(), needBindPhone: vi.fn() }
    const scope = effectScope()
    const panel = scope.run(() => useWechatQr(outcome))!
    return { ...panel, ...outcome, scope, polls: () => get.mock.calls.length - 1 }
  }
  const status = (data: object) => ({ code: 200, data })
  const poll = (times = 1) => vi.advanceTimersByTimeAsync(2000 * times)

  it.each([
    [[{ status: ' success ', loginData: { token: 't' } }], 'SUCCESS', '', { success: [{ token: 't' }] }],
    [[{ status: 'SUCCESS', loginData: { token: ' ' } }], 'WAITING', '登录结果不完整，请刷新二维码重试', {}],
    [
      [{ status: 'NEED_BIND', openid: ' o ' }],
      'NEED_BIND',
      '',
      { needBindPhone: [{ openid: 'o', unionid: '', sceneStr: 'scene' }] },
    ],
    [[{ status: 'NEED_BIND' }], 'WAITING', '扫码结果不完整，请刷新二维码重试', {}],
    [[{ status: 'EXPIRED' }], 'EXPIRED', '', {}],
  ])('%o ends the polling', async (data, ends, error, events) => {
    answers = data.map(status)
    const panel = openPanel()
    await panel.loadQrCode()
    await poll(5)
    expect(panel.state).toMatchObject({ status: ends, error, loading: false })
    expect({ success: panel.success.mock.calls[0], needBindPhone: panel.needBindPhone.mock.calls[0] }).toEqual({
      success: undefined,
      needBindPhone: undefined,
      ...events,
    })
    expect(panel.polls()).toBe(1)
  })

  it('speaks up at the third lost answer in a row and goes on asking', async () => {
    answers = [
      new Error('超时'),
      status({ status: 'odd' }),
      new Error('超时'),
      status({ status: 'WAITING' }),
      new Error('超时'),
    ]
    const panel = openPanel()
    await panel.loadQrCode()
    await poll(2)
    expect(panel.state.pollNotice).toBe('')
    await poll()
    expect(panel.state.pollNotice).toBe('超时')
    await poll(2)
    expect(panel.state.pollNotice).toBe('')
  })

  it('expires after five minutes, and drops what arrives late or after its end', async () => {
    const panel = openPanel()
    await panel.loadQrCode()
    await vi.advanceTimersByTimeAsync(299_000)
    expect(panel.state.status).toBe('WAITING')
    let answerLate = (_answer: unknown): void => undefined
    answers = [
      new Promise((resolve) => {
        answerLate = resolve
      }),
    ]
    await vi.advanceTimersByTimeAsync(1000)
    answerLate(status({ status: 'SUCCESS', loginData: { token: 't' } }))
    await poll(3)
    expect(panel.state.status).toBe('EXPIRED')
    expect(panel.success).not.toHaveBeenCalled()

    await panel.loadQrCode()
    panel.scope.stop()
    expect(vi.getTimerCount()).toBe(0)
  })
})

describe('after a sign-in', () => {
  const sync = vi.fn(async (_options: object) => ({ success: true }))
  beforeEach(() => {
    sync.mockClear()
    vi.stubGlobal('launcher', { buildValues: { apiBaseUrl: 'https://api.test' }, syncClientConfigModels: sync })
  })

  it("the user record completes the login payload, and the first model becomes the account's", async () => {
    vi.spyOn(request, 'get').mockResolvedValue({ code: 200, data: { nickname: ' ', phone: '138', token: null } })
    const catalog = { code: 200, data: [{ id: 'qwen-vl-max', maxTokens: 900 }] }
    await finalizeLogin(
      { token: 't', nickname: '小满', isNewUser: true, modelInput: 'image' },
      '登录失败',
      async () => catalog,
    )
    expect(useUserStore().$state).toMatchObject({
      token: 't',
      nickname: '小满',
      phone: '138',
      isNewUser: false,
      llmModelName: 'qwen-vl-max',
      llmModelInput: ['text', 'image'],
      llmContextWindow: 200_000,
      llmMaxTokens: 900,
    })
    expect(sync).toHaveBeenCalledExactlyOnceWith({ modelType: 'text', force: true, catalog })
    expect(router.replace).toHaveBeenCalledWith('/setup')
  })

  it('lost profile and catalogue do not stop it: the host fetches the catalogue itself', async () => {
    vi.spyOn(request, 'get').mockRejectedValue(new Error('offline'))
    await finalizeLogin({ token: 't' }, '登录失败', () => Promise.reject(new Error('offline')))
    expect(sync).toHaveBeenCalledExactlyOnceWith({
      modelType: 'text',
      force: true,
      token: 't',
      apiBaseUrl: 'https://api.test',
    })
    expect(router.replace).toHaveBeenCalledWith('/setup')
  })

  it('a payload without a token is a failure, not a success', async () => {
    await expect(finalizeLogin({ nickname: 'x' }, '登录失败')).rejects.toThrow('登录失败')
    expect(router.replace).not.toHaveBeenCalled()
  })
})

it('both legal documents are complete', () => {
  expect([legalDocs.user.sections.length, legalDocs.privacy.sections.length]).toEqual([8, 10])
  for (const { sections } of Object.values(legalDocs))
    expect(sections.every(({ paragraphs }) => paragraphs.length >= 2)).toBe(true)
})
