/** How the binding of a messenger stands, and what the user can do about it. */
import type { WeixinLogin } from '#bridge/channels.ts'
import type { AgentChannelOverview } from './slices.ts'

export type Messenger = 'feishu' | 'weixin'
type Tone = 'success' | 'progress' | 'warning' | 'default'

interface Provider {
  key: string
  name: string
  icon: string
  glyph: string
  messenger?: Messenger
}
export const PROVIDERS: readonly Provider[] = [
  { key: 'feishu', name: '飞书', icon: 'icon_qudao_feishu.png', glyph: '飞', messenger: 'feishu' },
  { key: 'weixin', name: '微信', icon: 'icon_qudao_weixin.png', glyph: '微', messenger: 'weixin' },
  { key: 'dingtalk', name: '钉钉', icon: 'icon_qudao_dingding.png', glyph: '钉' },
  { key: 'wecom', name: '企业微信', icon: 'icon_qudao_qiwei.png', glyph: '企' },
]

type Login = Partial<Omit<WeixinLogin, 'status'>> & { status?: string }
export interface Binding {
  /** Whoever wants a bot can have one. */
  isOpen: boolean
  login: Login
  status: string
  error: string
  hasQr: boolean
  /** The host knows of a binding that began and did not succeed yet. */
  isPresent: boolean
  isBusy: boolean
  /** The phone has scanned: from here on the window must stay open. */
  isAfterScan: boolean
  /** All is done but for work of the agent's that the gateway lets end first. */
  isPostponed: boolean
  /** The agent has a bot that answers, whatever became of a code for another one. */
  isBound: boolean
  /** It has one, and nothing else is to be told of it. */
  isConnected: boolean
  /** A bot is there, and nobody may write to it yet. */
  awaitsPairing: boolean
}

/** What one messenger does in its own way. */
interface MessengerRules {
  underWay: readonly string[]
  /** A new bot lets nobody in before the user has. */
  hasPairing: boolean
  isBound(overview: AgentChannelOverview): boolean
  headline(binding: Binding): string
  steps: readonly string[]
}
export const MESSENGERS: Record<Messenger, MessengerRules> = {
  feishu: {
    underWay: ['preparing', 'wait', 'finalizing', 'postponed'],
    hasPairing: true,
    isBound: ({ feishu }) => feishu.paired === true,
    headline({ status, hasQr, login }) {
      const message = login.message?.trim() ?? ''
      if (status === 'finalizing') return message || '飞书机器人已创建，正在应用配置并接管该入口。'
      return hasQr
        ? message || '请用手机飞书扫码，并在手机端完成机器人创建。'
        : '二维码会自动生成，扫码完成后客户端会继续接管通道。'
    },
    steps: ['用手机飞书扫码', '在手机端确认创建机器人', '等待客户端完成配置热更新和通道接管'],
  },
  weixin: {
    underWay: ['preparing', 'wait', 'scaned', 'finalizing', 'restarting', 'postponed'],
    hasPairing: false,
    isBound: ({ weixin }) =>
      weixin?.boundToCurrentAgent === true && weixin.configured === true && !weixin.login?.hasWritten,
    headline({ status, login }) {
      if (status === 'scaned') return '已检测到扫码，请在手机微信里继续确认授权。'
      if (login.message?.trim()) return login.message.trim()
      if (status === 'restarting') return '微信授权完成，正在刷新通道并接管该入口。'
      if (status === 'finalizing') return '已确认授权，正在准备微信通道配置。'
      return login.forceRebind
        ? '请使用要关联到当前智能体的微信号扫码。'
        : '请使用手机微信扫描二维码，完成授权后会自动绑定当前智能体。'
    },
    steps: ['用手机微信扫码', '在微信里确认授权', '等待客户端完成账号绑定和通道接入'],
  },
}

const AFTER_SCAN = ['scaned', 'finalizing', 'restarting']
/** Here the host must not be disturbed. */
const HOST_AT_WORK = ['preparing', 'finalizing', 'restarting', 'postponed']

export function readBinding(
  messenger: Messenger,
  overview: AgentChannelOverview,
  isStarting: boolean,
  startFailure = '',
): Binding {
  const part = overview[messenger]
  const { underWay, hasPairing } = MESSENGERS[messenger]
  const hasBot = MESSENGERS[messenger].isBound(overview)
  const login: Login = part?.login ?? {}
  const status = login.status?.trim() ?? ''
  const error = login.error?.trim() || startFailure
  const hasQr = Boolean(login.qrDataUrl || login.qrContent)
  const isPresent = login.active === true || hasQr || underWay.includes(status)
  const isBusy = isStarting || isPresent
  const isAfterScan = AFTER_SCAN.includes(status)
  const isPostponed = status === 'postponed'
  return {
    isOpen: messenger !== 'weixin' || overview.weixin?.available !== false,
    login,
    status,
    error,
    hasQr,
    isPresent,
    isBusy,
    isAfterScan,
    isPostponed,
    isBound: hasBot && !isAfterScan && !isPostponed,
    isConnected: hasBot && !isBusy && !error,
    awaitsPairing: hasPairing && part?.configured === true && !hasBot && !isBusy,
  }
}

export interface CardState {
  tone: Tone
  status: string
  action: string
}

/** What nobody can begin with yet. */
export const SOON: CardState = { tone: 'default', status: '即将开放', action: '敬请期待' }

export function readCard({ isOpen, error, isBound, isBusy, awaitsPairing }: Binding): CardState {
  if (isBound) return { tone: 'success', status: '已绑定', action: '换绑' }
  if (!isOpen) return SOON
  const isPending = isBusy || awaitsPairing
  const [tone, status]: [Tone, string] = error
    ? ['warning', '需要重试']
    : isPending
      ? ['progress', '绑定中']
      : ['default', '未绑定']
  return { tone, status, action: isPending ? '继续' : '关联' }
}

const knowsOthers = (overview: AgentChannelOverview) => (overview.weixin?.knownAccountsCount ?? 0) > 0

/** Whether a code is asked for as soon as the dialog opens, or the binding under way is only shown. */
export function shouldStartQrOnOpen(messenger: Messenger, binding: Binding, overview: AgentChannelOverview): boolean {
  if (messenger === 'weixin' && knowsOthers(overview) && !HOST_AT_WORK.includes(binding.status)) return true
  // A new bot would leave whoever writes to the one that is there at its door.
  return (binding.isBound && !binding.login.active) || !(binding.isPresent || binding.awaitsPairing)
}

/** A client that knows Weixin accounts already wants another one, the one that is meant for this agent. */
export const needsOtherAccount = (messenger: Messenger, binding: Binding, overview: AgentChannelOverview): boolean =>
  messenger === 'weixin' &&
  !binding.error &&
  (binding.isConnected || (knowsOthers(overview) && !HOST_AT_WORK.includes(binding.status)))

export const readHeadline = (messenger: Messenger, binding: Binding): string =>
  binding.error || (binding.isPostponed && binding.login.message) || MESSENGERS[messenger].headline(binding)
