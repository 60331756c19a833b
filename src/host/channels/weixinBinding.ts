/*
 * Turns a phone's confirmation into a bot that answers for one agent. The service's answer is
 * completed from what is stored of the account, saved, and then written into the gateway's
 * configuration, after which the channel is brought up and accounts that this one replaces are
 * removed. Order matters throughout: what is known of older accounts is read before the step that
 * deletes or overwrites it. Progress and failure go to the agent's record in weixinLoginSessions
 * under the run's id, not to the caller. Removing a deleted agent's bots uses the same cleanup.
 */
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { logToFile, yesNo } from '../gateway/fileLog.ts'
import { weixinLoginSessions, type WeixinLoginSession } from './bindSessions.ts'
import { WEIXIN_CHANNEL_ID } from './bindings.ts'
import { bringUpChannel, forgetFailureOnceReady, needsFullRestart, type BringUp } from './channelBringUp.ts'
import { writeChannelConfig } from './channelConfigWrite.ts'
import { clearChannelAllowFrom, removeChannelPairingRequests, updateChannelAllowFrom } from './credentials.ts'
import {
  collectWeixinAllowFromAccountIds,
  findWeixinDuplicateAccountIds,
  loadWeixinAccountData,
  normalizeWeixinAccountId,
  noteFormerAgent,
  registerWeixinAccountId,
  removeWeixinAccountArtifacts,
  removeWeixinAccountIdsFromIndex,
  saveWeixinAccountData,
} from './weixinAccounts.ts'
import type { WeixinQrStatus } from './weixinApi.ts'
import { bindWeixinAccount, listWeixinAccountIdsOf, unbindWeixinAgent } from './weixinConfig.ts'

/** What happens when a phone has confirmed: the bot becomes the agent's, and answers. */

const WORDING = {
  confirmed: {
    label: '微信授权成功',
    finalizing: '已确认授权，正在写入微信通道配置，请稍候。',
    restarting: '微信授权完成，正在刷新通道并接管该入口。',
  },
  binded_redirect: {
    label: '已识别已登录微信',
    finalizing: '已识别已登录微信，正在切换到当前智能体。',
    restarting: '已识别已登录微信，正在刷新通道并接管该入口。',
  },
}
type WeixinLoginSource = keyof typeof WORDING

/**
 * An empty `failed` means success, so it has no text here. The Record type makes a new kind of
 * failure a type error until it gets one.
 */
const FAILED_STEPS: Record<Exclude<BringUp['failed'], ''>, string> = {
  reload: '网关重启后未就绪',
  plugin: '微信插件重载后未就绪',
  account: '微信通道未就绪',
}

/** Accounts that another one has taken the place of leave nothing behind. */
function forgetWeixinAccounts(accountIds: readonly string[]): boolean {
  // Each removal is a step of its own, and an array runs them all. Joined with ||, the first one
  // that removed something would skip the rest.
  const cleared = accountIds.map((accountId) => clearChannelAllowFrom(WEIXIN_CHANNEL_ID, accountId))
  return [
    ...cleared,
    removeChannelPairingRequests(WEIXIN_CHANNEL_ID, accountIds),
    removeWeixinAccountIdsFromIndex(accountIds),
    removeWeixinAccountArtifacts(accountIds),
  ].includes(true)
}

/** `accountId` is normalized, or empty when nothing tells which bot it is. */
export async function completeWeixinLoginBinding(
  session: WeixinLoginSession,
  answer: WeixinQrStatus,
  source: WeixinLoginSource,
  accountId: string,
): Promise<void> {
  const { agentId, runId } = session
  const { label, finalizing, restarting } = WORDING[source]
  const fail = (text: string) => weixinLoginSessions.fail(agentId, runId, `${label}，但${text}`)
  // Read before the save below, which writes to the same account.
  const stored = accountId === '' ? undefined : loadWeixinAccountData(accountId)
  // What the service says now wins over what is stored. A bot that was already signed in may come
  // back without a token, and then the stored one serves.
  const token = answer.botToken || (stored?.token ?? '')
  // Nothing has been written up to here, so a binding without a token leaves accounts and
  // configuration as they were.
  if (token === '') {
    fail('本地没有找到该微信机器人的授权信息，请重新生成二维码绑定。')
    return
  }
  const userId = answer.userId || (stored?.userId ?? '')
  const progress = weixinLoginSessions.progressOf(agentId, runId)
  // The phone has confirmed, so a dialog closed earlier no longer counts against the run.
  weixinLoginSessions.update(agentId, runId, {
    status: 'finalizing',
    isLeft: false,
    pollFailureCount: 0,
    message: finalizing,
  })

  const accountChanged = saveWeixinAccountData(accountId, {
    token,
    userId,
    baseUrl: answer.baseUrl || stored?.baseUrl || session.apiBaseUrl,
  })
  const indexChanged = registerWeixinAccountId(accountId)
  // Other accounts with the same user or token are the same bot under an older id. They are looked
  // up once, and the same list serves the allow list, the configuration and the cleanup.
  const replaced = findWeixinDuplicateAccountIds(accountId, { userId, token })
  // Read before the accounts go: whom they let in, this one lets in too.
  const allowed = collectWeixinAllowFromAccountIds(replaced)
  // Before the bot is bound: a client that ends in between must not leave one that answers nobody.
  const allowFromChanged =
    (userId !== '' || replaced.length > 0) &&
    updateChannelAllowFrom(WEIXIN_CHANNEL_ID, accountId, (known) => [...known, ...allowed, userId])
  // Must be read before the write, which drops the agent's other bindings. With a and b bound, and
  // c replacing b, this gives a: it is only unbound and switched off, while b is deleted.
  const former = listWeixinAccountIdsOf(loadDiriDuzuRuntimeConfig(), agentId).filter(
    (id) => id !== accountId && !replaced.includes(id),
  )
  const write = await writeChannelConfig(
    { channelId: WEIXIN_CHANNEL_ID, agentId, accountId, onWritten: progress.written },
    (config) => bindWeixinAccount(config, agentId, accountId, replaced),
  )
  for (const id of former) noteFormerAgent(id, agentId)
  // The cleanup stands first because || would skip it whenever the configuration had changed. It
  // follows the write, so that no binding names an account whose data is gone.
  const bindingChanged = forgetWeixinAccounts(replaced) || write.changed

  const shouldRestart = needsFullRestart(write, session.pluginRestartNeeded)
  logToFile(
    [
      `[weixin-bind] ${source} agent=${agentId} account=${accountId} replacedAccounts=${replaced.join(',') || '<none>'}`,
      `pendingRestart=${yesNo(session.pluginRestartNeeded)} configRestartScheduled=${yesNo(write.applied?.gatewayRestartScheduled)}`,
      `configRestartObserved=${yesNo(write.applied?.gatewayRestartObserved)} accountChanged=${yesNo(accountChanged)} indexChanged=${yesNo(indexChanged)}`,
      `bindingChanged=${yesNo(bindingChanged)} configVia=${write.applied ? 'gateway-rpc' : 'file'} allowFromChanged=${yesNo(allowFromChanged)}`,
      `shouldRestart=${yesNo(shouldRestart)}`,
    ].join(' '),
  )
  // Governs only what the user reads. The channel is brought up below in either case.
  if (accountChanged || indexChanged || bindingChanged || allowFromChanged || shouldRestart) {
    weixinLoginSessions.update(agentId, runId, { status: 'restarting', pollFailureCount: 0, message: restarting })
  }
  const { failed, error } = await bringUpChannel(
    WEIXIN_CHANNEL_ID,
    accountId,
    write,
    session.pluginRestartNeeded,
    progress,
  )
  if (failed === '') {
    weixinLoginSessions.clear(agentId, runId)
    return
  }
  fail(`${FAILED_STEPS[failed]}：${error}`)
  // Not awaited: the login loop that called this ends now, with the failure on display.
  void forgetFailureOnceReady(WEIXIN_CHANNEL_ID, accountId, session)
}

/** The only signed-in bot of this client, when there is exactly one. */
export function findOnlyWeixinAccount(accountIds: readonly string[]): string {
  // An account without stored data or with an empty token does not count. Of a and b with a token
  // for b alone, the answer is b; with tokens for both it is empty, as either could be meant.
  const signedIn = accountIds.filter((accountId) => loadWeixinAccountData(accountId)?.token)
  return signedIn.length === 1 ? signedIn[0]! : ''
}

/**
 * Empty stays empty, so that a caller can fall back with ||.
 */
export const accountIdOf = (answer: WeixinQrStatus): string =>
  answer.accountId === '' ? '' : normalizeWeixinAccountId(answer.accountId)

/** A deleted agent's bot must not answer in another agent's name. */
export function removeWeixinChannelStateForAgent(agentId: string, accountIds: readonly string[]): void {
  // Without a run id the record goes whichever run it belongs to, and a loop still polling stops
  // when it finds none.
  weixinLoginSessions.clear(agentId)
  // Only accounts that no remaining binding names come back, so a bot that another agent has taken
  // over keeps its data.
  const { result: unboundIds } = updateRuntimeConfig((config) => unbindWeixinAgent(config, agentId, accountIds))
  forgetWeixinAccounts(unboundIds)
}
