import {
  firstTextOf,
  memberOf,
  readSection,
  recordEntriesOf,
  recordsOf,
  textOf,
  textsOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS } from '../runtime/pluginInstallRegistry.ts'

/** How the gateway's word on its channels is read. */

/** What it says of one account: `enabled`, `configured`, `running`, `connected`, `probe`, `audit`, `healthState`, `lastError`. */
export type AccountSnapshot = JsonRecord

export function collectGatewayChannelIds(status: unknown): Set<string> {
  const { channelOrder, channelMeta, channels, channelAccounts } = readSection(status)
  return new Set(
    [
      ...textsOf(channelOrder),
      ...recordsOf(channelMeta).map(({ id }) => textOf(id)),
      ...[channels, channelAccounts]
        .flatMap((section) => Object.keys(isPlainObject(section) ? section : {}))
        .map(textOf),
    ].filter((id) => id !== ''),
  )
}

const listAccountSnapshots = (status: unknown, channelId: string): AccountSnapshot[] =>
  recordsOf(readSection(status, 'channelAccounts')[channelId])

/** Only the wanted account counts: another bot that runs tells nothing of this one. */
export const findAccountSnapshot = (
  status: unknown,
  channelId: string,
  accountId: string,
): AccountSnapshot | undefined =>
  listAccountSnapshots(status, channelId).find((snapshot) => textOf(snapshot.accountId) === accountId.trim())

const checkOf = (snapshot: AccountSnapshot, check: 'probe' | 'audit'): unknown => memberOf(snapshot[check], 'ok')

export function summarizeChannelAccountSnapshot(snapshot: AccountSnapshot | undefined): string {
  if (!snapshot) return 'account=<missing>'
  const field = (name: string, value: string) => (value === '' ? [] : [`${name}=${value}`])
  const flag = (value: unknown, yes = 'yes', no = 'no') => (typeof value === 'boolean' ? (value ? yes : no) : '')
  return [
    `account=${textOf(snapshot.accountId) || '<unknown>'}`,
    `enabled=${snapshot.enabled === false ? 'no' : 'yes'}`,
    `configured=${snapshot.configured === false ? 'no' : 'yes'}`,
    ...field('running', flag(snapshot.running)),
    ...field('connected', flag(snapshot.connected)),
    ...field('probe', flag(checkOf(snapshot, 'probe'), 'ok', 'failed')),
    ...field('audit', flag(checkOf(snapshot, 'audit'), 'ok', 'failed')),
    ...field('health', textOf(snapshot.healthState)),
    ...field('error', textOf(snapshot.lastError)),
  ].join(' ')
}

const GOOD_HEALTH = ['', 'ok', 'healthy', 'connected', 'running']

/** A flag that is absent says nothing against the account. */
const hasNoFault = (snapshot: AccountSnapshot) =>
  ['enabled', 'configured', 'running', 'connected'].every((flag) => snapshot[flag] !== false) &&
  checkOf(snapshot, 'audit') !== false &&
  textOf(snapshot.lastError) === '' &&
  GOOD_HEALTH.includes(textOf(snapshot.healthState).toLowerCase())

const isUp = (snapshot: AccountSnapshot) => snapshot.connected === true || snapshot.running === true

/** The account runs, whatever a probe of its line said. */
export const isChannelAccountLifecycleReadySnapshot = (snapshot: AccountSnapshot | undefined): boolean =>
  snapshot !== undefined && hasNoFault(snapshot) && isUp(snapshot)

/** The account can be written to. */
export const isChannelAccountReadySnapshot = (snapshot: AccountSnapshot | undefined): boolean =>
  snapshot !== undefined &&
  hasNoFault(snapshot) &&
  checkOf(snapshot, 'probe') !== false &&
  (isUp(snapshot) || checkOf(snapshot, 'probe') === true)

// ── What the configuration lets expect ─────────────────────────────────────

type ChannelExpectation = { channelId: string; accountIds: string[] }

export function collectConfiguredMessagingChannelExpectations(config: RuntimeConfig): ChannelExpectation[] {
  return DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.flatMap(({ id: channelId }) => {
    const channel = memberOf(config.channels, channelId)
    if (!isPlainObject(channel) || channel.enabled === false) return []
    const enabled = recordEntriesOf(channel.accounts)
      .filter(([, account]) => account.enabled !== false)
      .map(([id]) => id.trim())
    const first = textOf(channel.defaultAccount)
    const accountIds = [...(enabled.includes(first) ? [] : [first]), ...enabled].filter((id) => id !== '')
    const hasOldCredentials = channelId === 'feishu' && textOf(channel.appId) !== '' && textOf(channel.appSecret) !== ''
    if (accountIds.length === 0 && hasOldCredentials) accountIds.push(firstTextOf(channel.defaultAccount, 'default'))
    return accountIds.length === 0 ? [] : [{ channelId, accountIds }]
  })
}

type ChannelVisibility = {
  ready: boolean
  visibleChannelIds: string[]
  missingChannels: string[]
  missingAccounts: string[]
}

export function summarizeConfiguredChannelVisibility(
  status: unknown,
  expectations: ChannelExpectation[],
): ChannelVisibility {
  const visible = collectGatewayChannelIds(status)
  const missingChannels = expectations.map(({ channelId }) => channelId).filter((id) => id !== '' && !visible.has(id))
  const missingAccounts = expectations
    .filter(({ channelId }) => visible.has(channelId))
    .flatMap(({ channelId, accountIds }) =>
      accountIds.filter((id) => !findAccountSnapshot(status, channelId, id)).map((id) => `${channelId}:${id}`),
    )
  return {
    ready: missingChannels.length === 0 && missingAccounts.length === 0,
    visibleChannelIds: [...visible],
    missingChannels,
    missingAccounts,
  }
}
