/*
 * Brings the gateway up on request and answers with the address of its console or the reason for
 * the failure. Requests without a port share a start that is under way. A start first looks for a
 * gateway that can go on running, then prepares configuration, plugins and environment, settles
 * who holds the port, and launches in the platform's way. If it fails and the runtime's copy has
 * to be replaced, it is tried once more. The last success, the running start and the timer for a
 * replaced gateway live in this module; the console address is shared with others.
 */
import type { GatewayStartAnswer, GatewayStartRequest } from '#bridge/gateway.ts'
import { readRecord, readText } from '#shared/values.ts'
import fs from 'node:fs'
import { ensureGatewayLocalModeConfig } from '../config/bootstrap.ts'
import { ensureGatewayDeviceIdentity } from '../config/deviceIdentity.ts'
import { readEnvKeyMap } from '../config/envFile.ts'
import { ensureGatewayAuthTokenConfig } from '../config/gatewayToken.ts'
import { repairDiriDuzuRuntimeConfigVersionMeta } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { resolveRuntimeApiKey } from '../core/homeAuth.ts'
import { logLine, type LogStream } from '../core/launcherLog.ts'
import { isMac, isWindows, machine, pathRulesOf } from '../core/machine.ts'
import { ignoreFailure, messageOf } from '../core/failures.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { buildEnv, findNpmGlobalBinPathAside, type Variables } from '../runtime/environment.ts'
import { cleanupDiriDuzuChannelStateForUpgradeOnce } from '../runtime/oneTimeCleanups.ts'
import { resolveEffectiveDiriDuzuRuntimeInfoSync } from '../runtime/packagedRuntime.ts'
import { noteRuntimeFiles } from '../runtime/runtimeFiles.ts'
import { hasNewCopyLostFiles, replaceDamagedRuntime } from '../runtime/runtimeInstall.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { stopGateway, whenGatewayStopped } from './commandRequests.ts'
import { settleCopiedHome } from './copiedHome.ts'
import { setDamagedFilesAside } from './damagedFiles.ts'
import { resolveGatewayConnectionInfo, type GatewayConnectionInfo } from './connectionInfo.ts'
import {
  buildDashboardUrlWithToken,
  clearCurrentDashboardUrl,
  currentDashboardUrl,
  deriveDefaultDashboardUrl,
  findAnsweringConsole,
  toLoggedAddress,
  updateCurrentDashboardUrl,
} from './consoleAddress.ts'
import {
  isGatewayControlRpcConnected,
  isGatewayRpcOutcomeUnknownError,
  requestGatewayControlRpc,
} from './controlConnection.ts'
import { logToFile, yesNo } from './fileLog.ts'
import { noteServedAccount, runsReplacedRuntime, servesAnotherAccount } from './servedAccount.ts'
import { answerPortConflict, findForeignPortHolder, moveGateway } from './portConflict.ts'
import { announceConsoleAddress, startPosixManagedGatewayRun } from './posixRun.ts'
import {
  checkHttpServiceAccessible,
  isOwnGatewaysAnswer,
  isPortReserved,
  probeGatewayControlRpcReady,
  probeGatewayHandshake,
} from './probes.ts'
import {
  requestGatewayRestart,
  restartGatewaySafelyViaRpc,
  WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS,
} from './reload.ts'
import { createStartSteps, type ConfiguredProbe, type StartSteps } from './startSteps.ts'
import { gatewayQuitSteps } from './stop.ts'
import { GATEWAY_RUN_ARGS, isGatewayPortTaken, isGatewayProcessAlive, type ManagedRunStart } from './trackedProcess.ts'
import { cleanupWindowsGatewayPartialUninstall, ensureWindowsGatewayForegroundMigrationOnce } from './windowsLegacy.ts'
import { startWindowsManagedGatewayRun } from './windowsRun.ts'

/**
 * Counted from the last remembered success and compared with >=, so a start 44,999 ms old is still
 * trusted and one of 45,000 ms is not.
 */
export const LAUNCHER_START_RECENT_SUCCESS_WINDOW_MS = 45_000

/** How long a gateway that has just been started may take; Windows has a budget of its own. */
export const gatewayWarmupConfig = {
  darwin: { handshakeTimeoutMs: 22_000 },
  other: { handshakeTimeoutMs: 12_000, dashboardTimeoutMs: 12_000, dashboardIntervalMs: 500 },
}
const PROBE_HOST = '127.0.0.1'
/**
 * Shown when the gateway's own words are missing or hold no Chinese text; `failed` makes that
 * choice.
 */
const NOT_STARTED = '后台服务未能启动，请重新启动后再试'

/** Lives as long as the host. A time of 0 means that no start has succeeded yet. */
const lastSuccess = { at: 0, url: '' }
/**
 * Set from the beginning of a start until it has settled. This is what keeps two requests from
 * launching two gateways.
 */
let currentStart: Promise<GatewayStartAnswer> | undefined

const rememberSuccess = (url: string) => {
  // Ages are measured on the steady clock, so both the writing and the reading of `at` have to use
  // it.
  Object.assign(lastSuccess, { at: machine().steadyNow(), url })
}
const logFile = (text: string, type?: LogStream) => logToFile(`[launcher:start] ${text}`, type)

// ── The request ────────────────────────────────────────────────────────────

export const isDashboardSelfHealStartReason = (reason: string): boolean =>
  reason.trim().startsWith('dashboard-self-heal:')
/**
 * Looks the function up at each call, so a replacement put on laterSteps later takes effect here
 * as well.
 */
export const hasActiveMessagingChannelBindingSession = (): boolean =>
  laterSteps.hasActiveMessagingChannelBindingSession()

/** Makes sure that the gateway runs and tells where its console is. Never rejects. */
export async function startGateway(request?: GatewayStartRequest): Promise<GatewayStartAnswer> {
  // A call without a request is allowed: it leaves the reason empty, which the log shows as
  // "unspecified", and the port undefined.
  const reason = readText(readRecord(request).reason)
  if (isDashboardSelfHealStartReason(reason) && hasActiveMessagingChannelBindingSession() && isGatewayProcessAlive()) {
    // It may just be restarting for the new bot. A dead one comes back for nobody.
    logFile(`deferred reason=${reason} activeChannelBinding=yes`)
    return { success: false, deferred: true, reason: 'active-channel-binding' }
  }
  const { port } = readRecord(request)
  // The start that is under way would only fail at the old port.
  if (port !== undefined) await currentStart
  if (currentStart) {
    logLine('启动流程进行中，复用当前启动任务...')
    return currentStart
  }
  // The stored promise is the one behind `finally`. Whoever awaits it therefore finds currentStart
  // cleared already, and a request with a new port can begin its own start right after the old
  // one.
  currentStart = runStart(reason, port).finally(() => {
    currentStart = undefined
  })
  return currentStart
}

async function runStart(reason: string, port: unknown): Promise<GatewayStartAnswer> {
  const shownReason = reason || 'unspecified'
  try {
    // A stop may still be ending the gateway. Without this wait the checks below could find it
    // answering and hand out a gateway that is gone a moment later.
    await whenGatewayStopped()
    // The move comes before anything reads the connection settings, so the checks and the launch
    // see the new port. It stands inside the try, so an error from it becomes an answer, too.
    if (port !== undefined) moveGateway(port)
    logFile(`requested reason=${shownReason} currentDashboardUrl=${toLoggedAddress(currentDashboardUrl()) || '<none>'}`)
    const reused = servesAnotherAccount()
      ? undefined
      : ((await reuseHealthyGatewayForLauncherStart()) ?? (await reuseRecentStart(shownReason)))
    // A function and not a value, because asking may already restart the gateway: it must happen
    // only when something was reused and its runtime has been replaced.
    const mayEnd = async () => mayEndReplacedGateway(restartGatewaySafelyViaRpc({ phase: UPDATED_RUNTIME }))
    // An example: a healthy gateway from an old copy is found while an agent works. mayEnd gives
    // false, the old gateway is returned as reused, and a later look is planned. Were it idle, the
    // start would go on and replace it.
    if (reused && !(runsReplacedRuntime() && (await mayEnd()))) return reused
    const answer = await startWithWholeRuntime(reason)
    if (answer.success) {
      // An answer with alreadyRunning speaks of a process from an earlier start. Noting the
      // present account and files for it would hide that it still runs with other ones.
      if (!answer.alreadyRunning) {
        ignoreFailure(noteServedAccount)
        void noteRuntimeFiles().catch((error: unknown) =>
          logFile(`runtime files not noted: ${messageOf(error)}`, 'stderr'),
        )
      }
      logSuccess(shownReason, answer)
      void laterSteps.reportMissingMessagingChannels(answer.alreadyRunning ? 45_000 : 90_000)
    } else {
      logLine(`启动失败：${answer.error}`, 'stderr')
      logFile(`failed reason=${shownReason} error=${answer.detail ?? answer.error}`, 'stderr')
    }
    return answer
  } catch (error) {
    // An error without a message, or a thrown value that is no Error, still has to leave some
    // text, since the caller gets nothing else to show.
    const message = messageOf(error) || String(error ?? '').trim() || 'Launcher start crashed'
    const detail = (error instanceof Error ? error.stack : undefined) || message
    logLine(`Launcher start crashed: ${detail.trim()}`, 'stderr')
    logFile(`crashed reason=${shownReason} error=${message}`, 'stderr')
    return { success: false, url: '', error: message }
  }
}

const UPDATED_RUNTIME = 'updated runtime'
const NEXT_LOOK_AT_BUSY_GATEWAY_MS = 60_000
/** One for all who ask for a start meanwhile. */
let nextLook: NodeJS.Timeout | undefined

/** After an update the old gateway goes on until no agent works any more; then it makes room for the new one. */
async function mayEndReplacedGateway(asked: Promise<{ deferred?: boolean }>): Promise<boolean> {
  // A request whose outcome is unknown counts as deferred, because the gateway may be alive and
  // busy. Any other failure means that it cannot be asked, and then it may be ended.
  const { deferred } = await asked.catch((error: unknown) => ({ deferred: isGatewayRpcOutcomeUnknownError(error) }))
  if (!deferred) return true
  logLine('后台服务已更新，当前有任务运行，将在任务结束后切换到新版本')
  // Starts that find the gateway busy in the meantime push the next look back, so no second timer
  // runs beside the first.
  clearTimeout(nextLook)
  // The look is an ordinary start, so a gateway that is still busy leads back here and to another
  // timer a minute later. `unref` keeps this timer from holding the process open.
  nextLook = setTimeout(() => {
    // Whoever has signed out or stopped it meanwhile wants no other one.
    if (runsReplacedRuntime() && gatewayQuitSteps.isGatewayLeft()) void startGateway({ reason: 'updated-runtime' })
  }, NEXT_LOOK_AT_BUSY_GATEWAY_MS).unref()
  return false
}

/** A module that a virus scanner took, or a power cut emptied, keeps every gateway from starting: then the copy is made anew. */
async function startWithWholeRuntime(reason: string): Promise<GatewayStartAnswer> {
  let answer: GatewayStartAnswer
  try {
    answer = await prepareAndStart(reason)
  } catch (error) {
    // A thrown error leads to a second attempt only if no usable runtime can be found and a new
    // copy could be made. Otherwise it goes on to runStart, which turns it into an answer.
    if (resolveEffectiveDiriDuzuRuntimeInfoSync() || !(await replaceDamagedRuntime())) throw error
    return prepareAndStart(reason)
  }
  // A taken port has nothing to do with the files, so the copy is not even looked at then.
  if (answer.success || answer.portConflict) return answer
  // There are at most two attempts: the second answer is final, whether or not the new copy
  // helped. If nothing had to be replaced, the first answer stands.
  return tellOfLostFiles((await replaceDamagedRuntime()) ? await prepareAndStart(reason) : answer)
}

/** What has taken files of one copy takes those of the next: no further start mends that. */
function tellOfLostFiles(answer: GatewayStartAnswer): GatewayStartAnswer {
  // The question is put to the copy and to the gateway's last words; without a detail the state of
  // the copy alone decides.
  if (answer.success || answer.portConflict || !hasNewCopyLostFiles(answer.detail ?? '')) return answer
  return {
    ...answer,
    error: `后台服务的文件重新安装后又不见了，可能被安全软件隔离。请在安全软件中信任文件夹 ${clientPaths().DIRIDUZU_HOME}，再重新打开 quelvar`,
  }
}

function logSuccess(reason: string, answer: GatewayStartAnswer): void {
  // Gateways that were kept have been logged on their own way, so only real launches are reported
  // as a success here.
  if (answer.alreadyRunning) return
  const { url = '', serviceAccessible, gatewayHandshakeReady, gatewayReadyDegraded } = answer
  const degraded = gatewayReadyDegraded === undefined ? '' : ` readyDegraded=${yesNo(gatewayReadyDegraded)}`
  logFile(
    `success reason=${reason} url=${toLoggedAddress(url)} serviceAccessible=${yesNo(serviceAccessible)} handshakeReady=${yesNo(gatewayHandshakeReady)}${degraded}`,
  )
}

/** A process keeps its environment: the only way to take the account's key back from a running gateway is to end it. */
export async function stopGatewayOfFormerAccount(): Promise<void> {
  // Without a start under way this must not wait: one that begins now would take the gateway that is about to end.
  if (currentStart) await currentStart
  // Whoever has signed in since gets a gateway of their own from the start.
  if (resolveRuntimeApiKey() !== '' || !gatewayQuitSteps.isGatewayLeft()) return
  // The account's key is gone and a gateway is still left, which is the one combination in which
  // it has to end.
  logLine('账号已退出，停止以该账号运行的 Gateway...')
  await stopGateway()
}

// ── Nothing to start ───────────────────────────────────────────────────────

/** A gateway that answers on every way stays as it is: conversations and scheduled tasks go on. */
export async function reuseHealthyGatewayForLauncherStart(): Promise<GatewayStartAnswer | undefined> {
  const info = resolveGatewayConnectionInfo()
  // The cheap look at the port comes first. If nobody listens, the answer is there within half a
  // second, without the five seconds the control connection may take.
  if (!(await isGatewayPortTaken(PROBE_HOST, info.port, 500)) || !(await probeGatewayControlRpcReady(5000)).success)
    return undefined
  const console = await checkHttpServiceAccessible(
    buildDashboardUrlWithToken(info.url.replace(/^ws/, 'http'), info.token),
    1500,
  )
  if (!console.accessible) return undefined
  // Finding it healthy renews the time of the last success, so the 45 seconds of reuseRecentStart
  // count from here as well.
  rememberSuccess(console.url)
  logLine('Gateway 已在线且控制连接正常，直接重连；现有对话和定时任务继续运行。')
  return {
    success: true,
    url: updateCurrentDashboardUrl(console.url),
    serviceAccessible: true,
    gatewayHandshakeReady: true,
    gatewayReadyDegraded: false,
    alreadyRunning: true,
    reusedExistingGateway: true,
  }
}

/**
 * Comes into play when the healthy check found nothing, for instance because the control
 * connection is too busy to answer. A console that still answers is then enough, provided that the
 * last success is recent.
 */
async function reuseRecentStart(reason: string): Promise<GatewayStartAnswer | undefined> {
  // Without an earlier success the age is Infinity, which fails the comparison below however large
  // the window is.
  const ageMs = lastSuccess.at > 0 ? machine().steadyNow() - lastSuccess.at : Infinity
  const url = currentDashboardUrl().trim() || lastSuccess.url
  if (url === '' || ageMs >= LAUNCHER_START_RECENT_SUCCESS_WINDOW_MS) return undefined
  const told = `reason=${reason} ageMs=${ageMs} url=${toLoggedAddress(url)}`
  const console = await checkHttpServiceAccessible(url, 1500)
  if (!console.accessible) {
    logFile(`recent-success-check failed ${told} error=${console.error || 'not-accessible'}`, 'stderr')
    return undefined
  }
  // An open connection is proof enough; only without one is a health request sent, and its failure
  // counts as "not ready" instead of being thrown.
  const isControlReady =
    isGatewayControlRpcConnected() ||
    (await requestGatewayControlRpc('health', {}, { connectTimeoutMs: 3000, timeoutMs: 5000 }).then(
      () => true,
      () => false,
    ))
  // The console has answered, but that alone does not show whose it is. The handshake has to
  // recognise this home's own gateway before the old start is trusted.
  if (!isControlReady) {
    const { url: address, token } = resolveGatewayConnectionInfo()
    // Another program may have taken the port since.
    if (!isOwnGatewaysAnswer(await probeGatewayHandshake(address, token))) return undefined
  }
  logLine(
    `Detected a recent successful Gateway startup ${Math.round(ageMs / 1000)}s ago and the dashboard is still reachable; skipping redundant restart.`,
  )
  // The time of the last success is left as it is. Otherwise requests that come every few seconds
  // could stretch the window without end.
  updateCurrentDashboardUrl(url)
  logFile(`skipped ${told}`)
  return {
    success: true,
    url,
    serviceAccessible: true,
    gatewayHandshakeReady: isControlReady,
    gatewayReadyDegraded: !isControlReady,
    reusedRecentStart: true,
  }
}

// ── Preparing ──────────────────────────────────────────────────────────────

type Start = { phase: string; info: GatewayConnectionInfo; env: Variables; command: string; steps: StartSteps }

/**
 * Brings files and settings into order, then decides about the port, then launches. The order
 * matters: the repairs may change the configuration, and the connection settings are read only
 * after them. It can run twice in one start, so its steps have to bear repetition.
 */
async function prepareAndStart(reason: string): Promise<GatewayStartAnswer> {
  // Some package managers take half a second to say where they put their commands.
  const globalBin = isWindows() ? Promise.resolve('') : findNpmGlobalBinPathAside()
  logLine('\n--- 启动 DiriDuzu 服务 ---')
  repairDiriDuzuRuntimeConfigVersionMeta({ log: true })
  // Setting damaged files aside is a help and no condition, so its failure does not end the start.
  ignoreFailure(setDamagedFilesAside)
  settleCopiedHome()
  cleanupDiriDuzuChannelStateForUpgradeOnce({ log: true })
  laterSteps.migrateWeixinChannelAccountRuntimeConfigIfNeeded({ log: true })
  if (isWindows()) await ensureWindowsGatewayForegroundMigrationOnce({ allowElevation: true, log: true })

  if (ensureGatewayLocalModeConfig()) logLine('已同步 Gateway 本地模式与智能体升级规则，准备启动...')
  // The token is written only into a home folder that exists already; this step does not create
  // one.
  if (fs.existsSync(clientPaths().DIRIDUZU_HOME) && ensureGatewayAuthTokenConfig().changed)
    logLine('已补写 Gateway 鉴权 token，准备启动...')
  prepareDeviceIdentity()
  logLine('Preparing launcher environment...')
  // Both wait for other programs most of the time.
  const [globalBinFolder] = await Promise.all([globalBin, prepareMessagingPlugins()])
  const env = buildLauncherEnvironment(globalBinFolder)
  logLine('Launcher environment ready.')

  logLine('Resolving Gateway runtime settings...')
  // Read this late because the steps above may just have written the mode or the token. From here
  // on the port check, the launch and the answers use this one result.
  const info = resolveGatewayConnectionInfo()
  // Called on every platform in spite of its name; the macOS way passes the result on just as the
  // Windows way does.
  const command = resolveWindowsDiriDuzuCommand()
  logLine(`Gateway runtime ready: cli=${command}, port=${info.port}, url=${info.url}`)
  if (isWindows()) await cleanWindowsResidue(info, env, command)

  const start: Start = {
    phase: reason || 'launcher start',
    info,
    env,
    command,
    steps: createStartSteps({ info, env, command, ...gatewayWarmupConfig.other }),
  }
  // A free port skips the whole decision. With a taken one, an answer ends the start here, while
  // undefined means that the port was cleared and the launch goes on.
  const reused = (await isGatewayPortTaken(PROBE_HOST, info.port, 1200)) ? await decideOnOccupiedPort(start) : undefined
  if (reused) return reused
  // Checked after the occupied port was dealt with: a reserved port has no holder that could be
  // ended, so the only way out is another port.
  if (await isPortReserved(info.port)) return answerPortConflict(info.port)
  if (currentDashboardUrl()) logLine('检测到旧的控制台地址，但后台网关未在线，准备重新拉起...', 'stderr')
  // The launches below prefer a known console address to a newly found one, so one left over from
  // an earlier gateway has to go first.
  clearCurrentDashboardUrl()
  if (isWindows()) return startOnWindows(start)
  return isMac() ? startOnMac(start) : startOnLinux(start)
}

/** What the gateway's commands get; the user's own environment file has the last word. */
function buildLauncherEnvironment(globalBin: string): Variables {
  const env = buildEnv()
  // The folder goes in front, so its commands win over others of the same name. Dropping empty
  // parts avoids a stray delimiter when PATH is not set.
  if (globalBin && !env.PATH?.includes(globalBin))
    env.PATH = [globalBin, env.PATH].filter(Boolean).join(pathRulesOf(machine().platform).delimiter)
  // Later entries win: a variable in the user's file replaces the one built here, but the prewarm
  // switch at the end holds even against that file.
  return { ...env, ...Object.fromEntries(readEnvKeyMap()), DIRIDUZU_SKIP_STARTUP_MODEL_PREWARM: '1' }
}

/**
 * A failure is logged and not passed on, so the start goes on without a new or repaired identity.
 */
function prepareDeviceIdentity(): void {
  try {
    const { identity, created, repaired } = ensureGatewayDeviceIdentity()
    if (created) logLine(`已创建 Gateway 设备身份: ${identity.deviceId} ✓`)
    else if (repaired) logLine(`已修复 Gateway 设备身份: ${identity.deviceId} ✓`)
  } catch (error) {
    logLine(`创建 Gateway 设备身份失败：${messageOf(error)}`, 'stderr')
  }
}

const BUNDLED_PLUGINS = ['feishu', 'diriduzu-weixin', 'quelvar-browser', 'quelvar-agent-policy']

/**
 * Neither step can stop the start. If copying the plugins fails, the registry is still checked,
 * and a failed check only leaves a line in the log.
 */
async function prepareMessagingPlugins(): Promise<void> {
  try {
    const { available, hydrated } = await laterSteps.hydrateBundledDiriDuzuMessagingPlugins({
      reason: 'launcher start',
      refreshRegistry: true,
    })
    if (available && hydrated) logLine('已同步内置飞书/微信插件到 DiriDuzu 插件目录。')
  } catch (error) {
    logLine(`同步内置飞书/微信插件失败：${messageOf(error)}`, 'stderr')
  }
  const registry = await laterSteps
    .ensureDiriDuzuPluginRegistryReady(BUNDLED_PLUGINS, 'launcher start')
    .catch((error: unknown) => ({ success: false, refreshed: false, error: messageOf(error) }))
  if (!registry.success) logLine(`内置插件注册表预检失败，将保留后续兼容修复：${registry.error || 'unknown'}`, 'stderr')
  else if (registry.refreshed) logLine('已在启动网关前修复内置插件注册表（飞书、微信、浏览器、智能体规则）。')
}

async function cleanWindowsResidue(
  runtime: GatewayConnectionInfo,
  env: Variables,
  diriduzuCommand: string,
): Promise<void> {
  logLine('Checking Windows gateway residue...')
  const cleanup = await cleanupWindowsGatewayPartialUninstall({ runtime, env, diriduzuCommand, log: true })
  // Unless the cleanup was skipped, it may have changed what the setup screen reports, so a kept
  // report is dropped.
  if (!('skipped' in cleanup)) invalidateDetectEnvCache()
  logLine(
    'skipped' in cleanup ? 'Windows gateway residue check complete.' : 'Windows gateway residue cleanup complete.',
  )
}

// ── Something holds the port ───────────────────────────────────────────────

const isDevelopmentRun = () => shellIfAny()?.app.isPackaged === false

/**
 * Has a side effect: if no console address is known yet, the default one becomes the current one,
 * without an announcement. keepRunning logs first and announces afterwards.
 */
const loggedAddress = () =>
  toLoggedAddress(currentDashboardUrl() || updateCurrentDashboardUrl(deriveDefaultDashboardUrl(), { announce: false }))

/**
 * Leaves the gateway alone and counts as a success even if the control connection does not answer;
 * that only marks it as degraded. The marks come last and so can replace the fields before them.
 */
async function keepRunning(why: string, marks: Partial<GatewayStartAnswer> = {}): Promise<GatewayStartAnswer> {
  const control = await probeGatewayControlRpcReady(5000)
  logLine(`${why}，地址: ${loggedAddress()}`)
  return {
    success: true,
    url: announceConsoleAddress(),
    serviceAccessible: true,
    gatewayHandshakeReady: control.success,
    gatewayReadyDegraded: !control.success,
    alreadyRunning: true,
    ...marks,
  }
}

/** Answers when the gateway there can stay; otherwise it is cleared away and the start goes on. */
async function decideOnOccupiedPort({ steps, info, env }: Start): Promise<GatewayStartAnswer | undefined> {
  // The questions below go from the strongest reason to end a gateway to the weakest. Account and
  // runtime come first, because a gateway that answers perfectly must still not be kept with the
  // wrong key or from an old copy.
  const probe = await steps.probeConfiguredGateway('复用现有 Gateway')
  if (probe.success && servesAnotherAccount()) {
    await steps.cleanupStaleGateway('登录账号已变更，Gateway 需以当前账号重新启动')
    return undefined
  }
  if (probe.success && runsReplacedRuntime()) {
    // Preparing takes seconds, in which somebody may have asked an agent for something.
    if (!(await mayEndReplacedGateway(requestGatewayRestart(UPDATED_RUNTIME)))) return keepRunning('Gateway 仍在工作')
    await steps.cleanupStaleGateway('后台服务已更新，切换到新版本')
    return undefined
  }
  if (probe.success) {
    if (isWindows()) {
      // A gateway that may not be reused directly is not ended in this branch. It falls through to
      // the checks at the bottom, which look at the holder of the port and then clear it away.
      const { mode, reuseDirectly } = steps.inspectWindowsOnlineGatewaySource()
      const isOwn = mode === 'foreground-managed'
      if (reuseDirectly) {
        const found = isOwn
          ? '且属于当前前台会话托管实例，直接复用'
          : '当前不是 legacy 常驻注册实例，跳过 restart/start'
        return keepRunning(`检测到 Windows Gateway 已在线，${found}`, { reusedExistingForegroundGateway: isOwn })
      }
      logLine(`检测到 Windows Gateway 已在线，继续进入前台接管流程而不是直接复用，地址: ${loggedAddress()}`)
    } else if (isMac()) {
      // In development the gateway survives a restart of the client; a packaged client replaces it
      // with one that it manages itself.
      if (isDevelopmentRun()) {
        return keepRunning('开发环境检测到 macOS Gateway 已在线，跳过 stop/restart 并直接复用', {
          skippedGatewayRestartForDevelopment: true,
        })
      }
      await steps.cleanupStaleGateway('检测到 macOS Gateway 已在线，重启为当前客户端托管实例')
      return undefined
    } else return keepRunning('检测到 Gateway 已在线，跳过 restart/start')
  }
  // Has to come before the cleanup: a program that is no gateway keeps running, and the user is
  // told its name and offered another port.
  const holder = findForeignPortHolder(info, env)
  if (holder) return answerPortConflict(info.port, holder)
  await steps.cleanupStaleGateway(describeMismatch(probe))
  return undefined
}

const describeMismatch = ({ error }: ConfiguredProbe) =>
  `检测到 18789 端口已在线，但当前配置 token 无法连接 (${error || 'mismatch'})`

// ── Starting, the way of the platform ──────────────────────────────────────

/** People read a sentence; the gateway's own words go along for whoever needs them. */
function failed(...texts: Array<string | undefined>): GatewayStartAnswer {
  // The first text that is not blank wins. For example, empty stdout and stderr joined by a line
  // break trim to nothing, so the next text is taken. If all are blank, the answer has no `detail`
  // at all.
  const detail = texts.map((text) => text?.trim()).find(Boolean) ?? ''
  return {
    success: false,
    url: '',
    error: /\p{Script=Han}/u.test(detail) ? detail : NOT_STARTED,
    ...(detail ? { detail } : {}),
  }
}

/**
 * A run without a `ready` result gives neither handshake nor degradation. A degraded one counts as
 * started but not as ready for the handshake, even if its probe succeeded.
 */
function answerManagedRun(run: ManagedRunStart, url: string): GatewayStartAnswer {
  rememberSuccess(url)
  const degraded = run.ready?.degraded === true
  return {
    success: true,
    url,
    serviceAccessible: true,
    gatewayHandshakeReady: run.ready?.success === true && !degraded,
    gatewayReadyDegraded: degraded,
    stdout: run.runResult?.stdout ?? '',
    stderr: run.runResult?.stderr ?? '',
  }
}

async function startOnWindows({ phase, info, env, command }: Start): Promise<GatewayStartAnswer> {
  // The plugins were prepared by prepareAndStart already, so the run is told not to do it again.
  const run = await startWindowsManagedGatewayRun({
    runtime: info,
    env,
    diriduzuCommand: command,
    phase,
    timeoutMs: WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS,
    prepareMessagingPlugins: false,
  })
  if (!run.success) return failed(run.error, 'Gateway 未能在 Windows 上正常启动')
  return answerManagedRun(run, currentDashboardUrl() || run.url || deriveDefaultDashboardUrl())
}

async function startOnMac({ phase, info, env, command }: Start): Promise<GatewayStartAnswer> {
  logLine(`macOS 改用按需前台模式启动 Gateway：diriduzu ${GATEWAY_RUN_ARGS.join(' ')}`)
  // The limit is the larger of the two values, at present 22,000 ms; the 20,000 only matter if the
  // configured time is set lower.
  const run = await startPosixManagedGatewayRun({
    runtime: info,
    env,
    diriduzuCommand: command,
    phase,
    timeoutMs: Math.max(20_000, gatewayWarmupConfig.darwin.handshakeTimeoutMs),
    allowExistingGatewayReuse: isDevelopmentRun(),
  })
  if (!run.success) return failed(run.error, run.ready?.error)
  // An address announced while the gateway came up goes before the one the run returned, and the
  // default is the last resort.
  return answerManagedRun(
    run,
    currentDashboardUrl() || updateCurrentDashboardUrl(run.url || deriveDefaultDashboardUrl()),
  )
}

async function startOnLinux({ steps, info, env }: Start): Promise<GatewayStartAnswer> {
  // The service goes through its own series of attempts in startSteps.ts. What the last one
  // printed is the best explanation of a failure, with its error as a substitute.
  const { ready, result } = await steps.startGatewayService()
  if (!ready) return failed(`${result.stdout}\n${result.stderr}`, result.error)
  const warmup = await steps.waitForConfiguredGatewayReady(
    'gateway warm-up',
    gatewayWarmupConfig.other.handshakeTimeoutMs,
  )
  if (!warmup.success) {
    // The port was free or cleared before the launch, but another program may have taken it since.
    // That is reported as a conflict, because a new start on the same port would fail again.
    const holder = findForeignPortHolder(info, env)
    return holder ? answerPortConflict(info.port, holder) : failed(warmup.error)
  }
  // The console nearly always answers where it should; asking the command line costs a whole program start.
  const known = currentDashboardUrl() === '' && (await findAnsweringConsole())
  if (known) updateCurrentDashboardUrl(known.url)
  if (currentDashboardUrl() === '') {
    logLine('尝试 diriduzu dashboard --no-open...')
    // Its return value is not used: the address is looked up again right after it, and if there is
    // still none, the default is taken.
    await steps.spawnAndCapture('diriduzu', ['dashboard', '--no-open'])
  }
  if (currentDashboardUrl() === '')
    logLine(`使用默认地址: ${toLoggedAddress(updateCurrentDashboardUrl(deriveDefaultDashboardUrl()))}`)
  // A console that does not answer in time does not undo the start. The answer remains a success
  // and says so in serviceAccessible.
  const console = await steps.waitForDashboardConsoleReady('控制台预热')
  // Remembered even if the console is not there yet; reuseRecentStart asks the console again
  // before it relies on this.
  rememberSuccess(currentDashboardUrl())
  return {
    success: true,
    url: currentDashboardUrl(),
    serviceAccessible: console.accessible,
    gatewayHandshakeReady: warmup.success,
  }
}
