import { isWindows, machine } from '../core/machine.ts'
import { isProcessAlive } from '../core/processes.ts'
import { messageOf } from '../core/failures.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import type { Variables } from '../runtime/environment.ts'
import { getWindowsSystemExecutablePath } from '../runtime/windowsSystem.ts'
import { pollUntil, positiveOr } from '../core/wait.ts'

/** A whole number as a value from outside spells it; null when it is none. */
export function parsePid(value: unknown): number | null {
  const text = String(value ?? '').trim()
  return /^[+-]?\d+$/.test(text) ? Number.parseInt(text, 10) : null
}

export const isPidAliveSync = (value: unknown): boolean => isProcessAlive(parsePid(value) ?? 0)

export async function waitForWindowsPidExit(
  value: unknown,
  timeoutMs = 5000,
  intervalMs = 250,
): Promise<{ exited: boolean; pid: number | null }> {
  const pid = parsePid(value)
  return {
    exited: (
      await pollUntil(
        () => isPidAliveSync(pid),
        (alive) => !alive,
        { timeoutMs, intervalMs },
      )
    ).good,
    pid,
  }
}

const NOT_FOUND =
  /no running instance|not found|does not exist|not exist|cannot find|找不到|不存在|没有运行的任务|没有正在运行的任务|没有找到/i

/** What the system's tools say, in English or Chinese, when a process or task is already gone. */
export const matchesWindowsProcessNotFound = (errorText = ''): boolean => NOT_FOUND.test(errorText)

export type TreeTermination = {
  success: boolean
  skipped: boolean
  pid: number | null
  exited: boolean
  error: string
  alreadyExited?: true
}

/** Ends a process with all its children, as only Windows needs it. */
export async function terminateWindowsProcessTree(
  value: unknown,
  options: { env?: Variables; timeoutMs?: number } = {},
): Promise<TreeTermination> {
  const pid = parsePid(value)
  if (!isWindows() || pid === null || pid <= 0)
    return { success: false, skipped: true, pid, exited: false, error: 'invalid-pid' }
  if (!isPidAliveSync(pid)) return { success: true, skipped: true, pid, exited: true, error: '', alreadyExited: true }
  const timeoutMs = positiveOr(options.timeoutMs, 7000)
  let error = ''
  try {
    await runCommandNoSudo(getWindowsSystemExecutablePath('taskkill.exe'), ['/PID', String(pid), '/T', '/F'], {
      cwd: machine().homeDir,
      timeoutMs,
      ...(options.env ? { env: options.env } : {}),
    })
  } catch (failure) {
    error = messageOf(failure, 'taskkill failed')
  }
  const { exited } = await waitForWindowsPidExit(pid, Math.min(4000, Math.max(1000, timeoutMs)))
  const success = exited || matchesWindowsProcessNotFound(error)
  return { success, skipped: false, pid, exited: success, error: exited ? '' : error }
}
