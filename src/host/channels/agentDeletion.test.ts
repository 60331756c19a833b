import { afterEach, beforeEach, expect, it } from 'vitest'
import { createGatewayClientFixture, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { invalidateAgentListCache } from '../agents/registry.ts'
import { deleteAgent } from '../agents/remove.ts'
import { updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { provideLaterSteps, laterSteps } from '../core/laterSteps.ts'
import { weixinLoginSessions } from './bindSessions.ts'
import { readChannelAllowFrom, updateChannelAllowFrom } from './credentials.ts'
import { channelSteps } from './handlers.ts'
import {
  listIndexedWeixinAccountIds,
  loadWeixinAccountData,
  noteFormerAgent,
  registerWeixinAccountId,
  saveWeixinAccountData,
} from './weixinAccounts.ts'

const bind = (agentId: string, channel: string, accountId: string) => ({ match: { channel, accountId }, agentId })
const account = (appId: string) => ({ appId, appSecret: 'secret' })

const unprovided = { ...laterSteps }
let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
  provideLaterSteps(channelSteps)
  invalidateAgentListCache()
})
afterEach(() => {
  provideLaterSteps(unprovided)
  return client.end()
})

it('a deleted agent takes its Feishu and its Weixin bot along; those of others stay', async () => {
  const gateway = await startScriptedGateway(({ method }) => {
    if (method === 'cron.list') return { jobs: [] }
    if (method !== 'agents.delete') return undefined
    // Its bindings go with it, before the client has looked at them.
    updateRuntimeConfig((config) => {
      config.agents = { list: [{ id: 'b' }] }
      config.bindings = (config.bindings as Array<{ agentId: string }>).filter(({ agentId }) => agentId !== 'a')
    })
    return {}
  })
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: gateway.port })
  client.writeConfig({
    ...client.readConfig(),
    agents: { list: [{ id: 'a' }, { id: 'b' }] },
    channels: {
      feishu: { defaultAccount: 'feishu-a', accounts: { 'feishu-a': account('1'), 'feishu-b': account('2') } },
      'diriduzu-weixin': {
        enabled: true,
        defaultAccount: 'bot-a',
        accounts: { 'bot-a': { enabled: true }, 'bot-b': { enabled: true }, 'bot-before-a': { enabled: false } },
      },
    },
    bindings: [
      bind('a', 'feishu', 'feishu-a'),
      bind('a', 'diriduzu-weixin', 'bot-a'),
      bind('b', 'feishu', 'feishu-b'),
      bind('b', 'diriduzu-weixin', 'bot-b'),
    ],
  })
  for (const id of ['bot-before-a', 'bot-a', 'bot-b']) {
    registerWeixinAccountId(id)
    saveWeixinAccountData(id, { token: `token-${id}` })
    updateChannelAllowFrom('diriduzu-weixin', id, () => ['ann'])
  }
  noteFormerAgent('bot-before-a', 'a')
  weixinLoginSessions.begin('a', { runId: '1' })
  await deleteAgent('a')
  const { channels, bindings } = client.readConfig()
  expect(bindings).toEqual([bind('b', 'feishu', 'feishu-b'), bind('b', 'diriduzu-weixin', 'bot-b')])
  expect(channels).toMatchObject({
    feishu: { defaultAccount: 'feishu-b' },
    'diriduzu-weixin': { defaultAccount: 'bot-b' },
  })
  expect([channels.feishu, channels['diriduzu-weixin']].map(({ accounts }) => Object.keys(accounts))).toEqual([
    ['feishu-b'],
    ['bot-b'],
  ])
  expect([
    listIndexedWeixinAccountIds(),
    loadWeixinAccountData('bot-a'),
    readChannelAllowFrom('diriduzu-weixin', 'bot-a'),
  ]).toEqual([['bot-b'], undefined, []])
  expect([readChannelAllowFrom('diriduzu-weixin', 'bot-b'), weixinLoginSessions.get('a')]).toEqual([['ann'], undefined])
})
