/*
 * Answers the host side of the messaging channel calls and bundles the steps that other folders
 * take from here. The handlers wrap their work in `answer`, next to a second value in the shape of
 * an empty result. Input counts as unchecked: it goes through `readSection` and `textOf` before
 * its fields are used. Starting, leaving and resetting a binding meet in the login sessions, which
 * are kept by agent id.
 */
import type { messagingChannels } from '#bridge/channels.ts'
import type { Handlers } from '#bridge/table.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { readSection, textOf } from '../config/values.ts'
import { answer } from '../core/answer.ts'
import type { LaterSteps } from '../core/laterSteps.ts'
import {
  feishuQrBindSessions,
  forgetChannelBindingSessions,
  hasActiveMessagingChannelBindingSession,
  weixinLoginSessions,
} from './bindSessions.ts'
import { reportMissingMessagingChannels } from './channelStatus.ts'
import { removeFeishuChannelStateForAgent } from './feishuBinding.ts'
import { migrateBundledFeishuPluginConfigIfNeeded } from './feishuPlugin.ts'
import { startFeishuQrBinding } from './feishuRegistration.ts'
import { loadChannelOverview } from './overview.ts'
import { approvePairingRequest, loadPairingRequests } from './pairing.ts'
import { ensureBundledMessagingPluginActivationConfig } from './pluginActivation.ts'
import {
  ensureDiriDuzuPluginRegistryReady,
  openDiriDuzuPluginRegistry,
  refreshDiriDuzuPluginRegistry,
} from './pluginRegistry.ts'
import { hydrateBundledDiriDuzuMessagingPlugins } from './pluginSeed.ts'
import { resolveBoundWeixinAccountId } from './weixinAccounts.ts'
import { listExchangedWeixinAccountIds } from './weixinAccounts.ts'
import { removeWeixinChannelStateForAgent } from './weixinBinding.ts'
import { listWeixinAccountIdsOf, migrateWeixinChannelAccountRuntimeConfigIfNeeded } from './weixinConfig.ts'
import { startWeixinQrBinding } from './weixinLogin.ts'

/** Drops a QR code that never led to a bot. The record of a bound agent stays. */
function clearWeixinLoginSessionIfUnbound(agentId: string) {
  const accountId = resolveBoundWeixinAccountId(loadDiriDuzuRuntimeConfig(), agentId)
  // Two cases leave the session alone. An empty agent id gives `cleared: false, bound: false`; an
  // agent that has an account gives `cleared: false, bound: true` with that account's id.
  if (agentId === '' || accountId !== '') return { agentId, cleared: false, bound: accountId !== '', accountId }
  weixinLoginSessions.clear(agentId)
  return { agentId, cleared: true, bound: false, accountId: '' }
}

export const channelHandlers: Handlers<typeof messagingChannels> = {
  channelsOverview: (agentId) =>
    answer(() => ({ overview: loadChannelOverview(agentId) }), {
      overview: { agentId: textOf(agentId), feishu: {}, dingtalk: {}, wecom: {} },
    }),
  channelsResetWeixinLoginSession: (agentId) =>
    answer(() => clearWeixinLoginSessionIfUnbound(textOf(agentId)), {
      agentId: textOf(agentId),
      cleared: false,
      bound: false,
      accountId: '',
    }),
  channelsLeaveBinding: (options) =>
    answer(() => {
      const { agentId, channel } = readSection(options)
      // Anything but the exact word `weixin`, a missing channel too, ends up at the Feishu
      // sessions.
      const sessions = channel === 'weixin' ? weixinLoginSessions : feishuQrBindSessions
      sessions.leave(textOf(agentId))
      // Loaded after the agent has left its session, so the overview already shows the state
      // without it.
      return { overview: loadChannelOverview(agentId) }
    }, {}),
  channelsStartFeishuQr: (options) => answer(() => startFeishuQrBinding(readSection(options).agentId), {}),
  // Nothing but a literal `true` forces a new binding; `'true'` or `1` counts as no.
  channelsStartWeixinQr: (options) =>
    answer(
      () =>
        startWeixinQrBinding(readSection(options).agentId, { forceRebind: readSection(options).forceRebind === true }),
      {},
    ),
  pairingList(options) {
    const { channel, accountId } = readSection(options)
    // The channel goes to the loader as it came, while result and fallback both carry its text, so
    // the caller can tell which channel an empty list belongs to.
    return answer(async () => ({ channel: textOf(channel), requests: await loadPairingRequests(channel, accountId) }), {
      channel: textOf(channel),
      requests: [],
    })
  },
  pairingApprove(approval) {
    // Read outside the work because the fallback needs it as well.
    const channel = textOf(readSection(approval).channel)
    return answer(
      async () => {
        // The approval has to be through before the overview is loaded below, or the reply would
        // show the state before it. Without an agent id there is nothing to show, and `overview`
        // is null.
        const requests = await approvePairingRequest(approval)
        const agentId = textOf(approval.agentId)
        return {
          channel,
          accountId: textOf(approval.accountId),
          agentId,
          requests,
          overview: agentId === '' ? null : loadChannelOverview(agentId),
        }
      },
      { channel, requests: [] },
    )
  },
}

/** What earlier folders need of the messaging channels. */
export const channelSteps = {
  hydrateBundledDiriDuzuMessagingPlugins,
  ensureBundledMessagingPluginActivationConfig,
  openDiriDuzuPluginRegistry,
  refreshDiriDuzuPluginRegistry,
  ensureDiriDuzuPluginRegistryReady,
  migrateWeixinChannelAccountRuntimeConfigIfNeeded,
  hasActiveMessagingChannelBindingSession,
  forgetChannelBindingSessions,
  migrateBundledFeishuPluginConfigIfNeeded,
  reportMissingMessagingChannels,
  // Removal goes in two steps. The Weixin account ids are gathered at once, from the config and
  // from the exchanged accounts, and the returned function removes the state later. So call this
  // while the config still lists the agent's accounts: what changes there afterwards no longer
  // alters the list. An id that both sources know appears in it twice.
  prepareChannelStateRemoval(agentId) {
    const weixinAccountIds = [
      ...listWeixinAccountIdsOf(loadDiriDuzuRuntimeConfig(), agentId),
      ...listExchangedWeixinAccountIds(agentId),
    ]
    return () => {
      removeFeishuChannelStateForAgent(agentId)
      removeWeixinChannelStateForAgent(agentId, weixinAccountIds)
    }
  },
} satisfies Partial<LaterSteps>
