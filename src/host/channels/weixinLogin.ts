/*
 * Starting a binding puts a record into weixinLoginSessions, readies the plugin, fetches a code
 * and returns while a loop goes on in the background. The loop polls the service and passes each
 * answer to followPhone, which updates the record, renews the code or completes the binding;
 * errors go to outlastFailure. That record, one for each agent, is the state they all share. It
 * can vanish or pass to a newer run during any await, so it is looked up again by run id
 * afterwards.
 */
import { randomUUID } from 'node:crypto'
import type { ChannelBindingStart } from '#bridge/channels.ts'
import { findAgentOrThrow } from '../agents/registry.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { sleep } from '../core/wait.ts'
import { logToFile, yesNo } from '../gateway/fileLog.ts'
import { weixinLoginSessions, type WeixinLoginSession } from './bindSessions.ts'
import { loadChannelOverview } from './overview.ts'
import {
  listIndexedWeixinAccountIds,
  loadWeixinAccountData,
  loadWeixinRouteTag,
  resolveBoundWeixinAccountId,
} from './weixinAccounts.ts'
import {
  buildQrDisplayDataUrl,
  fetchWeixinQrCode,
  isRecoverableWeixinQrPollError,
  pollWeixinQrStatus,
  weixinDefaultBaseUrl,
  type WeixinQrStatus,
} from './weixinApi.ts'
import { accountIdOf, completeWeixinLoginBinding, findOnlyWeixinAccount } from './weixinBinding.ts'
import { ensureWeixinPluginReady } from './weixinPlugin.ts'

/** Binds a Weixin bot to an agent: shows a QR code and follows what the phone does with it. */

const WEIXIN_LOGIN_TIMEOUT_MS = 480_000
const WEIXIN_QR_STATUS_POLL_INTERVAL_MS = 1500
/**
 * Renewals, not codes: the first code and three more are shown, and the fourth expiry ends the
 * run.
 */
const WEIXIN_MAX_QR_REFRESH_COUNT = 3
/**
 * Counts failures in a row: three are ridden out and the fourth ends the run.
 */
const WEIXIN_QR_STATUS_TRANSIENT_ERROR_LIMIT = 4

/**
 * Statuses that show a phone has scanned the code. Once the dialog is closed only these keep a run
 * alive; with another status, even a request for a verification code, it goes without an error.
 */
const PHONE_AT_WORK = ['scaned', 'scaned_but_redirect', 'binded_redirect', 'confirmed']

const log = (text: string, type?: 'stderr') => logToFile(`[weixin-bind] ${text}`, type)

const waitingMessage = (forceRebind: boolean) =>
  forceRebind
    ? '请使用要关联到当前智能体的微信号扫描二维码。'
    : '请使用手机微信扫描二维码，完成授权后会自动绑定当前智能体。'

/** A bot of this client must not answer in place of the one that the user wants, so a forced binding names none of them. */
const fetchCodeFor = ({
  apiBaseUrl,
  routeTag,
  forceRebind,
}: Pick<WeixinLoginSession, 'apiBaseUrl' | 'routeTag' | 'forceRebind'>) =>
  fetchWeixinQrCode({ baseUrl: apiBaseUrl, routeTag, ...(forceRebind ? { localTokenList: [] } : {}) })

/**
 * A forced binding starts afresh at the default service. Otherwise the run goes to the service of
 * the bot that the agent already has, when its address is stored.
 */
function chooseService(agentId: string, forceRebind: boolean) {
  if (forceRebind) return { apiBaseUrl: weixinDefaultBaseUrl(), routeTag: '' }
  const accountId = resolveBoundWeixinAccountId(loadDiriDuzuRuntimeConfig(), agentId)
  const known = accountId === '' ? undefined : loadWeixinAccountData(accountId)
  return { apiBaseUrl: known?.baseUrl || weixinDefaultBaseUrl(), routeTag: loadWeixinRouteTag(accountId) }
}

/** Answers as soon as there is a code to scan. How it goes on, the agent's channel overview tells. */
export async function startWeixinQrBinding(
  givenAgentId: unknown,
  { forceRebind = false } = {},
): Promise<ChannelBindingStart> {
  // Looked up before a record is made, so an unknown agent leaves none.
  const { id: agentId, displayName } = await findAgentOrThrow(givenAgentId)
  const targetAgentName = displayName || agentId
  const runId = randomUUID()
  // Shared by both records below: the second continues the same run, because it has the same id.
  const fresh = { runId, refreshCount: 0, pollFailureCount: 0, forceRebind, targetAgentName }
  // Stands before the slow steps, so that the overview can show the preparation and a later start
  // can take over.
  weixinLoginSessions.begin(agentId, {
    ...fresh,
    status: 'preparing',
    message: '正在准备微信通道并生成二维码，请稍候。',
    qrcode: '',
    qrcodeUrl: '',
    qrDataUrl: '',
    apiBaseUrl: '',
    routeTag: '',
    pluginRestartNeeded: false,
    startedAt: machine().now(),
  })
  log(`qr preparing agent=${agentId} deferRestart=yes forceRebind=${yesNo(forceRebind)}`)
  try {
    // A restart that the plugin needs is only noted here. It travels in the record and is dealt
    // with once a phone has confirmed.
    const { pendingRestart: pluginRestartNeeded } = await ensureWeixinPluginReady()
    const service = chooseService(agentId, forceRebind)
    const code = await fetchCodeFor({ ...service, forceRebind })
    if (!code) throw new Error('未能获取到微信二维码，请稍后重试')
    // The plugin may have taken minutes, and its agent may be gone by now.
    await findAgentOrThrow(agentId)
    // Cleared or overtaken in the meantime. Going on would replace the newer run's record, so the
    // answer is the overview as it stands.
    if (!weixinLoginSessions.running(agentId, runId))
      return { agentId, targetAgentName, overview: loadChannelOverview(agentId) }
    log(
      `qr start agent=${agentId} apiBaseUrl=${service.apiBaseUrl} deferRestart=yes pendingRestart=${yesNo(pluginRestartNeeded)} forceRebind=${yesNo(forceRebind)}`,
    )
    weixinLoginSessions.begin(agentId, {
      ...fresh,
      ...service,
      ...code,
      qrDataUrl: buildQrDisplayDataUrl(code.qrcodeUrl),
      status: 'wait',
      message: waitingMessage(forceRebind),
      pluginRestartNeeded,
      startedAt: machine().now(),
    })
    // Not awaited, since the caller needs the code now and the loop may run for minutes.
    void runWeixinLoginLoop(agentId, runId)
    return { agentId, targetAgentName, overview: loadChannelOverview(agentId) }
  } catch (error) {
    log(`qr prepare failed agent=${agentId} error=${messageOf(error)}`, 'stderr')
    // Told twice: the record shows the failure in the overview, and the throw below reaches the
    // caller.
    weixinLoginSessions.fail(agentId, runId, messageOf(error, '微信二维码生成失败'))
    throw error
  }
}

/** Follows one run until it has bound a bot or failed, or until its record is gone or belongs to a newer run. */
export async function runWeixinLoginLoop(agentId: string, runId: string): Promise<void> {
  // One limit of 480 seconds for the whole run, renewed codes included. It is checked between
  // rounds, so a binding under way is not cut off.
  const deadline = machine().steadyNow() + WEIXIN_LOGIN_TIMEOUT_MS
  while (machine().steadyNow() < deadline) {
    // Read anew each round, because a redirect changes the address and a renewal changes the code.
    const session = weixinLoginSessions.running(agentId, runId)
    if (!session) return
    try {
      const answer = await pollWeixinQrStatus(session.apiBaseUrl, session.qrcode, session.routeTag)
      // The service may have held the poll for many seconds, so the earlier record can be out of
      // date, also about whether the dialog was closed.
      const current = weixinLoginSessions.running(agentId, runId)
      // After a clear there is no return here: the next round finds no record and ends the loop.
      if (current?.isLeft && !PHONE_AT_WORK.includes(answer.status)) weixinLoginSessions.clear(agentId, runId)
      else if (current && (await followPhone(current, answer)) === 'over') return
    } catch (error) {
      // Also catches what followPhone throws. When fetching a new code fails on the line, its
      // refresh count is not stored, so the next expired answer tries the same renewal again.
      if (!outlastFailure(agentId, runId, error)) return
    }
    await sleep(WEIXIN_QR_STATUS_POLL_INTERVAL_MS)
  }
  weixinLoginSessions.fail(agentId, runId, '微信登录超时，请重新生成二维码后再试。')
}

/** Answers whether the run goes on. */
function outlastFailure(agentId: string, runId: string, error: unknown): boolean {
  const session = weixinLoginSessions.running(agentId, runId)
  // With two failures stored this is the third and the run goes on; with three stored it is the
  // fourth and the last.
  const failures = (session?.pollFailureCount ?? 0) + 1
  if (session && isRecoverableWeixinQrPollError(error)) {
    const isLast = failures >= WEIXIN_QR_STATUS_TRANSIENT_ERROR_LIMIT
    log(
      `transient poll error agent=${agentId} attempt=${failures}/${WEIXIN_QR_STATUS_TRANSIENT_ERROR_LIMIT} error=${messageOf(error)}`,
      isLast ? 'stderr' : undefined,
    )
    if (!isLast) {
      weixinLoginSessions.update(agentId, runId, {
        pollFailureCount: failures,
        message: '微信状态同步暂时波动，正在自动重试，请保持二维码页面开启。',
      })
      return true
    }
  }
  // Reached by the last failure, by one that will not pass and by a run whose record is gone. In
  // that last case the run id no longer fits and nothing is written.
  weixinLoginSessions.fail(agentId, runId, `微信绑定失败：${messageOf(error)}`)
  return false
}

/** A bare host name, with a port or without: an answer must not lead the requests, and the tokens in them, anywhere else. */
const isHostName = (host: string) =>
  /^(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)*[a-z0-9](?:[a-z0-9-]*[a-z0-9])?(?::\d{1,5})?$/i.test(host)

/**
 * Tells the loop whether to poll again. A binding that failed is over as well, as it has already
 * put its error into the record.
 */
async function followPhone(session: WeixinLoginSession, answer: WeixinQrStatus): Promise<'over' | 'waiting'> {
  const { agentId, runId, forceRebind } = session
  const show = (fields: Partial<WeixinLoginSession>) => {
    // Any answer shown this way ends a row of failures, so only unbroken ones add up to the limit.
    weixinLoginSessions.update(agentId, runId, { pollFailureCount: 0, ...fields })
    return 'waiting' as const
  }
  const fail = (text: string) => {
    weixinLoginSessions.fail(agentId, runId, text)
    return 'over' as const
  }
  switch (answer.status) {
    case 'scaned':
      return show({ status: 'scaned', message: '已扫码，请在手机微信里继续确认授权。' })
    case 'scaned_but_redirect':
      // Leaves the record untouched, so polling goes on at the present address.
      if (!isHostName(answer.redirectHost)) return 'waiting'
      return show({
        status: 'scaned',
        apiBaseUrl: `https://${answer.redirectHost}`,
        message: '已扫码，正在切换微信授权节点继续确认。',
      })
    case 'binded_redirect':
      if (forceRebind)
        return fail(
          '当前扫码微信已经绑定过这个客户端。请使用新的微信账号扫码；如果要换回同一个微信号，请先在微信侧解除旧绑定后再重新扫码。',
        )
      // When the answer names no bot, the only signed-in one is taken. With none or several the id
      // stays empty, and no stored token can be found for it.
      await completeWeixinLoginBinding(
        session,
        answer,
        'binded_redirect',
        accountIdOf(answer) || findOnlyWeixinAccount(listIndexedWeixinAccountIds()),
      )
      return 'over'
    case 'need_verifycode':
    case 'verify_code_blocked':
      return fail('当前微信授权需要输入手机端验证码，请重新生成二维码后再试。')
    case 'expired':
      return renewCode(session)
    case 'confirmed':
      // Stricter than the case above: a fresh confirmation must bring both id and token, and
      // stored data does not stand in.
      if (answer.accountId === '' || answer.botToken === '') return fail('微信授权成功，但平台没有返回完整账号信息。')
      await completeWeixinLoginBinding(session, answer, 'confirmed', accountIdOf(answer))
      return 'over'
    // Takes in wait, which also stands for a poll that timed out, and any status not known here.
    // Showing the message again replaces a notice about retries.
    default:
      return show({ status: 'wait', message: waitingMessage(forceRebind) })
  }
}

async function renewCode(session: WeixinLoginSession): Promise<'over' | 'waiting'> {
  const { agentId, runId } = session
  const refreshCount = session.refreshCount + 1
  // On the fourth expiry nothing is fetched. Undefined therefore means either too many renewals or
  // no usable code, and the count tells below which message fits.
  const code = refreshCount <= WEIXIN_MAX_QR_REFRESH_COUNT ? await fetchCodeFor(session) : undefined
  if (!code) {
    weixinLoginSessions.fail(
      agentId,
      runId,
      refreshCount > WEIXIN_MAX_QR_REFRESH_COUNT
        ? '微信二维码已多次过期，请重新生成后再试。'
        : '微信二维码刷新失败，请稍后重试。',
    )
    return 'over'
  }
  // The address stays as it is, so a run that was redirected goes on at the new host. The count is
  // stored only here, once a code has really arrived.
  weixinLoginSessions.update(agentId, runId, {
    ...code,
    qrDataUrl: buildQrDisplayDataUrl(code.qrcodeUrl),
    refreshCount,
    pollFailureCount: 0,
    startedAt: machine().now(),
    status: 'wait',
    message: `二维码已自动刷新（${refreshCount}/${WEIXIN_MAX_QR_REFRESH_COUNT}），请重新扫码。`,
  })
  log(`qr refreshed agent=${agentId} refreshCount=${refreshCount}/${WEIXIN_MAX_QR_REFRESH_COUNT}`)
  return 'waiting'
}
