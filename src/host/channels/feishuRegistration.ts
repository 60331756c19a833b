/*
 * Starting a binding opens a session record for the agent, readies the plugin, fetches a device
 * code and leaves a polling loop running in the background. The loop, the caller and the channel
 * overview meet only in that record. Each write to it carries the run id, and the loop looks the
 * run up again after every wait, so a replaced run stops by itself. A created app goes on to be
 * saved as the agent's binding; other answers become a progress message or a failure.
 */
import { randomUUID } from 'node:crypto'
import type { ChannelBindingStart } from '#bridge/channels.ts'
import { buildQrCodeDataUrl } from '#shared/qrCode.ts'
import { findAgentOrThrow } from '../agents/registry.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { rememberSecret } from '../core/redact.ts'
import { sleep } from '../core/wait.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { feishuQrBindSessions, type FeishuQrBindSession } from './bindSessions.ts'
import { FEISHU_CHANNEL_ID } from './bindings.ts'
import { forgetFailureOnceReady } from './channelBringUp.ts'
import { beginFeishuAppRegistration, pollFeishuAppRegistration, type RegistrationPoll } from './feishuApi.ts'
import { saveFeishuChannelBinding } from './feishuBinding.ts'
import { ensureFeishuPluginReady } from './feishuPlugin.ts'
import { loadChannelOverview } from './overview.ts'

/** Gives an agent a Feishu or Lark bot: shows a QR code, and binds the app that the phone makes. */

const FEISHU_QR_BIND_TIMEOUT_MS = 600_000
/**
 * A lower bound: a service that asks for 2 seconds is still polled every 5.
 */
const SHORTEST_INTERVAL_MS = 5000
const SLOW_DOWN_MS = 5000

const log = (text: string, type?: 'stderr') => logToFile(`[feishu-bind] ${text}`, type)

/** Answers as soon as there is a code to scan. How it goes on, the agent's channel overview tells. */
export async function startFeishuQrBinding(givenAgentId: unknown): Promise<ChannelBindingStart> {
  const { id: agentId, displayName } = await findAgentOrThrow(givenAgentId)
  const targetAgentName = displayName || agentId
  const runId = randomUUID()
  // Shared by both records below, so the run keeps its id and starting domain when the code
  // arrives.
  const fresh = { runId, domain: 'feishu', domainSwitched: false, targetAgentName }
  feishuQrBindSessions.begin(agentId, {
    ...fresh,
    status: 'preparing',
    message: '正在准备飞书扫码创建流程，请稍候。',
    qrContent: '',
    qrDataUrl: '',
    deviceCode: '',
    startedAt: machine().now(),
  })
  log(`qr preparing agent=${agentId}`)
  try {
    // The plugin comes before the device code, whose limited lifetime would otherwise run down
    // during an installation.
    await ensureFeishuPluginReady()
    const registration = await beginFeishuAppRegistration(fresh.domain)
    rememberSecret(registration.deviceCode)
    const qrDataUrl = buildQrCodeDataUrl(registration.qrContent)
    // The plugin may have taken minutes, and its agent may be gone by now.
    await findAgentOrThrow(agentId)
    // Beginning again here would put this run in the place of a newer one, so a run that no longer
    // counts only answers the present overview.
    if (!feishuQrBindSessions.running(agentId, runId))
      return { agentId, targetAgentName, overview: loadChannelOverview(agentId) }
    // startedAt is set anew, so it counts from the code and not from the preparation.
    feishuQrBindSessions.begin(agentId, {
      ...fresh,
      ...registration,
      qrDataUrl,
      status: 'wait',
      message: '请用手机飞书扫码，并在手机端完成机器人创建。',
      startedAt: machine().now(),
    })
    log(`qr start agent=${agentId} expireIn=${registration.expireIn}s interval=${registration.interval}s`)
    // Not awaited, so the caller gets the code at once. Failures of polling and binding therefore
    // have to end in the record.
    void runFeishuQrBindLoop(agentId, runId)
    return { agentId, targetAgentName, overview: loadChannelOverview(agentId) }
  } catch (error) {
    log(`qr prepare failed agent=${agentId} error=${messageOf(error)}`, 'stderr')
    // The failure is recorded for the overview and also thrown to the caller.
    feishuQrBindSessions.fail(agentId, runId, messageOf(error, '飞书二维码生成失败'))
    throw error
  }
}

/** Follows one run until it has bound a bot or failed, or until its record is gone or belongs to a newer run. */
export async function runFeishuQrBindLoop(agentId: string, runId: string): Promise<void> {
  // Checked only between rounds, so the last poll may end after it. With pauses of 5 seconds, 600
  // seconds allow about 120 polls.
  const deadline = machine().steadyNow() + FEISHU_QR_BIND_TIMEOUT_MS
  let intervalMs = SHORTEST_INTERVAL_MS
  while (machine().steadyNow() < deadline) {
    // Read anew in each round, because the previous one may have changed the domain.
    const session = feishuQrBindSessions.running(agentId, runId)
    if (!session) return
    // Never shrinks: after one slow-down, 5000 has become 10000 and an interval of 8 seconds no
    // longer matters.
    intervalMs = Math.max(intervalMs, session.interval * 1000)
    try {
      const poll = await pollFeishuAppRegistration(session)
      // The run may have been replaced, or its dialog closed, while the request was under way.
      const current = feishuQrBindSessions.running(agentId, runId)
      if (!current) return
      // The await matters: without it, a rejected binding would bypass the catch below and never
      // reach the record.
      if (poll.state === 'created') return await bindCreatedApp(current, poll)
      // A closed dialog gets one last answer. An app already created is still bound above, and a
      // move to Lark earns another poll, as only that domain can tell the outcome. Anything else
      // ends the run without a trace.
      if (current.isLeft && poll.state !== 'is-lark') {
        feishuQrBindSessions.clear(agentId, runId)
        return
      }
      if (!showProgress(current, poll)) return
      // Added before the pause, so it already lengthens the one that follows.
      if (poll.state === 'slow-down') intervalMs += SLOW_DOWN_MS
    } catch (error) {
      feishuQrBindSessions.fail(agentId, runId, `飞书扫码状态同步失败：${messageOf(error)}`)
      return
    }
    await sleep(intervalMs)
  }
  feishuQrBindSessions.fail(agentId, runId, '飞书扫码绑定超时，请重新生成二维码后再试。')
}

/** Answers whether the run goes on. */
function showProgress(
  { agentId, runId }: FeishuQrBindSession,
  poll: Exclude<RegistrationPoll, { state: 'created' }>,
): boolean {
  // An undefined result from the update makes this false, which ends the loop.
  const show = (message: string, fields: Partial<FeishuQrBindSession> = {}) =>
    feishuQrBindSessions.update(agentId, runId, { status: 'wait', message, ...fields }) !== undefined
  const fail = (text: string) => {
    feishuQrBindSessions.fail(agentId, runId, text)
    return false
  }
  switch (poll.state) {
    case 'is-lark':
      // The next round reads the domain from the record and polls there with the same device code.
      return show('已识别为 Lark 租户，正在切换授权域名继续等待确认。', { domain: 'lark', domainSwitched: true })
    case 'slow-down':
      return show('飞书要求降低轮询频率，客户端会继续等待手机端完成创建。')
    case 'offline':
      // Not a failure: the loop keeps asking, limited only by its deadline.
      return show('暂时连接不上飞书服务，客户端会继续等待手机端完成创建。')
    case 'pending':
      return show('请在手机飞书里完成机器人创建和授权，客户端会自动完成绑定。')
    case 'denied':
      return fail('手机端已取消飞书机器人创建授权。')
    case 'expired':
      return fail('飞书二维码已过期，请重新生成后再扫码。')
    case 'failed':
      return fail(poll.message)
  }
}

async function bindCreatedApp(
  { agentId, runId, domain }: FeishuQrBindSession,
  { appId, appSecret, openId }: Extract<RegistrationPoll, { state: 'created' }>,
): Promise<void> {
  if (appId === '' || appSecret === '') {
    feishuQrBindSessions.fail(agentId, runId, '飞书创建成功，但没有返回完整应用凭证。')
    return
  }
  rememberSecret(appSecret)
  // Clearing isLeft brings a run whose dialog was closed back into view, since its bot is now
  // being set up.
  feishuQrBindSessions.update(agentId, runId, {
    status: 'finalizing',
    isLeft: false,
    message: '飞书机器人已创建，正在应用通道配置并接管该入口。',
  })
  // With an openId, only that person may write at once. Without one nobody is known yet, so the
  // list stays empty and people have to pair.
  const { accountId, warning } = await saveFeishuChannelBinding(
    {
      agentId,
      appId,
      appSecret,
      domain,
      groupPolicy: 'open',
      ...(openId === '' ? { dmPolicy: 'pairing', allowFrom: [] } : { dmPolicy: 'allowlist', allowFrom: [openId] }),
    },
    feishuQrBindSessions.progressOf(agentId, runId),
  )
  if (warning === '') {
    feishuQrBindSessions.clear(agentId, runId)
    return
  }
  // The warning stays in the record as a failure. The call after it comes second, since it deals
  // with this recorded failure, and is not awaited, so the loop can end.
  feishuQrBindSessions.fail(agentId, runId, `飞书扫码状态同步失败：${warning}`)
  void forgetFailureOnceReady(FEISHU_CHANNEL_ID, accountId, { agentId, runId })
}
