import path from 'node:path'
import { quotePowerShellSingleQuoted } from '../runtime/elevation.ts'
import { getWindowsSystemExecutablePath, getWindowsSystemRoot } from '../runtime/windowsSystem.ts'
import { getWindowsGatewayTaskName } from './serviceStatus.ts'

const TASK_CACHE_KEY = 'HKLM:\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Schedule\\TaskCache'
const ADMINISTRATORS = '*S-1-5-32-544:F'

/**
 * Removes a scheduled task that the system's own commands cannot delete, with its file and its traces in the registry.
 * For an elevated PowerShell. A step that fails is noted, and the next one runs.
 */
export function buildWindowsGatewayScheduledTaskForceCleanupScript(options: { taskName?: string } = {}): string {
  const quoted = quotePowerShellSingleQuoted
  const taskName = options.taskName?.trim() || getWindowsGatewayTaskName()
  return `
$ErrorActionPreference = 'Continue'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$taskName = ${quoted(taskName)}
$taskFile = ${quoted(path.win32.join(getWindowsSystemRoot(), 'System32', 'Tasks', taskName))}
$cacheKey = ${quoted(TASK_CACHE_KEY)}
$removed = New-Object System.Collections.ArrayList
$failures = New-Object System.Collections.ArrayList
$taskId = ''
$taskStillPresent = $false
function Add-Failure($label, $record) { [void]$failures.Add($label + ': ' + $record.Exception.Message) }

try {
  if (Get-ScheduledTask -TaskName $taskName -ErrorAction SilentlyContinue) {
    try { Stop-ScheduledTask -TaskName $taskName -ErrorAction Stop } catch {}
    try { Disable-ScheduledTask -TaskName $taskName -ErrorAction Stop | Out-Null } catch {}
    try {
      Unregister-ScheduledTask -TaskName $taskName -Confirm:$false -ErrorAction Stop
      [void]$removed.Add('task:' + $taskName)
    } catch { Add-Failure 'unregister-task' $_ }
  }
} catch { Add-Failure 'scheduled-task-check' $_ }

$treeKey = $cacheKey + '\\Tree\\' + $taskName
try {
  if (Test-Path -LiteralPath $treeKey) { $taskId = [string](Get-ItemProperty -LiteralPath $treeKey -Name Id -ErrorAction Stop).Id }
} catch { Add-Failure 'taskcache-read' $_ }

try {
  if (Test-Path -LiteralPath $taskFile -ErrorAction Stop) {
    try { & ${quoted(getWindowsSystemExecutablePath('takeown.exe'))} /F $taskFile /A 2>&1 | Out-Null } catch {}
    try { & ${quoted(getWindowsSystemExecutablePath('icacls.exe'))} $taskFile /grant ${quoted(ADMINISTRATORS)} /C 2>&1 | Out-Null } catch {}
    try {
      Remove-Item -LiteralPath $taskFile -Force -ErrorAction Stop
      [void]$removed.Add('file:' + $taskFile)
    } catch { Add-Failure 'taskfile-remove' $_ }
  }
} catch { Add-Failure 'taskfile-check' $_ }

function Remove-Key($key, $label) {
  try {
    if (Test-Path -LiteralPath $key) {
      Remove-Item -LiteralPath $key -Recurse -Force -ErrorAction Stop
      [void]$removed.Add('reg:' + $key)
    }
  } catch { Add-Failure $label $_ }
}
Remove-Key $treeKey 'taskcache-tree-remove'
if ($taskId.Trim() -ne '') {
  foreach ($section in 'Tasks', 'Logon', 'Plain', 'Boot', 'Maintenance') {
    Remove-Key ($cacheKey + '\\' + $section + '\\' + $taskId) ($section + '-remove')
  }
}

try { $taskStillPresent = [bool](Get-ScheduledTask -TaskName $taskName -ErrorAction SilentlyContinue) } catch {}
[pscustomobject]@{ removed = @($removed); errors = @($failures); taskId = $taskId; taskStillPresent = $taskStillPresent } | ConvertTo-Json -Compress
`.trim()
}

/** As PowerShell's "-EncodedCommand" takes a script: no quoting can break it. */
export const encodeWindowsPowerShellCommand = (script: string): string =>
  Buffer.from(script, 'utf16le').toString('base64')
