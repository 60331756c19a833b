import { once } from 'node:events'
import fs from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startGateway, type Loose, type RunningGateway } from '../../../standins/gateway/harness.ts'
import { resolveBundledResourcePath } from '../core/clientHome.ts'
import { configureAgentPolicyPlugin } from '../config/diriDuzuAgentPolicy.ts'
import { configureBrowserPlugin } from '../config/diriDuzuBrowserPlugin.ts'

// This machine may have no Chrome: the gateway then believes that it has one whose version cannot be read.
const PRETEND_CHROME = `import fs from 'node:fs'; const exists = fs.existsSync; fs.existsSync = (file) => file === '/usr/bin/google-chrome' || exists(file)`
const FAKE_MCP = path.resolve(import.meta.dirname, '../../../standins/gateway/chrome-mcp-fake.js')

let gateway: RunningGateway
let client: Loose

beforeAll(async () => {
  const bin = fs.mkdtempSync(path.join(fs.realpathSync(process.env.TMPDIR ?? '/tmp'), 'quelvar-mcp-'))
  fs.writeFileSync(
    path.join(bin, 'chrome-devtools-mcp'),
    `#!/bin/sh\nexec '${process.execPath}' '${FAKE_MCP}' "$@"\n`,
    { mode: 0o755 },
  )
  const config = configureAgentPolicyPlugin(
    configureBrowserPlugin({}, resolveBundledResourcePath('browser', 'plugin')),
    resolveBundledResourcePath('agent-policy', 'plugin'),
  )
  gateway = await startGateway({
    config,
    env: {
      PATH: `${bin}:${process.env.PATH}`,
      NODE_OPTIONS: `--import data:text/javascript,${encodeURIComponent(PRETEND_CHROME)}`,
    },
  })
  client = await gateway.connect()
  return () => fs.rmSync(bin, { recursive: true })
})
afterAll(async () => {
  await gateway?.stop()
  gateway?.remove()
})

const start = async (sessionKey: string, runId: string, ...calls: object[]): Promise<void> => {
  await gateway.play({
    scene: 'reply',
    sessionKey,
    steps: [
      ...calls.map((args, index) => ({ tool: 'browser', id: `${runId}-${index}`, args: { profile: 'user', ...args } })),
      { text: 'Done.' },
    ],
  })
  await client.request('chat.send', {
    sessionKey,
    message: 'browse',
    deliver: false,
    idempotencyKey: runId,
    attachments: [],
  })
}
const state = (): Promise<Loose> => client.request('quelvar.browser.state')
const stateWhen = async (wanted: (state: Loose) => boolean): Promise<Loose> => {
  for (;;) {
    const now = await state()
    if (wanted(now)) return now
    await new Promise((resolve) => {
      setTimeout(resolve, 20)
    })
  }
}
const ended = (runId: string): Promise<Loose> =>
  client.event('chat', (payload: Loose) => payload.runId === runId && payload.state !== 'delta')
const browse = (method: string, route: string, body?: object): Promise<Loose> =>
  client.request('browser.request', { method, path: route, query: { profile: 'user' }, body, timeoutMs: 5000 })
const toolResults = async (sessionKey: string): Promise<string[]> =>
  (await client.request('chat.history', { sessionKey, limit: 60, maxChars: 500_000 })).messages
    .filter((message: Loose) => message.role === 'toolResult')
    .map((message: Loose) => message.content[0].text)

describe('the browser plugin in the running gateway', () => {
  test('runs take turns in Chrome, each on its own page, when the client lets them', async () => {
    await start('agent:main:one', 'run-1', { action: 'open', url: 'https://one.example/' }, { action: 'snapshot' })
    const waiting = await stateWhen((now) => now.pending.length === 1)
    expect(waiting).toMatchObject({
      connected: false,
      owner: '',
      chrome: { installed: true, supported: true },
      runs: [
        {
          key: 'run-1',
          agentId: 'main',
          sessionKey: 'agent:main:one',
          status: 'waiting',
          steps: [{ status: 'waiting' }],
        },
      ],
      pending: [{ runKey: 'run-1', approvalReady: true }],
    })
    await expect(client.request('quelvar.browser.release', { key: waiting.pending[0].key })).rejects.toThrow(
      'not connected',
    )

    await browse('POST', '/start')
    await client.request('quelvar.browser.connection', { connected: true })
    await client.request('quelvar.browser.release', { key: waiting.pending[0].key })
    await start('agent:main:two', 'run-2', { action: 'open', url: 'https://two.example/' }, { action: 'snapshot' })
    const second = await stateWhen((now) => now.pending.length === 2)
    expect(second).toMatchObject({
      owner: 'run-1',
      active: '',
      runs: [{ url: 'https://one.example/', targetId: '2' }, {}],
    })
    expect(Object.fromEntries(second.pending.map((call: Loose) => [call.runKey, call.approvalReady]))).toEqual({
      'run-1': true,
      'run-2': false,
    })

    const lease = await client.request('quelvar.browser.preview', { runKey: 'run-1' })
    expect(lease).toMatchObject({ acquired: true, targetId: '2' })
    const next = second.pending.find((call: Loose) => call.runKey === 'run-1').key
    await expect(client.request('quelvar.browser.release', { key: next })).rejects.toThrow('busy')
    await client.request('quelvar.browser.preview-end', { id: lease.id })
    await client.request('quelvar.browser.release', { key: next })
    expect(await ended('run-1')).toMatchObject({ state: 'final' })
    expect((await toolResults('agent:main:one'))[1]).toBe('page 2: https://one.example/')

    const free = await stateWhen((now) => now.pending[0]?.approvalReady)
    expect(free).toMatchObject({ owner: '', runs: [{ status: 'completed' }, { status: 'waiting' }] })
    await client.request('quelvar.browser.release', { key: free.pending[0].key })
    const last = await stateWhen((now) => now.pending[0]?.approvalReady)
    // The user has a look at the first run's page; the second goes on with its own all the same.
    const look = await client.request('quelvar.browser.preview', { runKey: 'run-1' })
    await browse('POST', '/tabs/focus', { targetId: look.targetId })
    await client.request('quelvar.browser.preview-end', { id: look.id })
    await client.request('quelvar.browser.release', { key: last.pending[0].key })
    await ended('run-2')
    expect((await toolResults('agent:main:two'))[1]).toBe('page 3: https://two.example/')
  })

  test('the client can cancel a run that waits, and stopping the conversation ends the wait too', async () => {
    for (const [runId, stop, outcome] of [
      ['run-3', () => client.request('quelvar.browser.cancel', { runKey: 'run-3' }), 'final'],
      ['run-4', () => client.request('chat.abort', { sessionKey: 'agent:main:run-4', runId: 'run-4' }), 'aborted'],
    ] as const) {
      const sessionKey = `agent:main:${runId}`
      await start(sessionKey, runId, { action: 'tabs' })
      await stateWhen((now) => now.pending.length === 1)
      await stop()
      expect(await ended(runId)).toMatchObject({ state: outcome })
      expect(await state()).toMatchObject({ pending: [] })
      expect((await toolResults(sessionKey))[0]).toContain('用户取消了浏览器操作')
    }
  })
})

test('agents are told what the client looks after, and those from the market what an upgrade keeps', async () => {
  const prompts: string[] = []
  const model = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    prompts.push((JSON.parse(body) as Loose).messages[0].content)
    response.end('data: {"choices":[{"delta":{"content":"ok"},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n')
  })
  await once(model.listen(0, '127.0.0.1'), 'listening')
  const config = JSON.parse(fs.readFileSync(gateway.configPath, 'utf8')) as Loose
  config.models = {
    providers: {
      local: {
        baseUrl: `http://127.0.0.1:${(model.address() as AddressInfo).port}/v1`,
        apiKey: 'k',
        models: [{ id: 'echo' }],
      },
    },
  }
  config.agents = {
    defaults: { model: { primary: 'local/echo' } },
    list: [{ id: 'main' }, { id: 'bought', workspace: path.join(gateway.home, 'bought') }],
  }
  fs.writeFileSync(gateway.configPath, JSON.stringify(config))
  fs.mkdirSync(path.join(gateway.home, 'bought'))
  fs.writeFileSync(
    path.join(gateway.home, 'bought', 'quelvar.json'),
    '{ "agentMarket": { "source": "official-market" } }',
  )
  for (const agentId of ['main', 'bought']) {
    await client.request('chat.send', {
      sessionKey: `agent:${agentId}:rules`,
      message: 'hi',
      deliver: false,
      idempotencyKey: `rules-${agentId}`,
      attachments: [],
    })
    await ended(`rules-${agentId}`)
  }
  model.close()
  expect(
    prompts.map((prompt) =>
      ['## 后台服务与升级', '本机已安装 Chrome', '## 智能体升级时保留什么'].map((part) => prompt.includes(part)),
    ),
  ).toEqual([
    [true, true, false],
    [true, true, true],
  ])
})
