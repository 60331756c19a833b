import type {
  ChannelLogin,
  ChannelOverview,
  ComingChannelState,
  FeishuChannelState,
  WeixinChannelState,
} from '#bridge/channels.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, textOf, type JsonRecord, type RuntimeConfig } from '../config/values.ts'
import { feishuQrBindSessions, weixinLoginSessions } from './bindSessions.ts'
import {
  FEISHU_CHANNEL_ID,
  getAccountScopedChannelBinding,
  getGenericChannelBinding,
  readBinding,
  resolveAgentChannelAccountId,
  WEIXIN_CHANNEL_ID,
  type ChannelId,
} from './bindings.ts'
import { isPluginInstalled } from './pluginState.ts'
import { readChannelAllowFrom } from './credentials.ts'
import { findLegacyFeishuAccount } from './feishuConfig.ts'
import { listIndexedWeixinAccountIds, loadWeixinAccountData, resolveBoundWeixinAccountId } from './weixinAccounts.ts'
import { isWeixinOpen, weixinDefaultBaseUrl } from './weixinApi.ts'

/** Enough to recognise a value, not enough to use it. */
function maskSensitiveValue(value: unknown): string {
  const text = textOf(value)
  if (text === '') return ''
  return text.length <= 8 ? `${text.slice(0, 2)}••••${text.slice(-1)}` : `${text.slice(0, 4)}••••${text.slice(-4)}`
}

const COMING: ComingChannelState = { enabled: false, configured: false, available: false }

/** Everything that the page shows of an agent's messaging channels, from files and memory alone. */
export function loadChannelOverview(givenAgentId: unknown): ChannelOverview {
  const agentId = textOf(givenAgentId)
  const config = loadDiriDuzuRuntimeConfig()
  return {
    agentId,
    feishu: describeFeishu(config, agentId),
    weixin: describeWeixin(config, agentId),
    dingtalk: COMING,
    wecom: COMING,
  }
}

function describePlugin(config: RuntimeConfig, channelId: ChannelId) {
  const entry = readSection(config, 'plugins', 'entries', channelId)
  return {
    pluginInstalled: isPluginInstalled(channelId, config) || Object.keys(entry).length > 0,
    pluginEnabled: entry.enabled === true,
  }
}

type Login<Status extends string> = ChannelLogin<Status>
type Session<Status extends string> = Omit<Login<Status>, 'qrContent'>

const describeLogin = <Status extends string>(
  session: Session<Status> | undefined,
  qrContent: string,
): Login<Status> => ({
  active: session?.active ?? false,
  status: session?.status ?? '',
  message: session?.message ?? '',
  error: session?.error ?? '',
  hasWritten: session?.hasWritten ?? false,
  qrDataUrl: session?.qrDataUrl ?? '',
  qrContent,
  startedAt: session?.startedAt ?? 0,
  updatedAt: session?.updatedAt ?? 0,
})

// ── Feishu ─────────────────────────────────────────────────────────────────

function resolveFeishuAccount(config: RuntimeConfig, channel: JsonRecord, agentId: string) {
  const accountId = resolveAgentChannelAccountId(agentId, FEISHU_CHANNEL_ID)
  const binding = getAccountScopedChannelBinding(config, FEISHU_CHANNEL_ID, accountId)
  const generic = getGenericChannelBinding(config, FEISHU_CHANNEL_ID)
  const legacy = findLegacyFeishuAccount(channel)
  const isLegacy =
    !binding &&
    agentId !== '' &&
    generic !== undefined &&
    readBinding(generic).agentId === agentId &&
    legacy.account !== undefined
  if (isLegacy) return { ...legacy, account: legacy.account!, boundAgentId: agentId }
  return {
    accountId,
    account: readSection(channel, 'accounts', accountId),
    boundAgentId: binding ? readBinding(binding).agentId : '',
  }
}

function describeFeishu(config: RuntimeConfig, agentId: string): FeishuChannelState {
  const channel = readSection(config, 'channels', FEISHU_CHANNEL_ID)
  const plugin = describePlugin(config, FEISHU_CHANNEL_ID)
  const { accountId, account, boundAgentId } = resolveFeishuAccount(config, channel, agentId)
  const [appId, appSecret] = [textOf(account.appId), textOf(account.appSecret)]
  const pairedUsersCount = readChannelAllowFrom(FEISHU_CHANNEL_ID, accountId).length
  const session = feishuQrBindSessions.shown(agentId)
  return {
    ...plugin,
    configured: appId !== '' && appSecret !== '',
    enabled: channel.enabled !== false && (plugin.pluginEnabled || appId !== '' || appSecret !== ''),
    domain: firstTextOf(account.domain, channel.domain, 'feishu'),
    connectionMode: firstTextOf(account.connectionMode, channel.connectionMode, 'websocket'),
    accountId,
    defaultAccount: accountId,
    appIdPreview: maskSensitiveValue(appId),
    appSecretPreview: maskSensitiveValue(appSecret),
    quelvarMode: firstTextOf(account.quelvarMode, account.dorcetMode),
    boundAgentId,
    boundToCurrentAgent: agentId !== '' && boundAgentId === agentId,
    paired: pairedUsersCount > 0 && !session?.hasWritten,
    pairedUsersCount,
    dmPolicy: firstTextOf(account.dmPolicy, channel.dmPolicy, 'pairing'),
    groupPolicy: firstTextOf(account.groupPolicy, channel.groupPolicy, 'open'),
    login: describeLogin(session, session?.qrContent ?? ''),
  }
}

// ── Weixin ─────────────────────────────────────────────────────────────────

function describeWeixin(config: RuntimeConfig, agentId: string): WeixinChannelState {
  const plugin = describePlugin(config, WEIXIN_CHANNEL_ID)
  const accountId = resolveBoundWeixinAccountId(config, agentId)
  const account = accountId === '' ? undefined : loadWeixinAccountData(accountId)
  const isConfigured = Boolean(account?.token)
  const pairedUsersCount = accountId === '' ? 0 : readChannelAllowFrom(WEIXIN_CHANNEL_ID, accountId).length
  const session = weixinLoginSessions.shown(agentId)
  return {
    ...plugin,
    configured: isConfigured,
    enabled:
      readSection(config, 'channels', WEIXIN_CHANNEL_ID).enabled !== false && (isConfigured || plugin.pluginEnabled),
    available: isWeixinOpen(),
    accountId,
    defaultAccount: accountId,
    accountIdPreview: maskSensitiveValue(accountId),
    tokenPreview: maskSensitiveValue(account?.token),
    userIdPreview: maskSensitiveValue(account?.userId),
    baseUrl: account?.baseUrl || weixinDefaultBaseUrl(),
    boundAgentId: accountId === '' ? '' : agentId,
    boundToCurrentAgent: accountId !== '' && agentId !== '',
    paired: pairedUsersCount > 0,
    pairedUsersCount,
    knownAccountsCount: listIndexedWeixinAccountIds().length,
    login: {
      ...describeLogin(session, session?.qrcodeUrl ?? ''),
      refreshCount: session?.refreshCount ?? 0,
      forceRebind: session?.forceRebind ?? false,
    },
  }
}
