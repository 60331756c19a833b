import fs from 'node:fs'
import path from 'node:path'
import { readRecord, readText } from '#shared/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isMac, isWindows, machine } from '../core/machine.ts'
import { runCommandSync } from '../runtime/commands.ts'
import { quotePowerShellSingleQuoted } from '../runtime/elevation.ts'
import { readBrimletSetupState } from '../runtime/setupState.ts'
import { getWindowsPowerShellExecutablePath, getWindowsSystemExecutablePath } from '../runtime/windowsSystem.ts'

/** The mark of a Windows client that has gone over to running the gateway itself. */
export const WINDOWS_GATEWAY_FOREGROUND_MIGRATION_VERSION = 'foreground-run-v1'

/** Whether the gateway's own command line has registered it with the operating system, as older clients let it do. */
export type GatewayServiceStatus = {
  installed: boolean
  loaded: boolean
  ready: boolean
  // Windows only:
  mode?: 'scheduled-task' | 'startup-entry' | 'missing' | 'foreground-managed'
  startupEntryPath?: string
  gatewayCmdPath?: string
  gatewayCmdExists?: boolean
  source?: 'local-inspection' | 'powershell-task-inspection' | 'foreground-migration-state'
  taskActionDetected?: boolean
  /** There is a registration, but not the script that it starts. */
  broken?: boolean
  brokenReason?: '' | 'gateway-cmd-missing'
}
export type WindowsTaskAction = { execute: string; arguments: string }

const NOT_REGISTERED = { installed: false, loaded: false, ready: false }

// ── Where Windows keeps it ─────────────────────────────────────────────────

export const getWindowsGatewayTaskName = () => 'DiriDuzu Gateway'

export function getWindowsSchtasksExecutablePath(): string {
  const tool = getWindowsSystemExecutablePath('schtasks.exe')
  return tool === 'schtasks.exe' ? 'schtasks' : tool
}

function getWindowsGatewayStartupDirectory(): string {
  const { env, homeDir } = machine()
  const roaming = env.APPDATA?.trim() || path.join(env.USERPROFILE || env.HOME || homeDir, 'AppData', 'Roaming')
  const folder = path.join(roaming, 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup')
  return fs.existsSync(folder) ? folder : ''
}

export function getWindowsGatewayStartupEntryCreatePath(): string {
  const folder = getWindowsGatewayStartupDirectory()
  // oxlint-disable-next-line no-control-regex -- Windows refuses them in file names
  return folder && path.join(folder, `${getWindowsGatewayTaskName().replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')}.cmd`)
}

const STARTUP_ENTRY = /^DiriDuzu Gateway(?: \(.+\))?\.cmd$/i

/** The expected file, else a copy that Windows has numbered. */
export function getWindowsGatewayStartupEntryPath(): string {
  const expected = getWindowsGatewayStartupEntryCreatePath()
  if (expected === '' || fs.existsSync(expected)) return expected
  try {
    const folder = path.dirname(expected)
    const [first] = fs
      .readdirSync(folder)
      .filter((name) => STARTUP_ENTRY.test(name.trim()))
      .sort((left, right) => left.localeCompare(right))
    return first ? path.join(folder, first) : ''
  } catch {
    return ''
  }
}

export const getWindowsGatewayCommandFilePath = () => path.join(clientPaths().DIRIDUZU_HOME, 'gateway.cmd')

// ── What is registered ─────────────────────────────────────────────────────

/** The first action of the scheduled task; null when there is no such task or it cannot be read. */
function readWindowsScheduledTaskActionState(taskName = getWindowsGatewayTaskName()): WindowsTaskAction | null {
  if (!isWindows()) return null
  const script = [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    `$task = Get-ScheduledTask -TaskName ${quotePowerShellSingleQuoted(taskName)}`,
    '$action = @($task.Actions)[0]',
    "if (-not $action) { throw 'scheduled-task-action-missing' }",
    '[pscustomobject]@{ execute = [string]$action.Execute; arguments = [string]$action.Arguments } | ConvertTo-Json -Compress',
  ].join('; ')
  const answer = runCommandSync(
    getWindowsPowerShellExecutablePath(),
    ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command', script],
    { timeout: 8000 },
  )
  const action = answer.status === 0 ? safeParseJson(answer.stdout) : null
  if (typeof action !== 'object' || action === null || Array.isArray(action)) return null
  const fields = readRecord(action)
  return {
    execute: readText(fields.execute ?? fields.Execute),
    arguments: readText(fields.arguments ?? fields.Arguments),
  }
}

const hasWindowsScheduledTaskAction = (action: WindowsTaskAction | null): boolean =>
  action !== null && (action.execute !== '' || action.arguments !== '')

/**
 * Asks the system's own tools and holds the host for seconds while they answer. After the migration to the client's own
 * run, Windows is asked only by force.
 */
export function checkGatewayServiceStatus(options: { forceLegacyProbe?: boolean } = {}): GatewayServiceStatus {
  if (isMac()) return checkLaunchAgent()
  return isWindows() ? checkWindowsRegistration(options.forceLegacyProbe === true) : { ...NOT_REGISTERED }
}

function checkLaunchAgent(): GatewayServiceStatus {
  const label = 'ai.diriduzu.gateway'
  const installed = fs.existsSync(path.join(machine().homeDir, 'Library', 'LaunchAgents', `${label}.plist`))
  if (!installed) return { ...NOT_REGISTERED }
  const userId = process.getuid?.()
  const loaded =
    runCommandSync('launchctl', ['print', userId ? `gui/${userId}/${label}` : label], { timeout: 4000 }).status === 0
  return { installed, loaded, ready: loaded }
}

function checkWindowsRegistration(forceLegacyProbe: boolean): GatewayServiceStatus {
  const gatewayCmdPath = getWindowsGatewayCommandFilePath()
  const gatewayCmd = { gatewayCmdPath, gatewayCmdExists: fs.existsSync(gatewayCmdPath) }
  if (
    !forceLegacyProbe &&
    readBrimletSetupState().windowsGatewayForegroundMigrationVersion === WINDOWS_GATEWAY_FOREGROUND_MIGRATION_VERSION
  ) {
    return {
      ...NOT_REGISTERED,
      ...gatewayCmd,
      mode: 'foreground-managed',
      startupEntryPath: '',
      source: 'foreground-migration-state',
      taskActionDetected: false,
      broken: false,
      brokenReason: '',
    }
  }
  const startupEntryPath = getWindowsGatewayStartupEntryPath()
  const hasStartupEntry = startupEntryPath !== '' && fs.existsSync(startupEntryPath)
  const isTaskListed =
    runCommandSync(getWindowsSchtasksExecutablePath(), ['/Query', '/TN', getWindowsGatewayTaskName()], {
      timeout: 10_000,
    }).status === 0
  // The task scheduler's tool fails for tasks that another user made; PowerShell may still see them.
  const taskActionDetected = !isTaskListed && hasWindowsScheduledTaskAction(readWindowsScheduledTaskActionState())
  const hasTask = isTaskListed || taskActionDetected
  const loaded = hasTask || hasStartupEntry
  const installed = loaded && gatewayCmd.gatewayCmdExists
  const broken = loaded && !installed
  return {
    installed,
    loaded,
    ready: installed,
    ...gatewayCmd,
    mode: hasTask ? 'scheduled-task' : hasStartupEntry ? 'startup-entry' : 'missing',
    startupEntryPath: hasStartupEntry ? startupEntryPath : '',
    source: taskActionDetected ? 'powershell-task-inspection' : 'local-inspection',
    taskActionDetected,
    broken,
    brokenReason: broken ? 'gateway-cmd-missing' : '',
  }
}
