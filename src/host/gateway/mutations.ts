/*
 * Sends writes to a running gateway over its control connection and settles what became of them
 * when the answer is lost. requestGatewayMutationRpc repeats a request while the connection is not
 * usable. applyDiriDuzuRuntimeConfigViaGateway builds on it: it takes or fetches a base hash,
 * sends the configuration and, if the outcome is unknown, polls the local configuration until it
 * matches what was sent. Flags on the error, saying whether a request went out and whether its
 * outcome is known, steer the choice between retry, read-back and fallback.
 */
import { isRecord, readRecord, type UnknownRecord } from '#shared/values.ts'
import {
  findAgentConfigEntry,
  loadDiriDuzuRuntimeConfig,
  prepareDiriDuzuRuntimeConfigForSave,
} from '../config/runtimeConfig.ts'
import { textOf, type RuntimeConfig } from '../config/values.ts'
import type { LogStream } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { cloneJsonObject, isPlainObject } from '../core/stateFiles.ts'
import {
  cloneGatewayControlRpcError,
  decorateGatewayControlRpcError,
  GatewayControlRpcError,
  isExpectedGatewayServiceRestartError,
  isGatewayRpcMethodUnavailableError,
  isGatewayRpcOutcomeUnknownError,
  isTransientGatewayControlError,
  requestGatewayControlRpc,
} from './controlConnection.ts'
import { logToFile, yesNo } from './fileLog.ts'
import { waitForGatewayControlRpcReadyAfterRestart, type GatewayReadyResult } from './readiness.ts'
import { pollUntil, positiveOr, sleep } from '../core/wait.ts'

export const GATEWAY_MUTATION_CONNECT_WAIT_TIMEOUT_MS = 60_000
export const GATEWAY_MUTATION_CONNECT_ATTEMPT_TIMEOUT_MS = 15_000
/**
 * Lower bound for the whole wait and for one attempt. A connectWaitTimeoutMs of 200 is therefore
 * raised to 1000.
 */
const SHORTEST_ATTEMPT_MS = 1000

const log = (text: string, type?: LogStream) => logToFile(`[gateway-rpc] ${text}`, type)

/**
 * Callers can lengthen these limits but not shorten them: with a minimum of 30000, asking for 5000
 * gives 30000 and asking for 90000 gives 90000.
 */
const atLeast = (minimum: number, requested: unknown) => Math.max(minimum, positiveOr(requested, 0))
export const resolveGatewayWriteRpcTimeoutMs = (requestedMs?: unknown): number =>
  atLeast(isWindows() ? 60_000 : 30_000, requestedMs)
export const resolveGatewayMutationReconcileTimeoutMs = (requestedMs?: unknown): number =>
  atLeast(isWindows() ? 15_000 : 5000, requestedMs)

// ── Writes that wait for the gateway ───────────────────────────────────────

export type MutationOptions = {
  /** How long the write waits for a usable connection in all. */
  connectWaitTimeoutMs?: number
  /**
   * Limit for connecting in one attempt, cut further when less of the whole wait is left.
   */
  connectTimeoutMs?: number
  /**
   * Handed to each request as it is. The whole wait is checked only between attempts, so a slow
   * answer can end the call later than connectWaitTimeoutMs.
   */
  timeoutMs?: number
  /** Only for requests that may run twice without harm. */
  retryOnOutcomeUnknown?: boolean
}

/**
 * Being transient is not enough: the request must also have stayed unsent, have a known outcome,
 * or be one the caller allows to run twice. The flags are compared with false, so a missing flag
 * proves nothing and does not permit a repeat.
 */
const isRetryable = (error: GatewayControlRpcError, retryOnOutcomeUnknown: boolean) =>
  isTransientGatewayControlError(error) &&
  (error.rpcRequestSent === false ||
    error.rpcOutcomeUnknown === false ||
    (retryOnOutcomeUnknown && isGatewayRpcOutcomeUnknownError(error)))

/**
 * A delay named by the error wins, kept between 100 and 2000 ms. Otherwise the pause grows with
 * the attempts: 250, 500, 750 and so on, reaching its cap of 1500 at the sixth.
 */
const resolveRetryDelayMs = (error: GatewayControlRpcError, attempts: number) =>
  typeof error.retryAfterMs === 'number'
    ? Math.min(2000, Math.max(100, error.retryAfterMs))
    : Math.min(1500, 250 * attempts)

/** A request that outlasts a restarting gateway: it is repeated only when it surely had no effect. */
export async function requestGatewayMutationRpc(
  method: string,
  params: unknown = {},
  options: MutationOptions = {},
): Promise<unknown> {
  const waitMs = Math.max(
    SHORTEST_ATTEMPT_MS,
    positiveOr(options.connectWaitTimeoutMs, GATEWAY_MUTATION_CONNECT_WAIT_TIMEOUT_MS),
  )
  const attemptMs = Math.max(
    SHORTEST_ATTEMPT_MS,
    positiveOr(options.connectTimeoutMs, GATEWAY_MUTATION_CONNECT_ATTEMPT_TIMEOUT_MS),
  )
  const startedAt = machine().steadyNow()
  const elapsed = () => machine().steadyNow() - startedAt
  let lastError: GatewayControlRpcError | undefined
  // With the default wait of 60000 ms no attempt starts after 59000 ms. If the wait is at its
  // minimum of 1000 ms, the loop can end before its first attempt, and then there is no lastError.
  for (let attempts = 1; waitMs - elapsed() >= SHORTEST_ATTEMPT_MS; attempts++) {
    const remainingMs = waitMs - elapsed()
    try {
      const payload = await requestGatewayControlRpc(method, params, {
        connectTimeoutMs: Math.min(attemptMs, remainingMs),
        timeoutMs: options.timeoutMs,
      })
      if (lastError) log(`mutation ready operation=${method} attempts=${attempts} elapsedMs=${elapsed()}`)
      return payload
    } catch (error) {
      const failure = error as GatewayControlRpcError
      // Other failures leave at once with their flags, because the callers read those to choose
      // between reading back and falling back.
      if (!isRetryable(failure, options.retryOnOutcomeUnknown === true)) throw failure
      // Only the first failure is logged, so a long restart does not add a line for each attempt.
      if (!lastError)
        log(
          `mutation waiting for control connection operation=${method} timeoutMs=${waitMs} firstError=${messageOf(failure)}`,
        )
      lastError = failure
      await sleep(Math.min(resolveRetryDelayMs(failure, attempts), remainingMs))
    }
  }
  // The wait ran out. The flags report the write as unsent with a known outcome, so the caller has
  // nothing to reconcile.
  const error = cloneGatewayControlRpcError(
    lastError ?? new Error(`Gateway 控制连接未在 ${Math.round(waitMs / 1000)} 秒内就绪`),
    {
      method,
      requestSent: false,
      outcomeUnknown: false,
      mutationRequestSent: false,
    },
  )
  // A code that the last error already carries is kept, since it says more than the general
  // timeout.
  error.code ||= 'GATEWAY_MUTATION_CONNECT_TIMEOUT'
  throw error
}

/** Whether a failed write may now be done another way. Never when it may have had its effect, nor while the gateway is only away. */
export function canUseLegacyGatewayMutationFallback(error: unknown): boolean {
  // A method the gateway does not offer cannot have run, so this case is settled without looking
  // at the flags.
  if (isGatewayRpcMethodUnavailableError(error)) return true
  const { gatewayMutationRequestSent, rpcRequestSent, rpcOutcomeUnknown } = readRecord(error)
  return (
    (gatewayMutationRequestSent === false || rpcRequestSent === false || rpcOutcomeUnknown === false) &&
    !isTransientGatewayControlError(error)
  )
}

/** Written just before a write takes its other way. */
export const logGatewayRpcFallback = (operation: string, error: unknown): void =>
  log(`fallback operation=${operation || '<unknown>'} error=${messageOf(error, 'unknown')}`, 'stderr')

/** Written just before a read takes local files instead. */
export const logGatewayRpcReadFallback = (operation: string, error: unknown): void =>
  log(`local-read-fallback operation=${operation || '<unknown>'} error=${messageOf(error, 'unknown')}`)

// ── Reading back what an uncertain write did ───────────────────────────────

export function sortJsonValueForComparison(value: unknown): unknown {
  // Lists keep their order, because a different order is a real difference; only the objects
  // inside them are sorted.
  if (Array.isArray(value)) return value.map(sortJsonValueForComparison)
  if (!isRecord(value)) return value
  // Sorting makes the later text comparison independent of insertion order: {b: 1, a: [{d: 2, c:
  // 3}]} becomes {a: [{c: 3, d: 2}], b: 1}.
  const keys = Object.keys(value).sort((left, right) => (left < right ? -1 : 1))
  return Object.fromEntries(keys.map((key) => [key, sortJsonValueForComparison(value[key])]))
}

/**
 * Both sides of a comparison must pass through here. Otherwise a field that only the save
 * preparation fills in would look like a change.
 */
export function normalizeDiriDuzuRuntimeConfigForComparison(config: unknown): unknown {
  const prepared = prepareDiriDuzuRuntimeConfigForSave(cloneJsonObject(config))
  if (isPlainObject(prepared.meta)) {
    delete prepared.meta.lastTouchedAt
    delete prepared.meta.lastTouchedVersion
    // A meta that held nothing but the two marks has to go too, or it would differ from a
    // configuration that has no meta at all.
    if (Object.keys(prepared.meta).length === 0) delete prepared.meta
  }
  return sortJsonValueForComparison(prepared)
}

const comparisonTextOf = (config: unknown) => JSON.stringify(normalizeDiriDuzuRuntimeConfigForComparison(config))

/** Equal but for the order of keys, the gateway's time marks and what every save adds anyway. */
export const diriDuzuRuntimeConfigsSemanticallyMatch = (expected: unknown, current: unknown): boolean =>
  comparisonTextOf(expected) === comparisonTextOf(current)

export type FileWait = { timeoutMs?: number; intervalMs?: number }
/**
 * An interval of 10 becomes 50, which keeps the repeated loading from running almost without
 * pause.
 */
const pollingOf = ({ timeoutMs, intervalMs }: FileWait) => ({
  timeoutMs: positiveOr(timeoutMs, 5000),
  intervalMs: Math.max(50, positiveOr(intervalMs, 200)),
})

export async function waitForDiriDuzuRuntimeConfigMatch(
  expected: unknown,
  options: FileWait = {},
): Promise<{ matched: boolean; config: RuntimeConfig; elapsedMs: number }> {
  // Computed once before polling, since the expected side stays the same while the loaded one is
  // normalized anew each time.
  const wanted = comparisonTextOf(expected)
  const { good, answer, elapsedMs } = await pollUntil(
    loadDiriDuzuRuntimeConfig,
    (config) => comparisonTextOf(config) === wanted,
    pollingOf(options),
  )
  // A configuration comes back after a timeout as well, so look at matched before relying on it.
  return { matched: good, config: answer, elapsedMs }
}

/**
 * Without present the entry is expected to exist. A name or avatar that is left out is not
 * compared.
 */
export type AgentEntryExpectation = { present?: boolean; displayName?: string; avatar?: string }

export function agentRuntimeConfigMatches(
  agentId: string,
  { present = true, displayName, avatar }: AgentEntryExpectation = {},
): boolean {
  // A blank id matches nothing, not even with present set to false, so waiting for its removal
  // runs into the timeout.
  if (agentId.trim() === '') return false
  const entry = findAgentConfigEntry(loadDiriDuzuRuntimeConfig(), agentId)
  // Absence is a match only when it was asked for: present false with no entry gives true, while
  // present false with an entry, or present true without one, gives false.
  if (!present || !entry) return !present && !entry
  const identity = readRecord(entry.identity)
  // The display name may stand in the identity or on the entry itself, and one of the two is
  // enough.
  return (
    (!displayName || [identity.name, entry.name].map(textOf).includes(displayName.trim())) &&
    (!avatar || textOf(identity.avatar) === avatar.trim())
  )
}

export async function waitForAgentRuntimeConfigState(
  agentId: string,
  options: AgentEntryExpectation & FileWait = {},
): Promise<{ matched: boolean; elapsedMs: number }> {
  const { good, elapsedMs } = await pollUntil(
    () => agentRuntimeConfigMatches(agentId, options),
    (matches) => matches,
    pollingOf(options),
  )
  return { matched: good, elapsedMs }
}

// ── Applying a configuration ───────────────────────────────────────────────

export type ConfigApplyOptions = {
  /**
   * Applies to the fetch of the hash and to the write separately, each time raised to the
   * platform's minimum.
   */
  timeoutMs?: number
  /** Tells the gateway's log what the change was for. */
  note?: string
  /** The hash under which the configuration was loaded; without one it is fetched now, and what others saved since the load is undone. */
  baseHash?: string
  /**
   * Sent only when it is a finite number, rounded down and not below 0: 1500.7 goes out as 1500,
   * and -5 as 0.
   */
  restartDelayMs?: number
  reconcileTimeoutMs?: number
  /**
   * Used only when the answer was lost to an expected restart; the default is 30 seconds, or 60 on
   * Windows.
   */
  restartReadyTimeoutMs?: number
}
export type GatewayConfigApplyResult = UnknownRecord & {
  gatewayRestartScheduled: boolean
  /**
   * True only when the lost answer was put down to a restart; a normal reply can schedule one but
   * leaves this false.
   */
  gatewayRestartObserved: boolean
  applied?: boolean
  reconciled?: boolean
  outcomeUnknown?: boolean
  gatewayReady?: GatewayReadyResult
}

/** Gives a running gateway its whole new configuration. It refuses one that was made from an older state than `baseHash` tells. */
export async function applyDiriDuzuRuntimeConfigViaGateway(
  config: unknown,
  options: ConfigApplyOptions = {},
): Promise<GatewayConfigApplyResult> {
  if (!isPlainObject(config)) throw new GatewayControlRpcError('Gateway config.apply 内容必须是对象')
  // This prepared form is both sent and looked for afterwards, so the read-back compares with what
  // the gateway received.
  const prepared = prepareDiriDuzuRuntimeConfigForSave(cloneJsonObject(config))
  const timeoutMs = resolveGatewayWriteRpcTimeoutMs(options.timeoutMs)
  // Stands before the try block on purpose: if the hash cannot be fetched, no write has gone out
  // and there is nothing to read back.
  const baseHash = options.baseHash ?? (await readGatewayConfigHash(timeoutMs))
  const note = textOf(options.note)
  const { restartDelayMs } = options
  try {
    // No retryOnOutcomeUnknown here: an apply whose answer was lost is checked against the
    // configuration rather than sent a second time.
    const reply = await requestGatewayMutationRpc(
      'config.apply',
      {
        raw: JSON.stringify(prepared),
        baseHash,
        ...(note === '' ? {} : { note }),
        ...(typeof restartDelayMs === 'number' && Number.isFinite(restartDelayMs)
          ? { restartDelayMs: Math.max(0, Math.floor(restartDelayMs)) }
          : {}),
      },
      { timeoutMs },
    )
    // A reply that is not an object is wrapped, so true becomes {result: true}. The restart fields
    // come after the spread and replace any of the same name in the reply.
    return {
      ...(isRecord(reply) ? reply : { result: reply }),
      gatewayRestartScheduled: Boolean(readRecord(reply).restart),
      gatewayRestartObserved: false,
    }
  } catch (error) {
    const failure = decorateGatewayControlRpcError(error)
    // Anything but a clear false counts as sent, so a missing flag cannot open the way to a second
    // write by other means.
    decorateGatewayControlRpcError(failure, { mutationRequestSent: failure.rpcRequestSent !== false })
    const reconciled = isGatewayRpcOutcomeUnknownError(failure)
      ? await reconcileConfigApply(prepared, failure, options)
      : undefined
    // No match was found in time, so the caller gets the first failure with its unknown outcome.
    if (!reconciled) throw failure
    return reconciled
  }
}

/** Names the state of the gateway's configuration. Read it first, then load, edit and apply. */
export async function readGatewayConfigHash(timeoutMs = resolveGatewayWriteRpcTimeoutMs()): Promise<string> {
  let reply: unknown
  try {
    // Reading changes nothing, so this request may be repeated even if an earlier one arrived.
    reply = await requestGatewayMutationRpc('config.get', {}, { timeoutMs, retryOnOutcomeUnknown: true })
  } catch (error) {
    // Only a read was tried, so the error says that the write itself was not sent, even if
    // config.get was.
    throw decorateGatewayControlRpcError(error, { mutationRequestSent: false })
  }
  const hash = textOf(readRecord(reply).hash)
  if (hash !== '') return hash
  throw decorateGatewayControlRpcError(new GatewayControlRpcError('Gateway config.get 未返回 baseHash'), {
    method: 'config.get',
    requestSent: true,
    outcomeUnknown: false,
    mutationRequestSent: false,
  })
}

/** The gateway writes what it applied to its file before it answers, so the file tells whether a lost write arrived. */
async function reconcileConfigApply(
  prepared: RuntimeConfig,
  failure: GatewayControlRpcError,
  options: ConfigApplyOptions,
): Promise<GatewayConfigApplyResult | undefined> {
  // The match also succeeds if the configuration already looked like this before the write. That
  // is acceptable, as the wanted state is in place either way.
  const { matched, elapsedMs } = await waitForDiriDuzuRuntimeConfigMatch(prepared, {
    timeoutMs: resolveGatewayMutationReconcileTimeoutMs(options.reconcileTimeoutMs),
  })
  if (!matched) return undefined
  const isRestart = isExpectedGatewayServiceRestartError(failure)
  // A gateway that does not come back in time does not undo the result: applied stays true, and
  // gatewayReady carries the bad news.
  const gatewayReady = isRestart
    ? await waitForGatewayControlRpcReadyAfterRestart(
        'config.apply restart',
        positiveOr(options.restartReadyTimeoutMs, isWindows() ? 60_000 : 30_000),
      )
    : undefined
  const readyText = gatewayReady ? yesNo(gatewayReady.success) : '<not-required>'
  log(
    `reconciled operation=config.apply elapsedMs=${elapsedMs} restartObserved=${yesNo(isRestart)} restartReady=${readyText}`,
  )
  return {
    applied: true,
    reconciled: true,
    outcomeUnknown: false,
    gatewayRestartScheduled: isRestart,
    gatewayRestartObserved: isRestart,
    ...(gatewayReady ? { gatewayReady } : {}),
  }
}
