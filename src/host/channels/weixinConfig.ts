import { loadDiriDuzuRuntimeConfig, repairRuntimeConfig } from '../config/runtimeConfig.ts'
import { createEdit, readSection, recordEntriesOf, textOf, type RuntimeConfig } from '../config/values.ts'
import { machine } from '../core/machine.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { bindingsOf, readBinding, WEIXIN_CHANNEL_ID } from './bindings.ts'
import { loadWeixinAccountData, normalizeWeixinAccountId } from './weixinAccounts.ts'

/** What the gateway's configuration holds of Weixin bots. */

const isWeixinBindingOf = (accountIds: readonly string[]) => (binding: ReturnType<typeof readBinding>) =>
  binding.channelId === WEIXIN_CHANNEL_ID &&
  binding.accountId !== '' &&
  accountIds.includes(normalizeWeixinAccountId(binding.accountId))

const isBound = (config: RuntimeConfig, accountId: string) =>
  bindingsOf(config)
    .map(readBinding)
    .some(isWeixinBindingOf([accountId]))

/** Enters an account into the channel and takes replaced ones out, in place. Answers whether anything became different. */
function applyWeixinChannelAccountConfig(
  config: RuntimeConfig,
  accountId: string,
  options: { replacedAccountIds?: readonly string[]; setDefault?: boolean; touch?: boolean } = {},
): boolean {
  const edit = createEdit()
  const channel = edit.section(config, 'channels', WEIXIN_CHANNEL_ID)
  edit.set(channel, 'enabled', true)
  const accounts = edit.section(channel, 'accounts')
  for (const replaced of options.replacedAccountIds ?? []) if (replaced !== accountId) edit.remove(accounts, replaced)
  const account = edit.section(accounts, accountId)
  edit.set(account, 'enabled', true)
  if (textOf(account.name) === '') edit.set(account, 'name', '微信机器人')
  if (options.setDefault !== false) edit.set(channel, 'defaultAccount', accountId)
  if (edit.changed || options.touch)
    edit.set(channel, 'channelConfigUpdatedAt', new Date(machine().now()).toISOString())
  return edit.changed
}

/** Binds an account to an agent, in place: the agent has no other Weixin bot then, and the bot no other agent. */
export function bindWeixinAccount(
  config: RuntimeConfig,
  agentId: string,
  accountId: string,
  replacedAccountIds: readonly string[],
): void {
  const formerAccountIds = listWeixinAccountIdsOf(config, agentId)
  const isTaken = isWeixinBindingOf([accountId, ...replacedAccountIds])
  config.bindings = [
    { match: { channel: WEIXIN_CHANNEL_ID, accountId }, agentId },
    ...bindingsOf(config).filter((entry) => {
      const binding = readBinding(entry)
      return !isTaken(binding) && !(binding.channelId === WEIXIN_CHANNEL_ID && binding.agentId === agentId)
    }),
  ]
  applyWeixinChannelAccountConfig(config, accountId, { replacedAccountIds, touch: true })
  const edit = createEdit()
  // Without an agent of its own, the bot of the person before would go on answering through the gateway's default one.
  for (const id of formerAccountIds.filter(
    (former) => !replacedAccountIds.includes(former) && !isBound(config, former),
  )) {
    edit.set(edit.section(config, 'channels', WEIXIN_CHANNEL_ID, 'accounts', id), 'enabled', false)
  }
}

export const listWeixinAccountIdsOf = (config: RuntimeConfig, agentId: string): string[] =>
  bindingsOf(config)
    .map(readBinding)
    .filter(
      (binding) => binding.channelId === WEIXIN_CHANNEL_ID && binding.agentId === agentId && binding.accountId !== '',
    )
    .map(({ accountId }) => normalizeWeixinAccountId(accountId))

/** Takes these bots of an agent out, in place, but for those that another agent has by now. Answers the accounts that went. */
export function unbindWeixinAgent(
  config: RuntimeConfig,
  agentId: string,
  formerAccountIds: readonly string[],
): string[] {
  const edit = createEdit()
  if (Array.isArray(config.bindings)) {
    config.bindings = bindingsOf(config).filter((entry) => {
      const binding = readBinding(entry)
      return binding.channelId !== WEIXIN_CHANNEL_ID || binding.agentId !== agentId
    })
  }
  const accountIds = formerAccountIds.filter((accountId) => !isBound(config, accountId))
  if (accountIds.length === 0) return []
  const channel = edit.section(config, 'channels', WEIXIN_CHANNEL_ID)
  const accounts = edit.section(channel, 'accounts')
  for (const accountId of accountIds) edit.remove(accounts, accountId)
  if (accountIds.includes(normalizeWeixinAccountId(channel.defaultAccount))) {
    const [next] = recordEntriesOf(accounts).find(([, account]) => account.enabled !== false) ?? []
    if (next) edit.set(channel, 'defaultAccount', next)
    else edit.remove(channel, 'defaultAccount')
  }
  edit.set(channel, 'channelConfigUpdatedAt', new Date(machine().now()).toISOString())
  return accountIds
}

/** Bots that are bound and signed in. */
const listBoundAccountIds = (config: RuntimeConfig) =>
  [
    ...new Set(
      bindingsOf(config)
        .map(readBinding)
        .filter(({ channelId, accountId }) => channelId === WEIXIN_CHANNEL_ID && accountId !== '')
        .map(({ accountId }) => normalizeWeixinAccountId(accountId)),
    ),
  ].filter((id) => loadWeixinAccountData(id)?.token)

/** Before the gateway starts: a bound bot that the channel does not list would stay silent. */
export function migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log?: boolean } = {}): {
  changed: boolean
  accountIds: string[]
} {
  const accountIds = listBoundAccountIds(loadDiriDuzuRuntimeConfig())
  if (accountIds.length === 0) return { changed: false, accountIds }
  const changed = repairRuntimeConfig((config) => {
    const entered = accountIds.map((accountId) =>
      applyWeixinChannelAccountConfig(config, accountId, { setDefault: false }),
    )
    const channel = readSection(config, 'channels', WEIXIN_CHANNEL_ID)
    if (accountIds.includes(normalizeWeixinAccountId(channel.defaultAccount))) return entered.includes(true)
    channel.defaultAccount = accountIds[0]
    return true
  })
  if (changed && options.log)
    logToFile(
      `[weixin-bind] migrated channel account config accounts=${accountIds.join(',')} restart=not-required-before-start`,
    )
  return { changed, accountIds }
}
