/*
 * Runs the configuration appliers against small configurations and checks the edited object, the
 * reported `changed` flag and a repeated run. The table rows share one test body, so a new policy
 * case needs a name, an applier, a starting configuration and the expected result. Appliers edit
 * their argument in place, which is why the body takes a text of the configuration before the
 * first call. A separate test covers the platform switch.
 */
import { describe, expect, it } from 'vitest'
import {
  applyDiriDuzuAgentCollaborationConfig,
  applyDiriDuzuFeishuNonStreamingConfig,
  applyDiriDuzuMemorySearchConfig,
  applyDiriDuzuProviderModelTimeoutConfig,
  applyDiriDuzuSessionMemoryHookConfig,
  applyDiriDuzuSessionResetPolicyConfig,
  applyDiriDuzuToolsDenyConfig,
  applyDiriDuzuToolsExecTimeoutConfig,
  applyDiriDuzuToolsMediaImageTimeoutConfig,
  applyDiriDuzuToolsProfileConfig,
  applyWindowsDiriDuzuChatPerformanceConfig,
} from './policies.ts'
import type { RuntimeConfig } from './values.ts'

/**
 * Fixes the model reference and the platform, so that the Windows rows give the same result on
 * whatever system the tests run.
 */
const onWindows = (config: RuntimeConfig) => applyWindowsDiriDuzuChatPerformanceConfig(config, 'p/m', 'win32')
/**
 * Written out as numbers instead of imported, so a changed default in the policies makes the rows
 * fail.
 */
const limits = { maxConcurrent: 4, maxChildrenPerAgent: 4, maxSpawnDepth: 1, runTimeoutSeconds: 3600 }

describe('what each policy keeps and what it forces', () => {
  // Expected values are literals too: three days are 3 * 24 * 60 = 4320 minutes, and twelve hours
  // are 12 * 3600 = 43200 seconds. Rows whose expected result equals the start assert that nothing
  // is touched; the empty ones also prove that no empty section is left behind. Rows with padded
  // texts, such as ` x ` beside `x`, show that names are trimmed before duplicates are dropped.
  it.each<[string, (config: RuntimeConfig) => { changed: boolean }, RuntimeConfig, RuntimeConfig]>([
    [
      'a tools profile stays',
      applyDiriDuzuToolsProfileConfig,
      { tools: { profile: 'minimal' } },
      { tools: { profile: 'minimal' } },
    ],
    [
      'a blank one is filled',
      applyDiriDuzuToolsProfileConfig,
      { tools: { profile: ' ' } },
      { tools: { profile: 'coding' } },
    ],
    [
      'denied tools come first',
      applyDiriDuzuToolsDenyConfig,
      { tools: { deny: ['video_generate', ' x ', '', 'x'] } },
      { tools: { deny: ['video_generate', 'x', 'image_generate'] } },
    ],
    [
      'the reset policy is forced',
      applyDiriDuzuSessionResetPolicyConfig,
      { session: { resetByType: { direct: { mode: 'daily', idleMinutes: 5, at: 4 } } } },
      { session: { resetByType: { direct: { mode: 'idle', idleMinutes: 4320, at: 4 } } } },
    ],
    [
      'the memory hook stays off',
      applyDiriDuzuSessionMemoryHookConfig,
      { hooks: { internal: { entries: { 'session-memory': { enabled: false } } } } },
      { hooks: { internal: { entries: { 'session-memory': { enabled: false } } } } },
    ],
    [
      'an odd memory hook is replaced',
      applyDiriDuzuSessionMemoryHookConfig,
      { hooks: { internal: { entries: { 'session-memory': 'yes' } } } },
      { hooks: { internal: { entries: { 'session-memory': { enabled: true } } } } },
    ],
    ['no Feishu, no section', applyDiriDuzuFeishuNonStreamingConfig, {}, {}],
    [
      'every Feishu account',
      applyDiriDuzuFeishuNonStreamingConfig,
      { channels: { feishu: { streaming: true, accounts: { a: {}, b: 'odd' } } } },
      {
        channels: {
          feishu: {
            streaming: false,
            blockStreaming: false,
            accounts: { a: { streaming: false, blockStreaming: false }, b: 'odd' },
          },
        },
      },
    ],
    [
      'provider time-outs are a floor',
      applyDiriDuzuProviderModelTimeoutConfig,
      { models: { providers: { a: { timeoutSeconds: '90000' }, b: { timeoutSeconds: 60 }, c: {} } } },
      {
        models: {
          providers: { a: { timeoutSeconds: '90000' }, b: { timeoutSeconds: 43200 }, c: { timeoutSeconds: 43200 } },
        },
      },
    ],
    [
      'a longer exec time-out goes',
      applyDiriDuzuToolsExecTimeoutConfig,
      { tools: { exec: { timeoutSec: 9000 } } },
      { tools: { exec: { timeoutSec: 3600 } } },
    ],
    [
      'a shorter media one too',
      applyDiriDuzuToolsMediaImageTimeoutConfig,
      {},
      { tools: { media: { image: { timeoutSeconds: 240 } } } },
    ],
    [
      'memory search needs a provider',
      (config) => applyDiriDuzuMemorySearchConfig(config, { providerId: ' ' }),
      {},
      {},
    ],
    [
      'limits of 0 stay, of -1 go',
      applyDiriDuzuAgentCollaborationConfig,
      { agents: { defaults: { subagents: { maxConcurrent: 0, maxSpawnDepth: -1 } } } },
      { agents: { defaults: { subagents: { ...limits, maxConcurrent: 0 } } } },
    ],
    [
      'the main agent may call all',
      applyDiriDuzuAgentCollaborationConfig,
      {
        agents: {
          list: [
            { id: ' main ', subagents: { allowAgents: ['*', 'x'] }, tools: { alsoAllow: ['read', ' read'] } },
            { id: 'x' },
          ],
        },
      },
      {
        agents: {
          defaults: { subagents: limits },
          list: [
            {
              id: ' main ',
              subagents: { allowAgents: ['*'], requireAgentId: true, delegationMode: 'suggest' },
              tools: { alsoAllow: ['read', 'agents_list'] },
            },
            { id: 'x' },
          ],
        },
      },
    ],
    [
      'a thinking level of the user stays on Windows',
      onWindows,
      {
        agents: {
          defaults: { thinkingDefault: 'Medium', models: { 'p/m': { alias: 'M', params: { thinking: 'high' } } } },
          list: [{ id: 'a', thinkingDefault: 'low' }],
        },
      },
      {
        agents: {
          defaults: {
            thinkingDefault: 'off',
            models: { 'p/m': { alias: 'M', params: { thinking: 'high', fastMode: true } } },
          },
          list: [{ id: 'a', thinkingDefault: 'low', fastModeDefault: true }],
        },
      },
    ],
  ])('%s', (_name, apply, config, expected) => {
    // Has to be taken before `apply`, since afterwards `config` already holds the edits and the
    // comparison would say nothing about the first run.
    const before = JSON.stringify(config)
    // The flag must be true exactly when the texts differ. This compares member order as well, so
    // a row that expects no change has to list its members in the same order on both sides.
    expect(apply(config).changed).toBe(before !== JSON.stringify(expected))
    // Looks at the argument itself, not at a returned copy. Member order plays no part in
    // `toEqual`, so an applier may add its keys in any order.
    expect(config).toEqual(expected)
    // The second run works on the already edited object and must report no change. An applier that
    // writes a fresh but equal array each time would fail here.
    expect(apply(config).changed).toBe(false)
  })

  it('leaves the thinking level alone on other systems', () => {
    const config = { agents: { defaults: { thinkingDefault: 'medium' } } }
    // `medium` is a level that the Windows rule replaces with `off`, so only the platform argument
    // can keep it as it is.
    expect(applyWindowsDiriDuzuChatPerformanceConfig(config, 'p/m', 'darwin').changed).toBe(false)
    expect(config.agents.defaults.thinkingDefault).toBe('medium')
  })
})
