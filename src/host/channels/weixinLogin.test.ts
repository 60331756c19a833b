/*
 * Runs the login loop against a local HTTP server that plays the bot service. Each test queues the
 * answers to the status polls, starts a run for an agent and checks the session record left
 * behind, or the requests that arrived. Fake timeouts are pushed forward by a real interval, so
 * pauses of seconds pass in milliseconds. Queue, request list and server are shared by the tests,
 * and beforeEach renews the latter two.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { invalidateAgentListCache, replaceCachedAgentList } from '../agents/registry.ts'
import { useMachine } from '../core/machine.ts'
import { weixinLoginSessions, type WeixinLoginSession } from './bindSessions.ts'
import { loadChannelOverview } from './overview.ts'
import { registerWeixinAccountId, saveWeixinAccountData } from './weixinAccounts.ts'
import { runWeixinLoginLoop, startWeixinQrBinding } from './weixinLogin.ts'

// The plugin counts as ready with no restart pending, so a start goes straight on to fetching a
// code.
vi.mock('./weixinPlugin.ts', () => ({ ensureWeixinPluginReady: async () => ({ pendingRestart: false }) }))

/** A bot service that gives these answers to the status polls, one after the other. */
type Step = { status?: string; code?: number; body?: string; cut?: true; [field: string]: unknown }
let steps: Step[]
let requests: Array<{ url: string; body: string }>
let beforeCode = () => {}
let service: http.Server
let fixture: ReturnType<typeof createConfigFixture>
let address: string
let pace: NodeJS.Timeout

beforeEach(async () => {
  fixture = createConfigFixture({ now: Date.now })
  requests = []
  service = http.createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    requests.push({ url: request.url!, body })
    if (request.url!.startsWith('/ilink/bot/get_bot_qrcode')) {
      beforeCode()
      // The number counts all requests so far, status polls included, so a code fetched after one
      // poll is code-2.
      response.end(JSON.stringify({ qrcode: `code-${requests.length}`, qrcode_img_content: 'scan me' }))
      return
    }
    // The last step is never taken out and answers every further poll. A single expired step
    // therefore stands for a code that runs out again and again.
    const { code = 200, body: text, cut, ...answer } = steps.length > 1 ? steps.shift()! : steps[0]!
    // Closing the socket without an answer is what the client sees as a broken line.
    if (cut) response.destroy()
    else response.writeHead(code).end(text ?? JSON.stringify(answer))
  })
  await new Promise<void>((resolve) => {
    // Port 0 lets the system pick a free one, which is read back below.
    service.listen(0, '127.0.0.1', resolve)
  })
  address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  useMachine({ env: { WEIXIN_DEFAULT_BASE_URL: address } })
  // The pauses between two polls pass at once.
  const every = setInterval
  // Only these two are faked. The interval and the sockets stay real, and each tick of 2 ms moves
  // the fake clock by 1500 ms, one pause between polls.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  pace = every(() => vi.advanceTimersByTime(1500), 2)
})
afterEach(async () => {
  // Stopped before the real timers return, because its callback needs the fake ones.
  clearInterval(pace)
  vi.useRealTimers()
  weixinLoginSessions.forgetAll()
  await new Promise((resolve) => {
    service.close(resolve)
  })
  fixture.release()
})

const begin = (runId: string, fields: Partial<WeixinLoginSession> = {}) =>
  weixinLoginSessions.begin('main', {
    runId,
    status: 'wait',
    qrcode: 'code-0',
    apiBaseUrl: address,
    refreshCount: 0,
    pollFailureCount: 0,
    forceRebind: false,
    ...fields,
  })!

/**
 * Answers the record as the run left it, or undefined when the run was cleared away.
 */
async function follow(answers: Step[], fields: Partial<WeixinLoginSession> = {}) {
  steps = answers
  begin('1', fields)
  await runWeixinLoginLoop('main', '1')
  return weixinLoginSessions.get('main')
}

const WAVE: Step = { cut: true }
// Each row holds a name, the answers, changes to the session and the message at the end. In the
// third row the wait in the middle resets the count: without that, the next break would be the
// fourth, and the run would end on the network message instead of the refusal.
it.each<[string, Step[], Partial<WeixinLoginSession>, string]>([
  ['a code that runs out four times', [{ status: 'expired' }], {}, '微信二维码已多次过期，请重新生成后再试。'],
  [
    'a line that breaks four times in a row',
    [WAVE],
    {},
    '微信绑定失败：网络连接异常，请检查网络后重试（socket hang up）',
  ],
  [
    'a refusal, after a line that broke three times and came back',
    [WAVE, WAVE, WAVE, { status: 'wait' }, WAVE, { code: 500, body: '{"code":500,"message":"internal"}' }],
    {},
    '微信绑定失败：internal',
  ],
  [
    'a refusal that tells a secret',
    [{ code: 403, body: '{"bot_token":"abcdef123456","why":"no"}' }],
    {},
    '微信绑定失败：{"bot_token":***,"why":"no"}',
  ],
  [
    'a confirmation without a bot',
    [{ status: 'confirmed', bot_token: 't' }],
    {},
    '微信授权成功，但平台没有返回完整账号信息。',
  ],
  [
    'a phone that must enter a code',
    [{ status: 'need_verifycode' }],
    {},
    '当前微信授权需要输入手机端验证码，请重新生成二维码后再试。',
  ],
  [
    'a bot that nobody here knows',
    [{ status: 'binded_redirect' }],
    {},
    '已识别已登录微信，但本地没有找到该微信机器人的授权信息，请重新生成二维码绑定。',
  ],
])('%s ends the binding', async (_name, answers, fields, error) => {
  expect(await follow(answers, fields)).toMatchObject({ active: false, status: 'error', error, message: error })
})

it('a forced binding names no bot of this client, on no new code either, and refuses one that it has', async () => {
  registerWeixinAccountId('old')
  saveWeixinAccountData('old', { token: 'old-token' })
  // Request 1 is the poll that reports expiry and request 2 fetches the new code, hence code-2.
  expect(await follow([{ status: 'expired' }, { status: 'binded_redirect' }], { forceRebind: true })).toMatchObject({
    error: expect.stringContaining('已经绑定过这个客户端'),
    qrcode: 'code-2',
  })
  // The same renewal without force, for contrast: here the stored token is sent along. Both runs
  // add to one request list, so the two bodies appear in this order.
  await follow([{ status: 'expired' }, { status: 'need_verifycode' }])
  expect(requests.filter(({ url }) => url.includes('get_bot_qrcode')).map(({ body }) => body)).toEqual([
    '{"local_token_list":[]}',
    '{"local_token_list":["old-token"]}',
  ])
})

it('goes on at another host only when the answer names a host and nothing else', async () => {
  // A path, a user part, a leading slash pair and an empty field are each refused. The run goes on
  // at the old address, where the second step ends it.
  for (const redirect_host of ['evil.example/path', 'a@b', '//x', '']) {
    expect(
      await follow([{ status: 'scaned_but_redirect', redirect_host }, { status: 'need_verifycode' }]),
    ).toMatchObject({ apiBaseUrl: address })
  }
  // Nobody speaks TLS there, so the run ends at that host.
  const host = address.replace('http://', '')
  expect(await follow([{ status: 'scaned_but_redirect', redirect_host: host }])).toMatchObject({
    apiBaseUrl: `https://${host}`,
    status: 'error',
  })
})

it('a code whose dialog was closed counts only for a phone that has scanned it', async () => {
  const leaveWith = (answers: Step[]) => {
    const following = follow(answers)
    // follow runs as far as its first poll before it returns, so the record already exists and is
    // marked as left before any answer arrives.
    weixinLoginSessions.leave('main')
    return following
  }
  expect(await leaveWith([{ status: 'wait' }])).toBeUndefined()
  requests = []
  expect(await leaveWith([{ status: 'scaned' }, { status: 'scaned' }, { status: 'expired' }])).toBeUndefined()
  // Three polls and no fetch: the scans kept the run alive, and the expiry cleared it instead of
  // renewing the code.
  expect(requests).toHaveLength(3)
})

it('a run that a newer one has taken over stops without a trace', async () => {
  steps = [{ status: 'scaned' }]
  begin('1')
  const older = runWeixinLoginLoop('main', '1')
  // Takes the place of the first record while the older run's poll is still under way.
  const newer = begin('2', { message: 'new' })
  await older
  // toBe asks for the very same object, so the older run may neither replace nor clear it. The
  // calls below show that an outdated run id has no effect.
  expect(weixinLoginSessions.get('main')).toBe(newer)
  expect([weixinLoginSessions.fail('main', '1', 'x'), weixinLoginSessions.clear('main', '1')]).toEqual([
    undefined,
    false,
  ])
})

it('a release without an address for new bots says so', async () => {
  useMachine({ env: {} })
  // Puts the agent into the cached list, so that the start gets past its lookup and fails on the
  // address.
  replaceCachedAgentList([{ id: 'writer', displayName: '' }] as AgentRecord[])
  expect(loadChannelOverview('writer').weixin.available).toBe(false)
  await expect(startWeixinQrBinding('writer')).rejects.toThrow('微信机器人暂未开放')
  invalidateAgentListCache()
})

it('shows no code for an agent that was deleted while it was fetched', async () => {
  replaceCachedAgentList([{ id: 'writer', displayName: '' }] as AgentRecord[])
  // Runs while the code is being fetched, between the first lookup of the agent and the second.
  beforeCode = () => {
    replaceCachedAgentList([])
    weixinLoginSessions.clear('writer')
  }
  await expect(startWeixinQrBinding('writer')).rejects.toThrow('未找到智能体：writer')
  expect(weixinLoginSessions.get('writer')).toBeUndefined()
  // beforeEach does not reset this hook or the agent cache, so the test does it itself.
  beforeCode = () => {}
  invalidateAgentListCache()
})
