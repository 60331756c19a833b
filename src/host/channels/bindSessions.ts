import type { FeishuLoginStatus, WeixinLoginStatus } from '#bridge/channels.ts'
import { tellInWords } from '#shared/failureText.ts'
import { machine } from '../core/machine.ts'

/** What every binding by QR code tells of itself. It lives in the host's memory only. */
type BindSession<Status extends string> = {
  agentId: string
  /** The run that owns the record: the one that was started last for the agent. */
  runId: string
  active: boolean
  status: Status | ''
  /** The configuration may have changed. A run that fails before leaves the agent's bot as it was. */
  hasWritten: boolean
  /** Nobody looks at the code any more. */
  isLeft: boolean
  message: string
  error: string
  qrDataUrl: string
  startedAt: number
  updatedAt: number
  targetAgentName: string
}

export type WeixinLoginSession = BindSession<WeixinLoginStatus> & {
  /** What the status is asked with. */
  qrcode: string
  /** What the QR code says. */
  qrcodeUrl: string
  apiBaseUrl: string
  routeTag: string
  pluginRestartNeeded: boolean
  refreshCount: number
  /** Failures in a row that are likely to pass. */
  pollFailureCount: number
  forceRebind: boolean
}

export type FeishuQrBindSession = BindSession<FeishuLoginStatus> & {
  qrContent: string
  deviceCode: string
  /** Seconds. */
  interval: number
  expireIn: number
  domain: string
  domainSwitched: boolean
}

const POSTPONED = '智能体正在工作，等它完成后会自动生效。可以先关闭此窗口。'

/** What a run tells of itself while its bot is taken over. */
export type TakeoverProgress = {
  written(): void
  /** The gateway has work to end first. False when nobody waits for the bot any more. */
  postponed(): boolean
}

/** One record for each agent. Whoever gives a run id touches only that run's record; an empty one stands for any. */
function createBindSessions<Session extends BindSession<string>>(fresh: Session, failureText: string) {
  const sessions = new Map<string, Session>()
  const find = (agentId: string, runId = ''): Session | undefined => {
    const session = sessions.get(agentId.trim())
    return session && (runId === '' || session.runId === runId) ? session : undefined
  }
  const store = (agentId: string, before: Session, fields: Partial<Session>): Session => {
    const session = { ...before, ...fields, agentId: agentId.trim(), updatedAt: machine().now() }
    sessions.set(session.agentId, session)
    return session
  }
  return {
    get: (agentId: string) => find(agentId),
    /** The record of a run that still goes on and owns it. */
    running(agentId: string, runId: string): Session | undefined {
      const session = runId === '' ? undefined : find(agentId, runId)
      return session?.active ? session : undefined
    },
    /** What there is to see of a binding. */
    shown(agentId: string): Session | undefined {
      const session = find(agentId)
      return session?.isLeft && session.status === 'wait' ? undefined : session
    },
    /** Ends a run that waits for a phone. One that has just scanned still gets its bot: the run looks once more. */
    leave(agentId: string): void {
      const session = find(agentId)
      if (session?.status === 'preparing') sessions.delete(session.agentId)
      else if (session?.status === 'wait') store(agentId, session, { isLeft: true } as Partial<Session>)
    },
    /** Takes the agent's record over, whoever had it. */
    begin: (agentId: string, fields: Partial<Session> & { runId: string }): Session | undefined =>
      agentId.trim() === ''
        ? undefined
        : store(agentId, find(agentId) ?? fresh, {
            ...fields,
            active: true,
            error: '',
            hasWritten: false,
            isLeft: false,
          } as Partial<Session>),
    /** Does nothing for a run whose record is gone or another's. */
    update(agentId: string, runId: string, fields: Partial<Session>): Session | undefined {
      const session = find(agentId, runId)
      return session && store(agentId, session, fields)
    },
    /** Whoever has left a code is told nothing of its end. */
    fail(agentId: string, runId: string, message = ''): Session | undefined {
      const session = find(agentId, runId)
      if (session?.isLeft) sessions.delete(session.agentId)
      if (!session || session.isLeft) return undefined
      const text = message.trim() === '' ? failureText : tellInWords(message.trim(), failureText)
      return store(agentId, session, { active: false, status: 'error', error: text, message: text } as Partial<Session>)
    },
    progressOf(agentId: string, runId: string): TakeoverProgress {
      const tell = (fields: object) => this.update(agentId, runId, fields as Partial<Session>) !== undefined
      return {
        written: () => void tell({ hasWritten: true }),
        postponed: () => tell({ status: 'postponed', message: POSTPONED }),
      }
    },
    clear: (agentId: string, runId = ''): boolean =>
      find(agentId, runId) !== undefined && sessions.delete(agentId.trim()),
    isAnyActive: () => [...sessions.values()].some(({ active, status }) => active && status !== 'postponed'),
    forgetAll: () => sessions.clear(),
  }
}

const FRESH = {
  agentId: '',
  runId: '',
  active: false,
  status: '',
  hasWritten: false,
  isLeft: false,
  message: '',
  error: '',
  qrDataUrl: '',
  startedAt: 0,
  updatedAt: 0,
  targetAgentName: '',
} as const

export const weixinLoginSessions = createBindSessions<WeixinLoginSession>(
  {
    ...FRESH,
    qrcode: '',
    qrcodeUrl: '',
    apiBaseUrl: '',
    routeTag: '',
    pluginRestartNeeded: false,
    refreshCount: 0,
    pollFailureCount: 0,
    forceRebind: false,
  },
  '微信绑定失败',
)

export const feishuQrBindSessions = createBindSessions<FeishuQrBindSession>(
  {
    ...FRESH,
    qrContent: '',
    deviceCode: '',
    interval: 0,
    expireIn: 0,
    domain: '',
    domainSwitched: false,
  },
  '飞书扫码绑定失败',
)

/** While somebody binds a bot, a gateway that lives is not restarted for less. */
export const hasActiveMessagingChannelBindingSession = (): boolean =>
  weixinLoginSessions.isAnyActive() || feishuQrBindSessions.isAnyActive()

export function forgetChannelBindingSessions(): void {
  weixinLoginSessions.forgetAll()
  feishuQrBindSessions.forgetAll()
}
