import { readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'

/** A channel has the id of the plugin that brings it. */
export const FEISHU_CHANNEL_ID = 'feishu'
export const WEIXIN_CHANNEL_ID = 'diriduzu-weixin'
export type ChannelId = typeof FEISHU_CHANNEL_ID | typeof WEIXIN_CHANNEL_ID

/** An id as the gateway's plugins write it: small letters, digits, "_" and "-". */
export const toPlainId = (id: unknown, fallback: string): string =>
  textOf(id)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^-+|-+$/g, '') || fallback

/** The id of an agent's own bot on a channel. */
export function resolveAgentChannelAccountId(agentId: unknown, channelId = ''): string {
  const agentPart = toPlainId(agentId, 'main')
  const channelPart = channelId.trim().toLowerCase()
  return channelPart === '' ? agentPart : `${channelPart}-${agentPart}`
}

/** What a binding routes: a whole channel, or one account of it. */
export function readBinding(binding: JsonRecord) {
  const match = readSection(binding, 'match')
  return {
    channelId: textOf(match.channel),
    accountId: textOf(match.accountId),
    agentId: textOf(binding.agentId),
    /** Older clients bound a channel as a whole. Any further key narrows a binding, even an empty one. */
    isGeneric: Object.keys(match).every((key) => key === 'channel'),
  }
}

export const bindingsOf = (config: JsonRecord): JsonRecord[] => recordsOf(config.bindings)

export const getGenericChannelBinding = (config: JsonRecord, channelId: string): JsonRecord | undefined =>
  bindingsOf(config).find((binding) => {
    const { channelId: channel, isGeneric } = readBinding(binding)
    return isGeneric && channel === channelId
  })

/** Without an account id, a binding that names none is found too. */
export const getAccountScopedChannelBinding = (
  config: JsonRecord,
  channelId: string,
  accountId: string,
): JsonRecord | undefined =>
  bindingsOf(config).find((binding) => {
    const found = readBinding(binding)
    return found.channelId === channelId.trim() && found.accountId === accountId.trim()
  })
