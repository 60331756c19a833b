import { defineChannelPluginEntry, formatFeishuMessage } from '../../dist/plugin-sdk/feishu.js'

/**
 * This gateway has no line to Feishu's servers: messages come from, and go to, its control address.
 * Without one the account says that it is not connected.
 */
let connected = false
const sent = []

export default defineChannelPluginEntry({
  id: 'feishu',
  name: 'Feishu / Lark',
  channel: {
    label: '飞书',
    status: ({ account }) => ({
      configured: Boolean(account.appId && account.appSecret), connected, healthState: connected ? 'connected' : 'offline',
      ...(!connected && { lastError: 'no connection to the Feishu service' }),
    }),
    formatIncoming: formatFeishuMessage,
    async send(message) {
      if (!connected) throw new Error('no connection to the Feishu service')
      sent.push({ accountId: message.accountId, to: message.to, message: message.message })
    },
    sent: () => sent,
  },
  register(api) {
    connected = api.scenesOpen
  },
})
