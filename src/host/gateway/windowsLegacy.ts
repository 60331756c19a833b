import fs from 'node:fs'
import path from 'node:path'
import { readRecord, readText } from '#shared/values.ts'
import { DEFAULT_GATEWAY_PORT } from '#shared/gateway/protocol.ts'
import { textsOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import { runWindowsElevatedCommand } from '../runtime/elevation.ts'
import type { Variables } from '../runtime/environment.ts'
import { readBrimletSetupState, writeBrimletSetupState } from '../runtime/setupState.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { getWindowsPowerShellExecutablePath } from '../runtime/windowsSystem.ts'
import { resolveGatewayConnectionInfo, type GatewayConnectionInfo } from './connectionInfo.ts'
import { waitForPortRelease } from './probes.ts'
import { listGatewayPortPids, readProcessCommand, type GatewayProcess } from './processDiscovery.ts'
import { endProcesses } from './readiness.ts'
import {
  checkGatewayServiceStatus,
  getWindowsGatewayCommandFilePath,
  getWindowsGatewayStartupEntryPath,
  getWindowsGatewayTaskName,
  getWindowsSchtasksExecutablePath,
  WINDOWS_GATEWAY_FOREGROUND_MIGRATION_VERSION,
  type GatewayServiceStatus,
} from './serviceStatus.ts'
import { matchesWindowsProcessNotFound } from './windowsProcess.ts'
import {
  buildWindowsGatewayScheduledTaskForceCleanupScript,
  encodeWindowsPowerShellCommand,
} from './windowsTaskCleanupScript.ts'

export {
  buildWindowsGatewayScheduledTaskForceCleanupScript,
  encodeWindowsPowerShellCommand,
} from './windowsTaskCleanupScript.ts'

/** What a clean-up answers where it has nothing to do. */
export type SkippedCleanup = { success: boolean; skipped: true; reason: string }
const NOT_WINDOWS: SkippedCleanup = { success: false, skipped: true, reason: 'not-windows' }

// ── Files of earlier clients ───────────────────────────────────────────────

const inHome = (name: string) => path.join(clientPaths().DIRIDUZU_HOME, name)
const getWindowsGatewayHiddenWrapperPath = () => inHome('gateway-hidden.vbs')
const getWindowsGatewayLegacyHiddenWrapperPath = () => inHome('gateway-hidden.ps1')
const getWindowsGatewayOriginalCommandFilePath = () => inHome('gateway-foreground.cmd')

const BRIMLET_WINDOWS_GATEWAY_WRAPPER_MARKER = 'rem Brimlet hidden gateway wrapper'

/** The first line of a command script that starts something, and the settings before it. */
export function parseWindowsGatewayCommandScript(script = ''): { prefixLines: string[]; commandLine: string } {
  const lines = script
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !line.startsWith('@echo'))
  const commandAt = lines.findIndex((line) => !/^(?:rem |set |cd \/d )/i.test(line))
  return commandAt < 0
    ? { prefixLines: lines, commandLine: '' }
    : { prefixLines: lines.slice(0, commandAt), commandLine: lines[commandAt]! }
}

export const hasGatewaySubcommandInCommandLine = (commandLine = ''): boolean =>
  /(?:^|[\s"'])gateway(?=$|[\s"'])/i.test(commandLine)

function readTextFile(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/** How an earlier client had wrapped the gateway's command script. */
export function inspectWindowsGatewayWrapperState() {
  const gatewayCmdPath = getWindowsGatewayCommandFilePath()
  const originalGatewayCmdPath = getWindowsGatewayOriginalCommandFilePath()
  const script = readTextFile(gatewayCmdPath)
  const commandLine = parseWindowsGatewayCommandScript(script).commandLine.toLowerCase()
  const wrappers = [getWindowsGatewayHiddenWrapperPath(), getWindowsGatewayLegacyHiddenWrapperPath()]
  const wrappedByBrimlet = script.includes(BRIMLET_WINDOWS_GATEWAY_WRAPPER_MARKER)
  const wrapperInvocationRecognized =
    wrappedByBrimlet && wrappers.some((wrapper) => commandLine.includes(wrapper.toLowerCase()))
  const originalHasGatewaySubcommand = hasGatewaySubcommandInCommandLine(
    parseWindowsGatewayCommandScript(readTextFile(originalGatewayCmdPath)).commandLine,
  )
  return {
    gatewayCmdPath,
    gatewayCmdExists: fs.existsSync(gatewayCmdPath),
    originalGatewayCmdPath,
    originalGatewayCmdExists: fs.existsSync(originalGatewayCmdPath),
    wrappedByBrimlet,
    wrapperInvocationRecognized,
    originalHasGatewaySubcommand,
    knownCompatAuditIssue: wrappedByBrimlet && wrapperInvocationRecognized && originalHasGatewaySubcommand,
  }
}

// ── The registration ───────────────────────────────────────────────────────

export type CleanupAttempt = {
  kind: 'schtasks-delete' | 'schtasks-delete-elevated' | 'scheduled-task-force-cleanup'
  success: boolean
  detail: string
  elevated?: true
  forceCleanup?: true
}
export type RegistrationCleanup = {
  success: boolean
  removed: string[]
  attempts: CleanupAttempt[]
  state: GatewayServiceStatus
  promptedElevation: boolean
  userDeclinedElevation: boolean
  error: string
}
export type CleanupOptions = { env?: Variables; allowElevation?: boolean; log?: boolean }

const hasScheduledTask = (state: GatewayServiceStatus) =>
  state.mode === 'scheduled-task' || state.taskActionDetected === true
const isRefusedByUser = (detail: string) =>
  /user did not grant permission|cancell?ed by the user|0x800704c7|1223/i.test(detail)

/** Deletes the gateway's autostart. Each way is tried only when the gentler one before it left the task there. */
export async function cleanupWindowsGatewayServiceRegistration(
  options: { env?: Variables; taskName?: string; startupEntryPath?: string; allowElevation?: boolean } = {},
): Promise<RegistrationCleanup | SkippedCleanup> {
  if (!isWindows()) return { ...NOT_WINDOWS }
  const taskName = options.taskName?.trim() || getWindowsGatewayTaskName()
  const startupEntryPath = options.startupEntryPath || getWindowsGatewayStartupEntryPath()
  const hasStartupEntry = () => startupEntryPath !== '' && fs.existsSync(startupEntryPath)
  const result: RegistrationCleanup = {
    success: false,
    removed: [],
    attempts: [],
    state: checkGatewayServiceStatus(),
    promptedElevation: false,
    userDeclinedElevation: false,
    error: '',
  }

  if (hasStartupEntry()) {
    try {
      fs.unlinkSync(startupEntryPath)
      result.removed.push(startupEntryPath)
    } catch (error) {
      result.error = messageOf(error)
    }
  }

  const attempt = async (kind: CleanupAttempt['kind'], marks: Partial<CleanupAttempt>, run: () => Promise<unknown>) => {
    let detail = ''
    try {
      await run()
    } catch (error) {
      detail = messageOf(error, `${kind} failed`)
      result.error = detail
    }
    result.attempts.push({ kind, success: detail === '', detail, ...marks })
    result.state = checkGatewayServiceStatus()
    if (!marks.elevated) return
    result.promptedElevation = true
    result.userDeclinedElevation ||= isRefusedByUser(detail)
  }
  const cwd = machine().homeDir
  const deletion = [getWindowsSchtasksExecutablePath(), ['/Delete', '/F', '/TN', taskName]] as const
  const canElevate = () =>
    hasScheduledTask(result.state) && options.allowElevation !== false && !result.userDeclinedElevation

  if (hasScheduledTask(result.state)) {
    await attempt('schtasks-delete', {}, () =>
      runCommandNoSudo(deletion[0], [...deletion[1]], {
        cwd,
        timeoutMs: 10_000,
        ...(options.env ? { env: options.env } : {}),
      }),
    )
  }
  // The system's tools need none of the caller's variables, and the account's key has no place in an elevated process.
  if (canElevate()) {
    await attempt('schtasks-delete-elevated', { elevated: true }, () =>
      runWindowsElevatedCommand(deletion[0], [...deletion[1]], { cwd, timeoutMs: 20_000 }),
    )
  }
  if (canElevate()) {
    await attempt('scheduled-task-force-cleanup', { elevated: true, forceCleanup: true }, async () => {
      const script = encodeWindowsPowerShellCommand(buildWindowsGatewayScheduledTaskForceCleanupScript({ taskName }))
      const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-EncodedCommand', script]
      const { stdout } = await runWindowsElevatedCommand(getWindowsPowerShellExecutablePath(), args, {
        cwd,
        timeoutMs: 30_000,
      })
      const output = readRecord(safeParseJson(stdout))
      result.removed.push(...textsOf(output.removed))
      result.error ||= textsOf(output.errors)[0] ?? ''
    })
  }

  result.state = checkGatewayServiceStatus()
  result.success = !hasScheduledTask(result.state) && !hasStartupEntry()
  if (result.success) result.error = ''
  else if (hasScheduledTask(result.state)) result.error ||= 'gateway service registration still loaded after cleanup'
  return result
}

export type TaskStop = { success: boolean; taskName: string; error: string; alreadyStopped?: true }

const matchesWindowsTaskNotRunning = (errorText = ''): boolean =>
  /not currently running|there is no running instance|没有正在运行的任务|任务当前未运行|任务没有运行/i.test(errorText)

export async function stopWindowsGatewayScheduledTask(
  options: { env?: Variables; taskName?: string; timeoutMs?: number } = {},
): Promise<TaskStop | SkippedCleanup> {
  if (!isWindows()) return { ...NOT_WINDOWS }
  const taskName = options.taskName?.trim() || getWindowsGatewayTaskName()
  try {
    await runCommandNoSudo(getWindowsSchtasksExecutablePath(), ['/End', '/TN', taskName], {
      cwd: machine().homeDir,
      timeoutMs: options.timeoutMs || 10_000,
      ...(options.env ? { env: options.env } : {}),
    })
    return { success: true, taskName, error: '' }
  } catch (error) {
    const text = messageOf(error, 'schtasks /End failed')
    const alreadyStopped = matchesWindowsTaskNotRunning(text) || matchesWindowsProcessNotFound(text)
    return alreadyStopped
      ? { success: true, taskName, error: '', alreadyStopped }
      : { success: false, taskName, error: text }
  }
}

const errorOf = (result: object | null): string => readText(readRecord(result).error)

export type RunModeCleanup = {
  success: boolean
  state?: GatewayServiceStatus
  scheduledTaskStop?: TaskStop | SkippedCleanup | null
  error?: string
} & Partial<RegistrationCleanup & SkippedCleanup>

/** Takes the gateway out of the system's hands, so that the client can run it. */
export async function cleanupWindowsGatewayLegacyRegistrationForRunMode(
  options: CleanupOptions & { serviceState?: GatewayServiceStatus } = {},
): Promise<RunModeCleanup> {
  if (!isWindows()) return { ...NOT_WINDOWS }
  const before = options.serviceState ?? checkGatewayServiceStatus()
  if (!before.loaded) {
    return {
      success: true,
      skipped: true,
      reason: 'no-legacy-registration',
      state: before,
      scheduledTaskStop: null,
      removed: [],
      attempts: [],
      error: '',
    }
  }
  const env = options.env ? { env: options.env } : {}
  const scheduledTaskStop = await stopWindowsGatewayScheduledTask({ ...env, timeoutMs: 10_000 })
  const cleanup = (await cleanupWindowsGatewayServiceRegistration({
    ...env,
    allowElevation: options.allowElevation === true,
    startupEntryPath: before.startupEntryPath ?? '',
  })) as RegistrationCleanup
  if (options.log) logRunModeCleanup(errorOf(scheduledTaskStop), cleanup)
  return { ...cleanup, scheduledTaskStop }
}

function logRunModeCleanup(taskError: string, cleanup: RegistrationCleanup): void {
  if (taskError) logLine(`Legacy Windows gateway task stop reported: ${taskError}`, 'stderr')
  if (cleanup.userDeclinedElevation) {
    logLine(
      'Legacy Windows gateway autostart cleanup requires administrator permission, but permission was not granted.',
      'stderr',
    )
  } else if (cleanup.promptedElevation) {
    logLine('Administrator permission was used to remove the legacy Windows gateway autostart registration.')
  }
  for (const entry of cleanup.removed) logLine(`Removed legacy Windows gateway registration for run-mode: ${entry}`)
  if (cleanup.success) logLine('Legacy Windows gateway autostart has been removed for foreground run mode.')
  if (cleanup.error) logLine(`Legacy Windows gateway registration cleanup reported: ${cleanup.error}`, 'stderr')
}

// ── The one-time change to the client's own run ────────────────────────────

export type ForegroundMigration = {
  success: boolean
  skipped: boolean
  reason?: 'not-windows' | 'already-migrated' | 'no-local-legacy-artifacts'
  serviceState?: GatewayServiceStatus
  cleanup?: RunModeCleanup
  error?: string
}

/** Recorded only once it has worked: from then on nobody looks for the old registration. */
export async function ensureWindowsGatewayForegroundMigrationOnce(
  options: CleanupOptions = {},
): Promise<ForegroundMigration> {
  if (!isWindows()) return { success: true, skipped: true, reason: 'not-windows' }
  if (
    readBrimletSetupState().windowsGatewayForegroundMigrationVersion === WINDOWS_GATEWAY_FOREGROUND_MIGRATION_VERSION
  ) {
    return { success: true, skipped: true, reason: 'already-migrated' }
  }
  const record = () =>
    writeBrimletSetupState({
      windowsGatewayForegroundMigrationVersion: WINDOWS_GATEWAY_FOREGROUND_MIGRATION_VERSION,
      windowsGatewayForegroundMigratedAt: machine().now(),
    })
  const traces = [
    getWindowsGatewayCommandFilePath(),
    getWindowsGatewayStartupEntryPath(),
    getWindowsGatewayHiddenWrapperPath(),
    getWindowsGatewayLegacyHiddenWrapperPath(),
  ]
  if (!traces.some((file) => file !== '' && fs.existsSync(file))) {
    record()
    return { success: true, skipped: true, reason: 'no-local-legacy-artifacts' }
  }
  const serviceState = checkGatewayServiceStatus({ forceLegacyProbe: true })
  const cleanup = serviceState.loaded
    ? await cleanupWindowsGatewayLegacyRegistrationForRunMode({ ...options, serviceState })
    : { success: true, skipped: true as const, reason: 'no-legacy-registration' }
  if (!cleanup.success && !cleanup.skipped) {
    return {
      success: false,
      skipped: false,
      serviceState,
      cleanup,
      error: cleanup.error || 'legacy-gateway-migration-failed',
    }
  }
  record()
  return { success: true, skipped: cleanup.skipped === true, serviceState, cleanup }
}

// ── What an uninstall left half done ───────────────────────────────────────

export type PartialUninstallCleanup = {
  success: boolean
  partialUninstallResidue: true
  gatewayPort: number
  released: boolean
  registrationCleanup: RegistrationCleanup
  stopCommandAttempted: boolean
  stopCommandFailed: string
  killedPids: GatewayProcess[]
  removedPaths: string[]
  residuePaths: string[]
  errors: string[]
  wrapperState: ReturnType<typeof inspectWindowsGatewayWrapperState>
}
export type PartialUninstallOptions = CleanupOptions & {
  runtime?: GatewayConnectionInfo
  port?: number
  diriduzuCommand?: string
  serviceState?: GatewayServiceStatus
}

export async function cleanupWindowsGatewayPartialUninstall(
  options: PartialUninstallOptions = {},
): Promise<PartialUninstallCleanup | (SkippedCleanup & Partial<PartialUninstallCleanup>)> {
  if (!isWindows()) return { ...NOT_WINDOWS }
  const gatewayPort = options.port || (options.runtime ?? resolveGatewayConnectionInfo()).port || DEFAULT_GATEWAY_PORT
  const service = options.serviceState ?? checkGatewayServiceStatus()
  const wrapperState = inspectWindowsGatewayWrapperState()
  const startupEntryPath = service.startupEntryPath || getWindowsGatewayStartupEntryPath()
  const residuePaths = [
    getWindowsGatewayHiddenWrapperPath(),
    getWindowsGatewayLegacyHiddenWrapperPath(),
    wrapperState.originalGatewayCmdPath,
    startupEntryPath,
  ].filter((file) => file !== '' && fs.existsSync(file))
  const isBrokenRegistration = service.loaded && service.gatewayCmdExists === false
  if (!isBrokenRegistration && (wrapperState.gatewayCmdExists || residuePaths.length === 0)) {
    return {
      success: true,
      skipped: true,
      reason: 'no-partial-uninstall-residue',
      gatewayPort,
      wrapperState,
      residuePaths,
    }
  }

  const env = options.env ? { env: options.env } : {}
  const isReleased = (timeoutMs: number) => waitForPortRelease('127.0.0.1', gatewayPort, timeoutMs)
  let released = await isReleased(1200)
  if (options.log)
    logLine('Detected stale Windows gateway wrapper residue after uninstall; cleaning before reinstall...')
  const stopCommandAttempted = !released
  let stopCommandFailed = ''
  if (!released) {
    try {
      const command = options.diriduzuCommand || resolveWindowsDiriDuzuCommand()
      await runCommandNoSudo(command, ['gateway', 'stop'], { cwd: machine().homeDir, timeoutMs: 5000, ...env })
    } catch (error) {
      stopCommandFailed = messageOf(error, 'gateway stop failed')
    }
    released = await isReleased(3500)
  }
  const killedPids: GatewayProcess[] = []
  if (!released) {
    const holders = listGatewayPortPids(gatewayPort)
      .filter((pid) => pid !== process.pid)
      .map((pid) => ({ pid, command: readProcessCommand(pid) }))
    const ended = await endProcesses(
      holders.map(({ pid }) => pid),
      { timeoutMs: 5000, ...env },
    )
    killedPids.push(...holders.filter(({ pid }) => ended.includes(pid)))
    if (killedPids.length > 0) released = await isReleased(3500)
  }

  const errors: string[] = []
  const registrationCleanup = (await cleanupWindowsGatewayServiceRegistration({
    ...env,
    startupEntryPath,
    allowElevation: options.allowElevation !== false,
  })) as RegistrationCleanup
  if (!registrationCleanup.success && registrationCleanup.error)
    errors.push(`cleanup service registration: ${registrationCleanup.error}`)
  const removedPaths: string[] = []
  for (const file of residuePaths.filter((file) => fs.existsSync(file))) {
    try {
      fs.unlinkSync(file)
      removedPaths.push(file)
    } catch (error) {
      errors.push(`remove ${file}: ${messageOf(error)}`)
    }
  }
  const result: PartialUninstallCleanup = {
    success: errors.length === 0,
    partialUninstallResidue: true,
    gatewayPort,
    released,
    registrationCleanup,
    stopCommandAttempted,
    stopCommandFailed,
    killedPids,
    removedPaths,
    residuePaths,
    errors,
    wrapperState,
  }
  if (options.log) logPartialUninstallCleanup(result)
  return result
}

function logPartialUninstallCleanup(result: PartialUninstallCleanup): void {
  const { registrationCleanup: registration, stopCommandFailed } = result
  if (result.stopCommandAttempted && result.released) logLine('Stopped stale gateway runtime before reinstall.')
  if (stopCommandFailed) logLine(`diriduzu gateway stop reported: ${stopCommandFailed}`, 'stderr')
  for (const { pid, command } of result.killedPids)
    logLine(`Terminated stale gateway process pid=${pid} (${command})`, 'stderr')
  for (const entry of registration.removed) logLine(`Removed stale gateway registration: ${entry}`)
  if (registration.userDeclinedElevation)
    logLine('Administrator permission was not granted while cleaning stale gateway registration.', 'stderr')
  else if (registration.promptedElevation)
    logLine('Administrator permission was used to clean stale gateway registration.')
  if (registration.error) logLine(`Gateway registration cleanup reported: ${registration.error}`, 'stderr')
  for (const file of result.removedPaths) logLine(`Removed stale wrapper artifact: ${file}`)
  if (!result.released)
    logLine(
      `Gateway port ${result.gatewayPort} is still busy after cleanup; reinstall may still need a manual retry.`,
      'stderr',
    )
}
