import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { textOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { patientlySync } from '../core/heldFiles.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { waitForTcpPort } from './probes.ts'
import { isGatewayProcess } from './processDiscovery.ts'
import { pollUntil, positiveOr } from '../core/wait.ts'
import { isPidAliveSync, parsePid } from './windowsProcess.ts'

export const WINDOWS_GATEWAY_LOCK_RELEASE_TIMEOUT_MS = 12_000
const LOCK_POLL_MS = 250
const LOCK_STALE_AGE_MS = 4000
const BUSY_PORT_PROBE_MS = 250

export type GatewayLockState = {
  lockPath: string
  configPath: string
  exists: boolean
  pid: number | null
  createdAt: string
  payloadConfigPath: string
  raw: string
  error: string
}
export type LockRelease = { released: boolean; removedStale: boolean; state: GatewayLockState; skipped?: true }

/** The gateway names its lock after the text of its configuration path, so that text is not changed in any way. */
export function resolveWindowsGatewayLockInfo(env: Variables = {}): { configPath: string; lockPath: string } {
  const { DIRIDUZU_CONFIG_PATH, DUZUDBOT_CONFIG_PATH } = buildEnv(env)
  const named = textOf(DIRIDUZU_CONFIG_PATH || DUZUDBOT_CONFIG_PATH) || clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH
  const configPath = path.isAbsolute(named) ? named : path.resolve(machine().workDir, named)
  const mark = createHash('sha256').update(configPath, 'utf8').digest('hex').slice(0, 8)
  return { configPath, lockPath: path.join(machine().tmpDir, 'diriduzu', `gateway.${mark}.lock`) }
}

export function readWindowsGatewayLockState(env: Variables = {}): GatewayLockState {
  const state: GatewayLockState = {
    ...resolveWindowsGatewayLockInfo(env),
    exists: false,
    pid: null,
    createdAt: '',
    payloadConfigPath: '',
    raw: '',
    error: '',
  }
  try {
    state.exists = fs.existsSync(state.lockPath)
    if (!state.exists) return state
    state.raw = patientlySync(() => fs.readFileSync(state.lockPath, 'utf8'))
    const content = safeParseJson(state.raw)
    if (!isPlainObject(content)) return state
    const pid = parsePid(content.pid)
    state.pid = pid !== null && pid > 0 ? pid : null
    state.createdAt = textOf(content.createdAt)
    state.payloadConfigPath = textOf(content.configPath)
  } catch (error) {
    // Deleted by the gateway between the look and the reading: it is released.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') state.exists = false
    else state.error = messageOf(error)
  }
  return state
}

/** Taken from the file itself; infinite when it cannot be told. */
function getWindowsGatewayLockAgeMs(state?: Partial<GatewayLockState>): number {
  try {
    const { mtimeMs } = fs.statSync(state?.lockPath ?? '')
    return mtimeMs > 0 && Number.isFinite(mtimeMs) ? Math.max(0, machine().now() - mtimeMs) : Infinity
  } catch {
    return Infinity
  }
}

function tryRemoveWindowsGatewayLockFile(lockPath = ''): boolean {
  if (lockPath === '') return false
  try {
    fs.rmSync(lockPath, { force: true })
  } catch {
    // Whoever holds it open may let go before the next look.
  }
  return !fs.existsSync(lockPath)
}

/** Age first, then the port, then the owner. A fresh lock is never stale: its gateway may just be starting. */
async function isStale(state: GatewayLockState, port: number, staleAgeMs: number): Promise<boolean> {
  if (!state.exists || getWindowsGatewayLockAgeMs(state) < staleAgeMs) return false
  const isPortBusy = await waitForTcpPort('127.0.0.1', port, BUSY_PORT_PROBE_MS)
  if (state.pid === null) return !isPortBusy
  if (!isPidAliveSync(state.pid)) return true
  // A slow system tells nothing of a gateway that is just starting, and has no port yet.
  return !isPortBusy && isGatewayProcess(state.pid, port) === false
}

/** What the child's environment says, else the configured port. */
function resolveLockPort(env: Variables): number {
  const { DIRIDUZU_GATEWAY_PORT, DUZUDBOT_GATEWAY_PORT } = buildEnv(env)
  const named = Number(textOf(DIRIDUZU_GATEWAY_PORT || DUZUDBOT_GATEWAY_PORT))
  return named > 0 ? named : resolveGatewayConnectionInfo().port
}

export type LockWait = { timeoutMs?: number; intervalMs?: number; staleAgeMs?: number }

/** Waits until no gateway holds the lock, and deletes one that was left behind. */
export async function waitForWindowsGatewayLockRelease(
  env: Variables = {},
  options: LockWait = {},
): Promise<LockRelease> {
  if (!isWindows())
    return { released: true, skipped: true, removedStale: false, state: readWindowsGatewayLockState(env) }
  const staleAgeMs = positiveOr(options.staleAgeMs, LOCK_STALE_AGE_MS)
  const port = resolveLockPort(env)
  let removedStale = false
  const look = async () => {
    const state = readWindowsGatewayLockState(env)
    if (!(await isStale(state, port, staleAgeMs))) return state
    removedStale = tryRemoveWindowsGatewayLockFile(state.lockPath) || removedStale
    return readWindowsGatewayLockState(env)
  }
  const { good, answer } = await pollUntil(look, ({ exists }) => !exists, {
    timeoutMs: positiveOr(options.timeoutMs, WINDOWS_GATEWAY_LOCK_RELEASE_TIMEOUT_MS),
    intervalMs: positiveOr(options.intervalMs, LOCK_POLL_MS),
  })
  return { released: good, removedStale, state: answer }
}
