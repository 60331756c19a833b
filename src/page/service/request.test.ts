import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { describeFailure } from '../look/toast.ts'
import { parseBody, request } from './request.ts'
import { router } from '../app/router.ts'
import { useUserStore } from '../session/user.ts'

const answers: (() => Response | Promise<Response>)[] = []
const fetched = vi.fn((_address: string, _options: RequestInit) => Promise.resolve(answers.shift()!()))
const json =
  (body: unknown, status = 200) =>
  () =>
    new Response(JSON.stringify(body), { status })

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', fetched)
  vi.stubGlobal('launcher', { buildValues: { apiBaseUrl: 'https://api.test/' } })
  setActivePinia(createPinia())
  useUserStore().token = 'now'
  vi.spyOn(router, 'replace').mockResolvedValue()
  router.currentRoute.value = { ...router.currentRoute.value, name: 'Chat' }
})
afterEach(() => {
  vi.runAllTimers()
  vi.useRealTimers()
  vi.restoreAllMocks()
  fetched.mockClear()
})

it.each([
  ['{"id":12345678901234567890}', { id: '12345678901234567890' }],
  ['{"id":-9007199254740993}', { id: '-9007199254740993' }],
  ['{"id":9007199254740991}', { id: 9007199254740991 }],
  ['[1e20,9007199254740993.5]', [1e20, 2 ** 53 + 2]],
  ['<html>', '<html>'],
  [' ', ' '],
])('reads the body %s', (text, body) => expect(parseBody(text)).toEqual(body))

it("sends the token, query and body, and lets the caller's own headers win", async () => {
  answers.push(json({ code: 500 }))
  expect(
    await request.post('/a', { x: 1 }, { params: { q: '一', none: undefined }, headers: { Authorization: 'Own' } }),
  ).toEqual({ code: 500 })
  const [address, options] = fetched.mock.calls[0]!
  expect(address).toBe('https://api.test/a?q=%E4%B8%80')
  expect(options.body).toBe('{"x":1}')
  const headers = options.headers as Headers
  expect(['Accept', 'satoken', 'Authorization'].map((name) => headers.get(name))).toEqual([
    'application/json',
    'now',
    'Own',
  ])
})

it("fails with the server's text and details, or with a text of its own", async () => {
  answers.push(json({ message: '积分不足', code: 4001, data: { need: 3 } }, 400))
  await expect(request.get('/a')).rejects.toMatchObject({
    message: '积分不足',
    status: 400,
    code: 4001,
    data: { need: 3 },
  })
  answers.push(json({ message: 'upstream exploded' }, 500))
  expect(describeFailure(await request.get('/a').catch((error: unknown) => error), '登录失败')).toBe(
    '服务暂时不可用，请稍后重试',
  )
  answers.push(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(request.get('/a')).rejects.toMatchObject({ message: '网络连接失败，请检查网络后重试' })
  expect(useUserStore().isLoggedIn).toBe(true)
  // The host may know more than the browser tells its pages.
  const cause = '无法建立安全连接，请检查电脑的日期和时间'
  vi.stubGlobal('launcher', { explainLostService: () => Promise.resolve(cause) })
  answers.push(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(request.get('/a')).rejects.toMatchObject({ message: cause })
})

it('signs out once for a burst of refused tokens', async () => {
  const clear = vi.spyOn(useUserStore(), 'clearSession')
  answers.push(json({ code: '401', message: '已过期' }), json({}, 401), json({ code: 401 }))
  const results = await Promise.allSettled([request.get('/a'), request.get('/b'), request.get('/c')])
  expect(results.map((result) => result.status === 'rejected' && result.reason.message)).toEqual([
    '已过期',
    '请求失败（401）',
    '令牌无效',
  ])
  expect(clear).toHaveBeenCalledOnce()
  expect(vi.mocked(router.replace).mock.calls).toEqual([[{ name: 'Login', query: { reason: 'token-invalid' } }]])
})

it('leaves a session alone that began after the refused request was sent', async () => {
  answers.push(() => {
    useUserStore().token = 'newer'
    return json({ code: 401 })()
  })
  await expect(request.get('/a')).rejects.toThrow('令牌无效')
  useUserStore().token = ''
  answers.push(() => {
    useUserStore().token = 'newer'
    return json({}, 401)()
  })
  await expect(request.get('/a')).rejects.toThrow()
  expect(useUserStore().token).toBe('newer')
})
