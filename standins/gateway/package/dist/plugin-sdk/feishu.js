// What a Feishu channel needs of the gateway.
export { defineChannelPluginEntry } from './channel-entry-contract.js'
export { approveChannelPairingCode, listChannelPairingRequests, notifyPairingApproved } from './conversation-runtime.js'

/** How a Feishu message stands in an agent's conversation. */
export const formatFeishuMessage = ({ messageId, senderId, message }) => `[message_id: ${messageId}]\n${senderId}: ${message}`
