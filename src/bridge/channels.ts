import { request, type Answer } from './table.ts'

type Fields = Record<string, unknown>

/** Messaging channels: the bots of an agent. */
export const messagingChannels = {
  channelsOverview: request<[options: Fields], Answer<Fields>>(1),
  channelsResetWeixinLoginSession: request<[options: Fields], Answer<Fields>>(1),
  channelsStartFeishuQr: request<[options: { agentId: string }], Answer<Fields>>(1),
  channelsStartWeixinQr: request<[options: { agentId: string; forceRebind?: boolean }], Answer<Fields>>(1),
  pairingList: request<[options: Fields], Answer<Fields>>(1),
  pairingApprove: request<[options: Fields], Answer<Fields>>(1),
}
