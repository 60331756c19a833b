import { request, type Answer } from './table.ts'

/** "postponed": everything is written, and holds once the gateway has done the work that runs. */
export type FeishuLoginStatus = 'preparing' | 'wait' | 'finalizing' | 'postponed' | 'error'
export type WeixinLoginStatus = 'preparing' | 'wait' | 'scaned' | 'finalizing' | 'restarting' | 'postponed' | 'error'

/** How a binding by QR code stands. Without one every member is empty. Times are milliseconds since the epoch, 0 when unknown. */
export type ChannelLogin<Status extends string> = {
  active: boolean
  status: Status | ''
  /** What the user should know or do now. */
  message: string
  /** Why the last binding ended; empty while one runs. */
  error: string
  /** It has begun to change the agent's bot. Until then the one that was there goes on as before. */
  hasWritten: boolean
  /** The QR code as a picture; empty while there is none, or when it could not be drawn. */
  qrDataUrl: string
  /** What the QR code says. */
  qrContent: string
  startedAt: number
  updatedAt: number
}
export type FeishuLogin = ChannelLogin<FeishuLoginStatus>
export type WeixinLogin = ChannelLogin<WeixinLoginStatus> & {
  /** QR codes that were renewed because they ran out. */
  refreshCount: number
  /** Only a Weixin user whom this client doesn't know yet is taken. */
  forceRebind: boolean
}

/** What both bots of an agent tell of themselves. Secrets come masked. */
type ChannelState = {
  pluginInstalled: boolean
  pluginEnabled: boolean
  /** The bot has what it needs to sign in. */
  configured: boolean
  enabled: boolean
  accountId: string
  defaultAccount: string
  boundAgentId: string
  boundToCurrentAgent: boolean
  /** At least one person may write to the bot. */
  paired: boolean
  pairedUsersCount: number
}
export type FeishuChannelState = ChannelState & {
  domain: string
  connectionMode: string
  appIdPreview: string
  appSecretPreview: string
  quelvarMode: string
  dmPolicy: string
  groupPolicy: string
  login: FeishuLogin
}
export type WeixinChannelState = ChannelState & {
  /** False while this release names no service for new bots. */
  available: boolean
  accountIdPreview: string
  tokenPreview: string
  userIdPreview: string
  baseUrl: string
  /** Weixin bots of this client, whichever agent they belong to. */
  knownAccountsCount: number
  login: WeixinLogin
}
export type ComingChannelState = { enabled: false; configured: false; available: false }

/** All messaging channels of one agent. */
export type ChannelOverview = {
  agentId: string
  feishu: FeishuChannelState
  weixin: WeixinChannelState
  dingtalk: ComingChannelState
  wecom: ComingChannelState
}
/** What stands in its place when the channels could not be read. */
export type EmptyChannelOverview = {
  agentId: string
  feishu: Record<string, never>
  dingtalk: Record<string, never>
  wecom: Record<string, never>
}

/** The QR code is there; how the binding goes on is read from the overview. */
export type ChannelBindingStart = { agentId: string; targetAgentName: string; overview: ChannelOverview }

/** Somebody wrote to a bot and waits to be let in. Times are texts as the gateway gives them. */
export type PairingRequest = { id: string; code: string; createdAt: string; lastSeenAt: string; accountId: string }
export type PairingApproval = {
  channel: string
  code: string
  accountId?: string
  /** The agent whose overview the answer shall bring. */
  agentId?: string
  /** Tells the person, unless it is false. */
  notify?: boolean
}

/** Messaging channels: the bots of an agent. */
export const messagingChannels = {
  channelsOverview: request<[agentId: string], Answer<{ overview: ChannelOverview | EmptyChannelOverview }>>(1),
  channelsResetWeixinLoginSession: request<
    [agentId: string],
    Answer<{ agentId: string; cleared: boolean; bound: boolean; accountId: string }>
  >(1),
  /** The dialog is closed: a code that nobody has scanned is given up. */
  channelsLeaveBinding: request<
    [options: { agentId: string; channel: 'feishu' | 'weixin' }],
    Answer<{ overview?: ChannelOverview }>
  >(1),
  channelsStartFeishuQr: request<[options: { agentId: string }], Answer<Partial<ChannelBindingStart>>>(1),
  channelsStartWeixinQr: request<
    [options: { agentId: string; forceRebind?: boolean }],
    Answer<Partial<ChannelBindingStart>>
  >(1),
  pairingList: request<
    [options: { channel: string; accountId?: string }],
    Answer<{ channel: string; requests: PairingRequest[] }>
  >(1),
  pairingApprove: request<
    [approval: PairingApproval],
    Answer<{
      channel: string
      accountId?: string
      agentId?: string
      requests: PairingRequest[]
      overview?: ChannelOverview | null
    }>
  >(1),
}
