/*
 * Applies the client's rules to the gateway configuration, each rule in a function of its own that
 * edits the given object. Most take a fresh edit helper, reach or create the section they need,
 * write what differs and hand back the helper's `changed` flag. Some rules fill gaps and respect
 * what is there, others force a value, and the provider time-out is a minimum. Two read-only
 * checks tell whether a rule is already met. The functions share constants and small helpers but
 * no state, and none calls another applier.
 */
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import {
  createEdit,
  memberOf,
  readSection,
  recordEntriesOf,
  recordsOf,
  textOf,
  textsOf,
  wholeNumberOf,
  type JsonRecord,
} from './values.ts'

/**
 * The rules under which the client runs the gateway. Each applier writes its keys into the configuration in place
 * and reports `changed`. Those of the save chain must change nothing when they run a second time:
 * otherwise every agent load rewrites the file.
 */
const DEFAULT_DIRIDUZU_TOOLS_PROFILE = 'coding'
/**
 * Added to whatever the configuration already denies; it does not replace that list.
 */
const DEFAULT_DIRIDUZU_TOOLS_DENY_LIST = ['image_generate', 'video_generate']
export const DEFAULT_DIRIDUZU_TOOLS_EXEC_TIMEOUT_SEC = 3600
export const DEFAULT_DIRIDUZU_TOOLS_MEDIA_IMAGE_TIMEOUT_SEC = 240
/**
 * Twelve hours, 43200 seconds, used as a floor for each provider.
 */
const DEFAULT_DIRIDUZU_PROVIDER_MODEL_TIMEOUT_SEC = 12 * 3600
/**
 * Three days in minutes: 4320.
 */
const DIRIDUZU_DIRECT_SESSION_IDLE_RESET_MINUTES = 3 * 24 * 60
const DEFAULT_DIRIDUZU_SUBAGENT_MAX_CONCURRENT = 4
const DEFAULT_DIRIDUZU_SUBAGENT_MAX_CHILDREN_PER_AGENT = 4
const DEFAULT_DIRIDUZU_SUBAGENT_MAX_SPAWN_DEPTH = 1
const DEFAULT_DIRIDUZU_SUBAGENT_RUN_TIMEOUT_SEC = 3600
export const DEFAULT_DIRIDUZU_MEMORY_SEARCH_MODEL = 'text-embedding-v4'
const WINDOWS_DIRIDUZU_CHAT_THINKING_DEFAULT = 'off'

/**
 * The names are written into the configuration as they stand, so they must be the gateway's own
 * keys.
 */
const SUBAGENT_LIMITS = {
  maxConcurrent: DEFAULT_DIRIDUZU_SUBAGENT_MAX_CONCURRENT,
  maxChildrenPerAgent: DEFAULT_DIRIDUZU_SUBAGENT_MAX_CHILDREN_PER_AGENT,
  maxSpawnDepth: DEFAULT_DIRIDUZU_SUBAGENT_MAX_SPAWN_DEPTH,
  runTimeoutSeconds: DEFAULT_DIRIDUZU_SUBAGENT_RUN_TIMEOUT_SEC,
}

/**
 * A `Set` keeps the first occurrence and its position, so a list that has been through here once
 * comes out in the same order again.
 */
const unique = (names: string[]) => [...new Set(names)]
/**
 * Compares contents and order by text, because a newly built array is never identical to the
 * stored one. A missing value is unequal to any list.
 */
const isSameList = (value: unknown, wanted: string[]) => JSON.stringify(value) === JSON.stringify(wanted)

export function applyDiriDuzuDefaultWorkspaceConfig(config: unknown): { changed: boolean } {
  const edit = createEdit()
  if (!isPlainObject(config)) return { changed: false }
  const defaults = edit.section(config, 'agents', 'defaults')
  // A workspace that is already set stays; just a blank or missing one gets the default.
  if (textOf(defaults.workspace) === '') edit.set(defaults, 'workspace', clientPaths().DEFAULT_MAIN_WORKSPACE)
  return { changed: edit.changed }
}

const isLimit = (value: unknown) => {
  // Blank text is ruled out first because `Number('')` is 0 and would pass as a valid limit.
  const number = textOf(value) === '' ? Number.NaN : Number(value)
  return Number.isFinite(number) && number >= 0
}

/** How agents hand work to each other, and that the main agent may hand it to all. */
export function applyDiriDuzuAgentCollaborationConfig(config: unknown): {
  changed: boolean
  mainEntry: JsonRecord | null
} {
  const edit = createEdit()
  if (!isPlainObject(config)) return { changed: false, mainEntry: null }
  const limits = edit.section(config, 'agents', 'defaults', 'subagents')
  // Repairs each limit by itself: with `maxConcurrent` 0 and `maxSpawnDepth` -1, the 0 stays, the
  // -1 becomes 1, and the two missing ones are added.
  for (const [name, limit] of Object.entries(SUBAGENT_LIMITS)) if (!isLimit(limits[name])) edit.set(limits, name, limit)

  // The id is compared trimmed, so ` main ` is found. The entry is the configuration's own object,
  // so the edits below, and those of a caller who gets it back, land in the configuration.
  const mainEntry =
    recordsOf(readSection(config, 'agents').list).find((entry) => textOf(entry.id) === DEFAULT_MAIN_AGENT_ID) ?? null
  // The limits above hold even when the main agent is not listed; no entry is created for it.
  if (!mainEntry) return { changed: edit.changed, mainEntry }
  const subagents = edit.section(mainEntry, 'subagents')
  // The wildcard replaces a longer list, so `['*', 'x']` shrinks to `['*']`.
  if (!isSameList(textsOf(subagents.allowAgents), ['*'])) edit.set(subagents, 'allowAgents', ['*'])
  edit.set(subagents, 'requireAgentId', true)
  if (textOf(subagents.delegationMode) !== 'suggest') edit.set(subagents, 'delegationMode', 'suggest')

  const tools = edit.section(mainEntry, 'tools')
  const present = textsOf(tools.alsoAllow)
  // The tools already allowed keep their order and `agents_list` goes last unless it is there:
  // `['read', ' read']` becomes `['read', 'agents_list']`.
  const wanted = unique([...present, 'agents_list'])
  if (!isSameList(present, wanted)) edit.set(tools, 'alsoAllow', wanted)
  return { changed: edit.changed, mainEntry }
}

export function applyDiriDuzuToolsProfileConfig(
  config: unknown,
  preferred: unknown = DEFAULT_DIRIDUZU_TOOLS_PROFILE,
): { changed: boolean; profile: string } {
  const edit = createEdit()
  const wanted = textOf(preferred) || DEFAULT_DIRIDUZU_TOOLS_PROFILE
  if (!isPlainObject(config)) return { changed: false, profile: wanted }
  const tools = edit.section(config, 'tools')
  if (textOf(tools.profile) === '') edit.set(tools, 'profile', wanted)
  // Reports the profile in force, which is the user's own when one was set, not the preferred one.
  return { changed: edit.changed, profile: textOf(tools.profile) }
}

export function applyDiriDuzuToolsDenyConfig(
  config: unknown,
  required: string[] = DEFAULT_DIRIDUZU_TOOLS_DENY_LIST,
): { changed: boolean; denyList: string[] } {
  const edit = createEdit()
  if (!isPlainObject(config)) return { changed: false, denyList: unique(textsOf(required)) }
  const tools = edit.section(config, 'tools')
  // Names already denied come first and missing required ones follow: `video_generate`, ` x `, `x`
  // become `video_generate`, `x`, `image_generate`.
  const denyList = unique([...textsOf(tools.deny), ...textsOf(required)])
  // The stored list is compared raw, so blanks, padding and duplicates also lead to a rewrite.
  if (!isSameList(tools.deny, denyList)) edit.set(tools, 'deny', denyList)
  return { changed: edit.changed, denyList }
}

export function diriDuzuToolsDenyConfigIncludes(
  config: unknown,
  required: string[] = DEFAULT_DIRIDUZU_TOOLS_DENY_LIST,
): boolean {
  const denied = textsOf(readSection(config, 'tools').deny)
  // Asks for the required names without regard to order or to further names in the list.
  return textsOf(required).every((name) => denied.includes(name))
}

/** A direct chat begins afresh after three days of silence. */
export function applyDiriDuzuSessionResetPolicyConfig(config: unknown): {
  changed: boolean
  mode: 'idle'
  idleMinutes: number
} {
  const edit = createEdit()
  const policy = { mode: 'idle', idleMinutes: DIRIDUZU_DIRECT_SESSION_IDLE_RESET_MINUTES } as const
  if (!isPlainObject(config)) return { changed: false, ...policy }
  const direct = edit.section(config, 'session', 'resetByType', 'direct')
  // The mode is compared without case, so `Idle` is left as written, while `daily` is replaced.
  if (textOf(direct.mode).toLowerCase() !== policy.mode) edit.set(direct, 'mode', policy.mode)
  // Forced, whatever was there: 5 minutes become 4320. Other members, such as `at`, stay.
  edit.set(direct, 'idleMinutes', policy.idleMinutes)
  return { changed: edit.changed, ...policy }
}

/** Sessions are kept in memory notes unless the user switched that off. */
export function applyDiriDuzuSessionMemoryHookConfig(config: unknown): { changed: boolean } {
  const edit = createEdit()
  if (!isPlainObject(config)) return { changed: false }
  const hook = edit.section(edit.section(config, 'hooks', 'internal', 'entries'), 'session-memory')
  // Just the boolean `false` counts as switched off. A missing value turns on, and so does an
  // entry that is no record, such as the text `yes`.
  if (hook.enabled !== false) edit.set(hook, 'enabled', true)
  return { changed: edit.changed }
}

/** Feishu shows a streamed reply as many edits of one message, so replies go there whole. */
export function applyDiriDuzuFeishuNonStreamingConfig(config: unknown): { changed: boolean } {
  const edit = createEdit()
  const feishu = memberOf(readSection(config, 'channels'), 'feishu')
  // Without a Feishu record nothing is written, so the rule does not bring the channel into being.
  if (!isPlainObject(feishu)) return { changed: false }
  // Accounts carry their own switches, so each gets them as well as the channel. Entries that are
  // not records are passed over.
  for (const account of [feishu, ...recordEntriesOf(feishu.accounts).map(([, entry]) => entry)]) {
    edit.set(account, 'streaming', false)
    edit.set(account, 'blockStreaming', false)
  }
  return { changed: edit.changed }
}

/**
 * Zero, negative and unreadable numbers give way to the fallback; `NaN` fails the comparison too.
 */
const positiveOr = (value: unknown, fallback: number) => {
  const number = wholeNumberOf(value)
  return number > 0 ? number : fallback
}

export function applyDiriDuzuProviderModelTimeoutConfig(
  config: unknown,
  floor: unknown = DEFAULT_DIRIDUZU_PROVIDER_MODEL_TIMEOUT_SEC,
) {
  const timeoutSeconds = positiveOr(floor, DEFAULT_DIRIDUZU_PROVIDER_MODEL_TIMEOUT_SEC)
  // The negated comparison matters: `NaN >= n` is false, so an unreadable value counts as too
  // short, whereas a plain `<` would let it pass. With the default floor `'90000'` stays, and 60
  // or a missing value is raised to 43200.
  const short = recordEntriesOf(readSection(config, 'models').providers).filter(
    ([, provider]) => !(wholeNumberOf(provider.timeoutSeconds) >= timeoutSeconds),
  )
  for (const [, provider] of short) provider.timeoutSeconds = timeoutSeconds
  // The count was taken before the writes, and raised providers pass the filter next time, so a
  // second run reports no change.
  return { changed: short.length > 0, timeoutSeconds, updatedProviderCount: short.length }
}

export function diriDuzuProviderModelTimeoutConfigIncludes(
  config: unknown,
  floor: unknown = DEFAULT_DIRIDUZU_PROVIDER_MODEL_TIMEOUT_SEC,
): boolean {
  const timeoutSeconds = positiveOr(floor, DEFAULT_DIRIDUZU_PROVIDER_MODEL_TIMEOUT_SEC)
  // The exact counterpart of the filter in the applier: true when that one, given the same floor,
  // would find nothing to raise. That includes a configuration without providers.
  return recordEntriesOf(readSection(config, 'models').providers).every(
    ([, provider]) => wholeNumberOf(provider.timeoutSeconds) >= timeoutSeconds,
  )
}

/** The gateway names this key `timeoutSec` and the one of the next applier `timeoutSeconds`. */
export function applyDiriDuzuToolsExecTimeoutConfig(
  config: unknown,
  seconds: unknown = DEFAULT_DIRIDUZU_TOOLS_EXEC_TIMEOUT_SEC,
) {
  const edit = createEdit()
  const given = wholeNumberOf(seconds)
  // Zero is accepted here, unlike in the applier for images, which takes positive numbers alone.
  const timeoutSec = given >= 0 ? given : DEFAULT_DIRIDUZU_TOOLS_EXEC_TIMEOUT_SEC
  const exec = edit.section(isPlainObject(config) ? config : {}, 'tools', 'exec')
  // An exact value and no floor: 9000 is brought down to 3600.
  if (wholeNumberOf(exec.timeoutSec) !== timeoutSec) edit.set(exec, 'timeoutSec', timeoutSec)
  return { timeoutSec, changed: edit.changed }
}

export function applyDiriDuzuToolsMediaImageTimeoutConfig(
  config: unknown,
  seconds: unknown = DEFAULT_DIRIDUZU_TOOLS_MEDIA_IMAGE_TIMEOUT_SEC,
) {
  const edit = createEdit()
  const timeoutSeconds = positiveOr(seconds, DEFAULT_DIRIDUZU_TOOLS_MEDIA_IMAGE_TIMEOUT_SEC)
  const image = edit.section(isPlainObject(config) ? config : {}, 'tools', 'media', 'image')
  // Exact as well, so longer and shorter values both become the wanted one, and a missing one is
  // filled.
  if (wholeNumberOf(image.timeoutSeconds) !== timeoutSeconds) edit.set(image, 'timeoutSeconds', timeoutSeconds)
  return { timeoutSeconds, changed: edit.changed }
}

export function applyDiriDuzuMemorySearchConfig(
  config: unknown,
  desired: { providerId?: unknown },
): { changed: boolean; provider?: string; model?: string } {
  const provider = textOf(desired.providerId)
  // Returns before any section is made, so a blank provider leaves no empty `memorySearch` behind.
  if (provider === '' || !isPlainObject(config)) return { changed: false }
  const edit = createEdit()
  const search = edit.section(config, 'agents', 'defaults', 'memorySearch')
  const model = DEFAULT_DIRIDUZU_MEMORY_SEARCH_MODEL
  if (textOf(search.provider) !== provider) edit.set(search, 'provider', provider)
  // The model is fixed and replaces another one even when the provider already matches.
  if (textOf(search.model) !== model) edit.set(search, 'model', model)
  return { changed: edit.changed, provider, model }
}

/**
 * A missing level counts as slow too. Case is ignored, so `Medium` is replaced, while `high` and
 * `low` are left alone.
 */
const isSlowThinking = (level: unknown) => ['', 'medium', 'minimal'].includes(textOf(level).toLowerCase())

/** Replies come late on Windows with the gateway's own thinking level; any other level is the user's choice and stays. */
export function applyWindowsDiriDuzuChatPerformanceConfig(
  config: unknown,
  fullModelRef: unknown,
  platform = machine().platform,
): { changed: boolean } {
  if (platform !== 'win32' || !isPlainObject(config)) return { changed: false }
  const edit = createEdit()
  // Speeds up one record. The two member names are parameters because a model's `params` and an
  // agent's entry name them differently. Fast mode is forced even where the thinking level is
  // kept: `high` stays and still gets `fastMode: true`.
  const settle = (target: JsonRecord, thinking: string, fastMode: string) => {
    if (isSlowThinking(target[thinking])) edit.set(target, thinking, WINDOWS_DIRIDUZU_CHAT_THINKING_DEFAULT)
    edit.set(target, fastMode, true)
  }
  const defaults = edit.section(config, 'agents', 'defaults')
  // The defaults get the thinking level alone, without a fast-mode key, so `settle` is not used
  // for them.
  if (isSlowThinking(defaults.thinkingDefault))
    edit.set(defaults, 'thinkingDefault', WINDOWS_DIRIDUZU_CHAT_THINKING_DEFAULT)
  const models = edit.section(defaults, 'models')
  const ref = textOf(fullModelRef)
  // The whole reference, slash included, is one key of `models`. A blank one is skipped, since it
  // would create an entry without a name.
  if (ref) settle(edit.section(models, ref, 'params'), 'thinking', 'fastMode')
  // An agent's own level would otherwise stand beside the changed default, so each listed agent is
  // settled too.
  for (const entry of recordsOf(readSection(config, 'agents').list)) settle(entry, 'thinkingDefault', 'fastModeDefault')
  return { changed: edit.changed }
}
