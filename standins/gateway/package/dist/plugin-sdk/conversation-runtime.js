import { deliverToChannel, isChannelLoaded } from '../channels-runtime.js'

export { approveChannelPairingCode, listChannelPairingRequests, upsertChannelPairingRequest } from '../channel-pairing-store.js'

/** Tells a sender that they were let in. */
export async function notifyPairingApproved({ channelId, id, accountId }) {
  if (!isChannelLoaded(channelId)) await (await import('../plugin-loader.js')).loadChannelToSend(channelId)
  await deliverToChannel({ channel: channelId, accountId, to: id, message: '✅ 已通过配对，可以开始对话了。' })
}
