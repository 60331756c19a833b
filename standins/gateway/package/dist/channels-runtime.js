// Messaging channels: plugins bring them, the configuration names their accounts, bindings say who answers.
import { randomUUID } from 'node:crypto'
import { startTurn } from './agent-turn.js'
import { readAllowFrom, upsertChannelPairingRequest } from './channel-pairing-store.js'
import { loadConfig, requireAgent } from './config-store.js'
import { resolveSession } from './session-store.js'
import { isRecord, list, record, text } from './values.js'

/** @type {Map<string, { id: string, label?: string, status?: Function, send?: Function, formatIncoming?: Function }>} */
const channels = new Map()

export const registerChannel = (channel) => void channels.set(channel.id, channel)
export const clearChannels = () => channels.clear()
export const isChannelLoaded = (channelId) => channels.has(channelId)

const settingsOf = (channelId, config) => record(config.channels?.[channelId])

/** The accounts of a channel; an older configuration keeps a single one at the top. */
function accountsOf(channelId, config) {
  const settings = settingsOf(channelId, config)
  const accounts = Object.entries(record(settings.accounts)).filter(([, account]) => isRecord(account))
  return accounts.length > 0 || !text(settings.appId) ? accounts : [[text(settings.defaultAccount) || 'default', settings]]
}

function describeAccount(channel, accountId, account, config) {
  const enabled = settingsOf(channel.id, config).enabled !== false && account.enabled !== false
  return { accountId, enabled, configured: true, running: enabled, ...channel.status?.({ accountId, account, config, enabled }) }
}

function readStatus({ channel: wanted, probe }) {
  const config = loadConfig()
  const shown = [...channels.values()].filter((channel) => !text(wanted) || channel.id === text(wanted))
  const accounts = Object.fromEntries(shown.map((channel) => [channel.id, accountsOf(channel.id, config).map(([accountId, account]) => {
    const snapshot = describeAccount(channel, accountId, account, config)
    return probe === true ? { ...snapshot, probe: { ok: snapshot.running !== false && snapshot.connected !== false } } : snapshot
  })]))
  return {
    ts: Date.now(), gatewayReachable: true,
    channelOrder: shown.map((channel) => channel.id),
    channelMeta: shown.map((channel) => ({ id: channel.id, label: channel.label ?? channel.id })),
    channels: Object.fromEntries(shown.map((channel) => [channel.id, { configured: accounts[channel.id].length > 0, running: accounts[channel.id].some((account) => account.running) }])),
    channelAccounts: accounts,
  }
}

/** The agent that answers for an account: the first binding that fits, else the default agent. */
function routeMessage(channelId, accountId, config) {
  const binding = list(config.bindings).find(({ match } = {}) => match?.channel === channelId && (!text(match.accountId) || match.accountId === '*' || match.accountId === accountId))
  return requireAgent(binding?.agentId ?? binding?.agent, config)
}

/** A message that a person sent to a bot. Strangers are asked to pair first. */
export function receiveChannelMessage({ channel: channelId, accountId = 'default', senderId, messageId = randomUUID(), message }) {
  const channel = channels.get(channelId)
  if (!channel) throw new Error(`channel ${channelId} is not loaded`)
  const config = loadConfig()
  const account = record(accountsOf(channelId, config).find(([id]) => id === accountId)?.[1])
  const policy = text(account.dmPolicy) || text(settingsOf(channelId, config).dmPolicy) || 'pairing'
  const allowed = [...list(account.allowFrom).map(text), ...readAllowFrom(channelId, accountId)]
  const admitted = policy === 'open' || allowed.some((entry) => entry === '*' || entry.replace(/^user:/, '') === senderId)
  if (!admitted) return policy === 'pairing' ? { status: 'pairing', ...upsertChannelPairingRequest({ channel: channelId, id: senderId, accountId }) } : { status: 'refused' }

  const agent = routeMessage(channelId, accountId, config)
  const target = resolveSession({ agentId: agent.id })
  const runId = randomUUID()
  const incoming = channel.formatIncoming?.({ messageId, senderId, message }) ?? message
  const { done } = startTurn({ target, runId, message: incoming, source: { channel: channelId, accountId, messageId, senderId } })
  done.then((outcome) => outcome.text && deliverToChannel({ channel: channelId, accountId, to: senderId, message: outcome.text })).catch((error) => process.stderr.write(`[${channelId}] reply not delivered: ${error.message}\n`))
  return { status: 'accepted', runId, sessionKey: target.key, agentId: agent.id }
}

export async function deliverToChannel({ channel: channelId, accountId, to, message }) {
  const channel = channels.get(text(channelId))
  if (!channel?.send) throw new Error(`channel ${text(channelId) || '(none)'} cannot send messages`)
  if (!text(to)) throw new Error('the message has no recipient')
  await channel.send({ accountId, to: text(to), message, config: loadConfig() })
}

export const channelRequests = { 'channels.status': { scope: 'operator.read', run: ({ params }) => readStatus(params) } }
