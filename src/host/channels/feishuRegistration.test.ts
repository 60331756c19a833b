/*
 * Runs the QR binding loop against two local HTTP servers that play the Feishu and Lark accounts
 * services. A test scripts the answers, lets the loop run to its end, then looks at the session
 * record that is left and at the logged polls. Pauses pass on a simulated clock, so minutes of
 * waiting take moments and the gaps between polls can be compared exactly.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { useMachine } from '../core/machine.ts'
import { feishuQrBindSessions } from './bindSessions.ts'
import { updateChannelAllowFrom } from './credentials.ts'
import { loadChannelOverview } from './overview.ts'
import { runFeishuQrBindLoop } from './feishuRegistration.ts'

/** Two accounts services that answer the polls with these, one after the other; both share the list. */
let answers: Array<{ code?: number; body: unknown; isCut?: boolean }>
let polls: Array<{ domain: string; at: number }>
let servers: http.Server[]
let fixture: ReturnType<typeof createConfigFixture>
let pace: NodeJS.Timeout
/** Grows only with the pauses between two polls. */
let now: number

async function startAccounts(domain: string): Promise<string> {
  const server = http.createServer((request, response) => {
    request.resume()
    polls.push({ domain, at: now })
    // The last answer is never taken off the list, so it repeats for as long as the loop asks. A
    // list with only PENDING therefore lasts until the loop gives up.
    const { code = 400, body, isCut = false } = answers.length > 1 ? answers.shift()! : answers[0]!
    // The connection is dropped without a reply, as when the network fails.
    if (isCut) return request.destroy()
    response.writeHead(code).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  servers.push(server)
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve)
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

beforeEach(async () => {
  fixture = createConfigFixture({ now: () => now })
  now = 1_000_000
  polls = []
  servers = []
  useMachine({
    env: { FEISHU_ACCOUNTS_URL: await startAccounts('feishu'), LARK_ACCOUNTS_URL: await startAccounts('lark') },
  })
  // Only setTimeout and clearTimeout are faked, so this interval keeps ticking in real time and
  // drives the simulated clock.
  const every = setInterval
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  pace = every(() => {
    // No waiting timer means that a request may be under way. The clock stands still then, so the
    // duration of real HTTP traffic never shows in the measured gaps.
    if (vi.getTimerCount() === 0) return
    now += 1000
    vi.advanceTimersByTime(1000)
  }, 1)
})
afterEach(async () => {
  clearInterval(pace)
  vi.useRealTimers()
  feishuQrBindSessions.forgetAll()
  await Promise.all(
    servers.map(
      (server) =>
        new Promise((resolve) => {
          server.close(resolve)
        }),
    ),
  )
  fixture.release()
})

/**
 * Answers the record that the run leaves, or undefined when it was cleared. The default interval
 * of 2 seconds lies below the loop's minimum of 5.
 */
async function follow(given: typeof answers, interval = 2) {
  answers = given
  feishuQrBindSessions.begin('main', {
    runId: '1',
    status: 'wait',
    deviceCode: 'code',
    domain: 'feishu',
    domainSwitched: false,
    interval,
  })
  await runFeishuQrBindLoop('main', '1')
  return feishuQrBindSessions.get('main')
}
/**
 * The slice drops the first poll, so index points to the poll just before the current one.
 */
const waits = () => polls.slice(1).map(({ at }, index) => Math.round((at - polls[index]!.at) / 1000))
const PENDING = { body: { error: 'authorization_pending' } }
const SLOW = { body: { error: 'slow_down' } }
const DENIED = { body: { error: 'access_denied' } }

it('asks every five seconds at most, and ever more slowly when it is told to', async () => {
  expect(await follow([PENDING, SLOW, SLOW, PENDING, DENIED])).toMatchObject({
    active: false,
    status: 'error',
    error: '手机端已取消飞书机器人创建授权。',
  })
  // The first pause is the minimum of 5. Each slow-down adds 5, giving 10 and 15, and a later
  // pending answer does not shorten it again.
  expect(waits()).toEqual([5, 10, 15, 15])
})

it('outlasts a network that is away for a moment', async () => {
  // Ending with the denial shows that the loop went on after the lost connection.
  expect(await follow([PENDING, { body: '', isCut: true }, PENDING, DENIED])).toMatchObject({
    error: '手机端已取消飞书机器人创建授权。',
  })
})

it('moves on to Lark once, with the same code', async () => {
  await follow(
    [
      { code: 200, body: { user_info: { tenant_brand: 'lark' } } },
      { body: { error: 'authorization_pending', user_info: { tenant_brand: 'lark' } } },
      DENIED,
    ],
    8,
  )
  // The move to Lark waits a full interval too. Here the service's 8 seconds exceed the minimum,
  // so they count.
  expect([polls.map(({ domain }) => domain), waits()]).toEqual([
    ['feishu', 'lark', 'lark'],
    [8, 8],
  ])
})

it('a code whose dialog was closed is looked at once more, and leaves nothing behind', async () => {
  for (const answer of [PENDING, DENIED, { code: 502, body: 'bad gateway' }]) {
    // follow runs synchronously until the first poll is under way, so the dialog is closed while
    // that answer is still awaited.
    const following = follow([answer])
    feishuQrBindSessions.leave('main')
    expect(loadChannelOverview('main').feishu.login.active).toBe(false)
    expect(await following).toBeUndefined()
  }
  // One poll for each of the three runs: a left run does not ask again, whatever it hears.
  expect(polls).toHaveLength(3)
})

it.each([
  ['expired_token', { body: { error: 'expired_token' } }, '飞书二维码已过期，请重新生成后再扫码。'],
  ['an error that nobody knows', { body: { error: 'odd' } }, '飞书扫码绑定失败（odd: unknown）'],
  ['a page of a proxy', { code: 502, body: 'bad gateway' }, '飞书扫码状态同步失败：bad gateway'],
  ['no end', PENDING, '飞书扫码绑定超时，请重新生成二维码后再试。'],
])('%s ends the binding, and the bot that was there still counts', async (_name, answer, error) => {
  // The agent starts with a working bot, which a failed attempt at a new one must leave paired.
  fixture.writeConfig({
    channels: { feishu: { accounts: { 'feishu-main': { appId: 'a', appSecret: 's' } } } },
    bindings: [{ match: { channel: 'feishu', accountId: 'feishu-main' }, agentId: 'main' }],
  })
  updateChannelAllowFrom('feishu', 'feishu-main', () => ['ou_me'])
  expect(await follow([answer])).toMatchObject({ active: false, error })
  expect(loadChannelOverview('main').feishu).toMatchObject({ paired: true, login: { status: 'error', error } })
})
