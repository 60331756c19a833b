import fs from 'node:fs'
import path from 'node:path'
import { ensureRuntimeAgentsList, loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { memberOf, textOf, textsOf } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID, ensureBrimletHome } from '../core/clientHome.ts'
import { appendLauncherLogFile, type LogStream } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { runStrictManagedDiriDuzu } from './commands.ts'

/** Bytes that stand in an index's database, or in its log, once the gateway has built the index. */
export const DIRIDUZU_MEMORY_INDEX_META_MARKER = 'memory_index_meta_v1'
export const DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_TIMEOUT_MS = 12 * 60_000
export const DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_DELAY_MS = 15_000
export const WINDOWS_DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_DELAY_MS = 60_000
const LONGEST_DELAY_MS = 2 ** 31 - 1
const SCAN_BYTES = 1024 * 1024
const DEFAULT_REASON = 'dashboard-enter'

type AgentEntry = {
  initialized?: boolean
  fingerprint?: string
  lastStatus?: 'running' | 'failed' | 'success' | 'missing-meta'
  lastAttemptAt?: string
  lastSuccessAt?: string
  lastError?: string
  checkedAt?: string
}
type BootstrapState = { agents: Record<string, AgentEntry> }

const log = (text: string, type: LogStream = 'stdout') =>
  appendLauncherLogFile(type, `[memory-index-bootstrap] ${text}\n`)
const timestamp = () => new Date(machine().now()).toISOString()

export const normalizeMemoryIndexAgentIds = (ids: unknown): string[] => [
  ...new Set(textsOf(Array.isArray(ids) ? ids : [ids])),
]

// ── What is known of each agent's index ────────────────────────────────────

export const resolveMemoryIndexDbPath = (agentId: string) =>
  path.join(clientPaths().DIRIDUZU_HOME, 'memory', `${agentId.trim() || DEFAULT_MAIN_AGENT_ID}.sqlite`)
const indexFilesOf = (agentId: string) => [
  resolveMemoryIndexDbPath(agentId),
  `${resolveMemoryIndexDbPath(agentId)}-wal`,
]

export const resolveMemoryIndexDbFingerprint = (agentId: string) =>
  indexFilesOf(agentId)
    .map((file) => {
      try {
        const { size, mtimeMs } = fs.statSync(file)
        return `${path.basename(file)}:${size}:${Math.trunc(mtimeMs)}`
      } catch {
        return `${path.basename(file)}:missing`
      }
    })
    .join('|')

export function loadMemoryIndexBootstrapState(): BootstrapState {
  const agents = memberOf(readJsonFileSafe(clientPaths().BRIMLET_MEMORY_INDEX_BOOTSTRAP_STATE_PATH, {}), 'agents')
  return {
    agents: Object.fromEntries(
      Object.entries(isPlainObject(agents) ? agents : {}).filter(([, entry]) => isPlainObject(entry)),
    ) as BootstrapState['agents'],
  }
}

export function saveMemoryIndexBootstrapState({ agents }: BootstrapState): void {
  ensureBrimletHome()
  writeJsonFileWithTrailingNewline(clientPaths().BRIMLET_MEMORY_INDEX_BOOTSTRAP_STATE_PATH, {
    version: 1,
    updatedAt: timestamp(),
    agents,
  })
}

/** Reads a file piece by piece. What a piece ends with is searched again with the next: the marker may straddle the border. */
export function fileContainsMemoryIndexMetaMarker(file: string): boolean {
  const marker = Buffer.from(DIRIDUZU_MEMORY_INDEX_META_MARKER)
  const overlap = marker.length - 1
  let handle: number | undefined
  try {
    handle = fs.openSync(file, 'r')
    const window = Buffer.alloc(overlap + SCAN_BYTES)
    let kept = 0
    for (;;) {
      const read = fs.readSync(handle, window, kept, SCAN_BYTES, null)
      if (read === 0) return false
      const filled = window.subarray(0, kept + read)
      if (filled.includes(marker)) return true
      kept = Math.min(overlap, filled.length)
      window.copyWithin(0, filled.length - kept, filled.length)
    }
  } catch {
    return false
  } finally {
    if (handle !== undefined) fs.closeSync(handle)
  }
}

const holdsBuiltIndex = (agentId: string) => indexFilesOf(agentId).some(fileContainsMemoryIndexMetaMarker)

export function memoryIndexAgentLooksInitialized(agentId: string, state: BootstrapState): boolean {
  const fingerprint = resolveMemoryIndexDbFingerprint(agentId)
  const known = state.agents[agentId]
  if (known?.initialized === true && known.fingerprint === fingerprint) return true
  if (!holdsBuiltIndex(agentId)) return false
  const { agents } = loadMemoryIndexBootstrapState()
  saveMemoryIndexBootstrapState({
    agents: { ...agents, [agentId]: { initialized: true, fingerprint, checkedAt: timestamp() } },
  })
  return true
}

export const listConfiguredMemoryIndexAgentIds = () =>
  normalizeMemoryIndexAgentIds([
    DEFAULT_MAIN_AGENT_ID,
    ...ensureRuntimeAgentsList(loadDiriDuzuRuntimeConfig()).agents.list.map((agent) => memberOf(agent, 'id')),
  ])

export function resolveMissingMemoryIndexAgentIds(agentIds: string[] = []): string[] {
  const state = loadMemoryIndexBootstrapState()
  return (agentIds.length > 0 ? agentIds : listConfiguredMemoryIndexAgentIds()).filter(
    (id) => !memoryIndexAgentLooksInitialized(id, state),
  )
}

function updateEntries(agentIds: string[], describe: (agentId: string) => AgentEntry): void {
  const { agents } = loadMemoryIndexBootstrapState()
  const changed = agentIds.map((id) => [
    id,
    { ...agents[id], fingerprint: resolveMemoryIndexDbFingerprint(id), ...describe(id) },
  ])
  saveMemoryIndexBootstrapState({ agents: { ...agents, ...Object.fromEntries(changed) } })
}

export const markMemoryIndexBootstrapAttempt = (agentIds: string[], lastStatus: 'running' | 'failed', error = '') =>
  updateEntries(agentIds, () => ({
    initialized: false,
    lastStatus,
    lastAttemptAt: timestamp(),
    ...(error && { lastError: error.slice(0, 500) }),
  }))

export const refreshMemoryIndexBootstrapSuccessState = (agentIds: string[]) =>
  updateEntries(agentIds, (id) => {
    const initialized = holdsBuiltIndex(id)
    const now = timestamp()
    return {
      initialized,
      checkedAt: now,
      ...(initialized ? { lastStatus: 'success', lastSuccessAt: now } : { lastStatus: 'missing-meta' }),
    }
  })

// ── One run ────────────────────────────────────────────────────────────────

export const runManagedMemoryIndexCommand = (extra: string[] = []) =>
  runStrictManagedDiriDuzu(['memory', 'index', ...extra], {
    label: 'DiriDuzu memory index',
    cwd: clientPaths().DIRIDUZU_HOME,
    timeoutMs: DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_TIMEOUT_MS,
    streamLogs: false,
  })

export const isDiriDuzuAgentOptionUnsupportedError = (error: unknown) =>
  /unknown option|unknown argument|unexpected argument|unrecognized option|unrecognized arguments/i.test(
    messageOf(error),
  )

async function indexAgents(agentIds: string[], reason: string): Promise<void> {
  for (const id of agentIds) {
    try {
      await runManagedMemoryIndexCommand(['--agent', id])
    } catch (error) {
      if (!isDiriDuzuAgentOptionUnsupportedError(error)) throw error
      log(`--agent unsupported, falling back to full index reason=${reason}`)
      await runManagedMemoryIndexCommand()
      return
    }
  }
}

export type BootstrapRun = { success: boolean; skipped: boolean; reason: string; agentIds: string[]; error?: string }

/** Has the gateway build the indexes that are missing. */
export async function runMemoryIndexBootstrapNow(
  options: { reason?: unknown; agentIds?: unknown; full?: boolean } = {},
): Promise<BootstrapRun> {
  const reason = textOf(options.reason) || DEFAULT_REASON
  const wanted = normalizeMemoryIndexAgentIds(options.agentIds)
  const agentIds = resolveMissingMemoryIndexAgentIds(wanted)
  if (agentIds.length === 0) {
    log(`skip reason=${reason} all-ready`)
    return { success: true, skipped: true, reason, agentIds }
  }
  const full = wanted.length === 0 || options.full === true
  log(`start reason=${reason} mode=${full ? 'full' : 'agent'} agents=${agentIds.join(',')}`)
  markMemoryIndexBootstrapAttempt(agentIds, 'running')
  try {
    if (full) await runManagedMemoryIndexCommand()
    else await indexAgents(agentIds, reason)
  } catch (failure) {
    const error = messageOf(failure)
    markMemoryIndexBootstrapAttempt(agentIds, 'failed', error)
    log(`failed reason=${reason} agents=${agentIds.join(',')} error=${error}`, 'stderr')
    return { success: false, skipped: false, reason, agentIds, error }
  }
  refreshMemoryIndexBootstrapSuccessState(agentIds)
  log(`completed reason=${reason} agents=${agentIds.join(',')}`)
  return { success: true, skipped: false, reason, agentIds }
}

// ── The queue ──────────────────────────────────────────────────────────────

const queue = {
  allAgents: false,
  agentIds: new Set<string>(),
  timer: undefined as { handle: NodeJS.Timeout; dueAt: number } | undefined,
  drain: undefined as Promise<void> | undefined,
}

async function drainQueue(reason: string): Promise<void> {
  try {
    while (queue.allAgents || queue.agentIds.size > 0) {
      const full = queue.allAgents
      const agentIds = full ? [] : [...queue.agentIds]
      queue.allAgents = false
      queue.agentIds.clear()
      await runMemoryIndexBootstrapNow({ reason, agentIds, full })
    }
  } finally {
    queue.drain = undefined
  }
}

/** One run at a time; what is asked for meanwhile follows at once. */
export function drainMemoryIndexBootstrapQueue(reason: string): Promise<void> {
  // Begins a moment later, so that a drain with nothing to do cannot end before it is noted.
  return (queue.drain ??= Promise.resolve().then(() => drainQueue(reason)))
}

/** Queues a run for later. The earliest due time wins; a later request only adds its agents. */
export function scheduleMemoryIndexBootstrap(
  options: { reason?: unknown; agentIds?: unknown; delayMs?: unknown } = {},
) {
  const reason = textOf(options.reason) || DEFAULT_REASON
  const agentIds = normalizeMemoryIndexAgentIds(options.agentIds)
  const allAgents = agentIds.length === 0
  if (allAgents) queue.allAgents = true
  for (const id of agentIds) queue.agentIds.add(id)

  const usual = isWindows()
    ? WINDOWS_DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_DELAY_MS
    : DIRIDUZU_MEMORY_INDEX_BOOTSTRAP_DELAY_MS
  const delayMs = Math.min(Math.max(0, Number(options.delayMs ?? usual) || 0), LONGEST_DELAY_MS)
  const dueAt = machine().steadyNow() + delayMs
  if (queue.timer && dueAt < queue.timer.dueAt) {
    clearTimeout(queue.timer.handle)
    queue.timer = undefined
  }
  if (!queue.timer && !queue.drain) {
    const handle = setTimeout(() => {
      queue.timer = undefined
      drainMemoryIndexBootstrapQueue(reason).catch((error: unknown) =>
        log(`queue crashed error=${messageOf(error)}`, 'stderr'),
      )
    }, delayMs)
    handle.unref()
    queue.timer = { handle, dueAt }
  }
  return { success: true as const, scheduled: true, reason, delayMs, allAgents, agentIds }
}
