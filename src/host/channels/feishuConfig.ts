import {
  firstTextOf,
  memberOf,
  readSection,
  recordEntriesOf,
  textOf,
  textsOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import {
  bindingsOf,
  FEISHU_CHANNEL_ID,
  getAccountScopedChannelBinding,
  getGenericChannelBinding,
  readBinding,
  resolveAgentChannelAccountId,
} from './bindings.ts'

/** What the gateway's configuration holds of Feishu and Lark bots. Each agent has an account of its own. */

export type FeishuApp = {
  agentId: string
  appId: string
  appSecret: string
  /** The service that the app lives on: "feishu" or "lark". */
  domain: string
  /** Who may write to the bot at once. */
  allowFrom: string[]
  dmPolicy: 'allowlist' | 'pairing'
  groupPolicy: 'open'
}

/** Members that made the channel's top level an account, when there was only one. */
const FEISHU_NAMED_ACCOUNT_TOP_LEVEL_KEYS = [
  'appId',
  'appSecret',
  'encryptKey',
  'verificationToken',
  'domain',
  'connectionMode',
  'webhookHost',
  'webhookPath',
  'webhookPort',
  'dmPolicy',
  'allowFrom',
  'groupPolicy',
  'groupAllowFrom',
  'defaultTo',
  'quelvarMode',
  'dorcetMode',
]
const isAccountKey = (key: string) => FEISHU_NAMED_ACCOUNT_TOP_LEVEL_KEYS.includes(key)
const pick = (record: JsonRecord, isPicked: (key: string) => boolean): JsonRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => isPicked(key)))

const ownAccountId = (agentId: string) => resolveAgentChannelAccountId(agentId, FEISHU_CHANNEL_ID)
const isFeishu = (binding: ReturnType<typeof readBinding>) => binding.channelId === FEISHU_CHANNEL_ID
const legacyAccountId = (channel: JsonRecord) =>
  firstTextOf(channel.defaultAccount, Object.keys(readSection(channel, 'accounts'))[0], 'default')

/** The one bot of an older client: the default account, or the channel's top level. */
export function findLegacyFeishuAccount(channel: JsonRecord): { accountId: string; account: JsonRecord | undefined } {
  const accountId = legacyAccountId(channel)
  const listed = memberOf(channel.accounts, accountId)
  if (isPlainObject(listed)) return { accountId, account: listed }
  return { accountId, account: textOf(channel.appId) !== '' && textOf(channel.appSecret) !== '' ? channel : undefined }
}

/** Where the people who may write to a bot were kept, and where they are looked for now. */
export type MovedAccount = { from: string; to: string }

/**
 * Another agent may still have the one bot of an older client, bound by a binding of the whole channel. What follows takes
 * its place, so that bot first becomes an account of its agent.
 */
function moveLegacyAccount(
  config: RuntimeConfig,
  channel: JsonRecord,
  savingAgentId: string,
): MovedAccount | undefined {
  const generic = getGenericChannelBinding(config, FEISHU_CHANNEL_ID)
  const owner = generic ? readBinding(generic).agentId : ''
  const { accountId: from, account } = findLegacyFeishuAccount(channel)
  const to = ownAccountId(owner)
  const isOthers =
    from === ownAccountId(savingAgentId) ||
    getAccountScopedChannelBinding(config, FEISHU_CHANNEL_ID, from) !== undefined
  if (
    !generic ||
    owner === '' ||
    owner === savingAgentId ||
    !account ||
    isOthers ||
    getAccountScopedChannelBinding(config, FEISHU_CHANNEL_ID, to)
  )
    return undefined
  const accounts = pick(readSection(channel, 'accounts'), (id) => id !== from)
  channel.accounts = { ...accounts, [to]: { ...pick(channel, isAccountKey), ...(account === channel ? {} : account) } }
  config.bindings = bindingsOf(config).map((binding) =>
    binding === generic ? { ...binding, match: { channel: FEISHU_CHANNEL_ID, accountId: to } } : binding,
  )
  return from === to ? undefined : { from, to }
}

export type FeishuTakeover = {
  accountId: string
  /** The bot is not the one that the agent had: whoever could write to that one has not asked for this one. */
  isNewBot: boolean
  /** Accounts and agents that had the same app until now. */
  duplicateAccountIds: string[]
  displacedAgentIds: string[]
  moved: MovedAccount | undefined
}

/** Whoever could write to the agent's former bot has no say over the new one. */
function buildAccount(previous: JsonRecord, channel: JsonRecord, app: FeishuApp, isNewBot: boolean): JsonRecord {
  const allowFrom = [...new Set([...(isNewBot ? [] : textsOf(previous.allowFrom)), ...app.allowFrom])]
  return {
    ...pick(previous, (key) => key !== 'allowFrom'),
    appId: app.appId,
    appSecret: app.appSecret,
    domain: app.domain,
    connectionMode: firstTextOf(previous.connectionMode, channel.connectionMode, 'websocket'),
    streaming: false,
    blockStreaming: false,
    dmPolicy: app.dmPolicy,
    groupPolicy: app.groupPolicy,
    requireMention: true,
    ...(allowFrom.length === 0 ? {} : { allowFrom }),
  }
}

/** Makes an app the agent's own bot, in place, and takes it from whoever had it. */
export function bindFeishuApp(config: RuntimeConfig, app: FeishuApp): FeishuTakeover {
  const channel = { ...readSection(config, 'channels', FEISHU_CHANNEL_ID) }
  const moved = moveLegacyAccount(config, channel, app.agentId)
  const accounts = readSection(channel, 'accounts')
  const accountId = ownAccountId(app.agentId)
  const bindings = bindingsOf(config).map(readBinding).filter(isFeishu)

  const duplicateAccountIds = recordEntriesOf(accounts)
    .filter(([id, account]) => id !== accountId && textOf(account.appId) === app.appId)
    .map(([id]) => id)
  const displacedAgentIds = [
    ...new Set(
      bindings.filter((binding) => duplicateAccountIds.includes(binding.accountId)).map(({ agentId }) => agentId),
    ),
  ].filter((agentId) => agentId !== '' && agentId !== app.agentId)
  const freed = new Set([...duplicateAccountIds, ...displacedAgentIds.map(ownAccountId)])
  freed.delete(accountId)

  const legacy = legacyAccountId(channel)
  const generic = getGenericChannelBinding(config, FEISHU_CHANNEL_ID)
  const replacesLegacy =
    legacy !== accountId &&
    generic !== undefined &&
    readBinding(generic).agentId === app.agentId &&
    isPlainObject(accounts[legacy])
  const previous = readSection(accounts, accountId)
  const isNewBot =
    textOf(previous.appId) !== app.appId ||
    textOf(previous.appSecret) !== app.appSecret ||
    replacesLegacy ||
    duplicateAccountIds.length > 0

  config.channels = {
    ...readSection(config, 'channels'),
    [FEISHU_CHANNEL_ID]: {
      ...pick(channel, (key) => !isAccountKey(key)),
      enabled: true,
      defaultAccount: accountId,
      streaming: false,
      blockStreaming: false,
      accounts: {
        ...pick(accounts, (id) => !freed.has(id) && !(replacesLegacy && id === legacy)),
        [accountId]: buildAccount(previous, channel, app, isNewBot),
      },
    },
  }
  config.bindings = [
    { match: { channel: FEISHU_CHANNEL_ID, accountId }, agentId: app.agentId },
    ...bindingsOf(config).filter((entry) => {
      const binding = readBinding(entry)
      if (!isFeishu(binding)) return true
      return binding.accountId === ''
        ? ![app.agentId, ...displacedAgentIds].includes(binding.agentId)
        : binding.accountId !== accountId && !freed.has(binding.accountId)
    }),
  ]
  return { accountId, isNewBot, duplicateAccountIds, displacedAgentIds, moved }
}

/** Takes an agent's bot out, in place. The next one becomes the channel's default. */
export function unbindFeishuAgent(config: RuntimeConfig, agentId: string): void {
  const accountId = ownAccountId(agentId)
  const channel = memberOf(config.channels, FEISHU_CHANNEL_ID)
  if (isPlainObject(channel)) {
    const accounts = pick(readSection(channel, 'accounts'), (id) => id !== accountId)
    const defaultAccount = textOf(channel.defaultAccount)
    channel.defaultAccount = Object.hasOwn(accounts, defaultAccount)
      ? defaultAccount
      : (Object.keys(accounts)[0] ?? 'default')
    channel.accounts = accounts
  }
  if (!Array.isArray(config.bindings)) return
  config.bindings = bindingsOf(config).filter((entry) => {
    const binding = readBinding(entry)
    return (
      !isFeishu(binding) || (binding.accountId === '' ? binding.agentId !== agentId : binding.accountId !== accountId)
    )
  })
}
