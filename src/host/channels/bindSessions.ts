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
  /** Where a run stood when it failed. One that had not begun to write has changed nothing. */
  failedAt: Status | ''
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
    /** Takes the agent's record over, whoever had it. */
    begin: (agentId: string, fields: Partial<Session> & { runId: string }): Session | undefined =>
      (agentId.trim() === '' ? undefined : store(agentId, find(agentId) ?? fresh, { ...fields, active: true, error: '', failedAt: '' } as Partial<Session>)),
    /** Does nothing for a run whose record is gone or another's. */
    update(agentId: string, runId: string, fields: Partial<Session>): Session | undefined {
      const session = find(agentId, runId)
      return session && store(agentId, session, fields)
    },
    fail(agentId: string, runId: string, message = ''): Session | undefined {
      const session = find(agentId, runId)
      const text = message.trim() === '' ? failureText : tellInWords(message.trim(), failureText)
      return session && store(agentId, session, {
        active: false, status: 'error', failedAt: session.status === 'error' ? session.failedAt : session.status, error: text, message: text,
      } as Partial<Session>)
    },
    clear: (agentId: string, runId = ''): boolean => find(agentId, runId) !== undefined && sessions.delete(agentId.trim()),
    isAnyActive: () => [...sessions.values()].some(({ active }) => active),
    forgetAll: () => sessions.clear(),
  }
}

const FRESH = {
  agentId: '', runId: '', active: false, status: '', failedAt: '', message: '', error: '', qrDataUrl: '', startedAt: 0, updatedAt: 0, targetAgentName: '',
} as const

export const weixinLoginSessions = createBindSessions<WeixinLoginSession>({
  ...FRESH, qrcode: '', qrcodeUrl: '', apiBaseUrl: '', routeTag: '', pluginRestartNeeded: false, refreshCount: 0, pollFailureCount: 0, forceRebind: false,
}, '微信绑定失败')

export const feishuQrBindSessions = createBindSessions<FeishuQrBindSession>({
  ...FRESH, qrContent: '', deviceCode: '', interval: 0, expireIn: 0, domain: '', domainSwitched: false,
}, '飞书扫码绑定失败')

/** While somebody binds a bot, the gateway is not restarted for less. */
export const hasActiveMessagingChannelBindingSession = (): boolean => weixinLoginSessions.isAnyActive() || feishuQrBindSessions.isAnyActive()

export function forgetChannelBindingSessions(): void {
  weixinLoginSessions.forgetAll()
  feishuQrBindSessions.forgetAll()
}
