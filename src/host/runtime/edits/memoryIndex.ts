import { indentLines } from './moduleFiles.ts'

// A rebuilt index lost its metadata when they had not changed, because the manager writes only changes; memory search
// then paused for good.

const SWAP_THEN_RESET = /^([ \t]*)(this\.db = this\.swap\w*\(.*)(\r?\n)(?=[ \t]*this\.resetVectorState\(\))/m
const SCHEMA_THEN_DIMENSIONS = /^([ \t]*)(this\.ensureSchema\(\);?)(\r?\n)(?=[ \t]*this\.vectorDims = nextMeta)/m
const METADATA_RESET = /this\.lastMetaSerialized = null\r?\n[ \t]*this\.resetVectorState\(\)/
const METADATA_REWRITE =
  /if \(nextMeta && !this\.readMeta\(\)\) \{\s*this\.lastMetaSerialized = null\s*this\.writeMeta\(nextMeta\)\s*\}\r?\n[ \t]*this\.vectorDims = nextMeta/

export const holdsMemoryManager = (text: string) => /\brunSafeReindex\(.*\) \{/.test(text)

export function patchDiriDuzuMemoryManagerSource(text: string, _filePath: string): string {
  const rewrite = 'if (nextMeta && !this.readMeta()) {\n  this.lastMetaSerialized = null\n  this.writeMeta(nextMeta)\n}'
  return text
    .replace(
      SWAP_THEN_RESET,
      (_all, indent: string, swap: string, end: string) =>
        `${indent}${swap}${end}${indent}this.lastMetaSerialized = null${end}`,
    )
    .replace(
      SCHEMA_THEN_DIMENSIONS,
      (_all, indent: string, ensure: string, end: string) =>
        `${indent}${ensure}${end}${indentLines(indent, rewrite).replaceAll('\n', end)}${end}`,
    )
}

export function validateDiriDuzuMemoryManagerPatch(text: string, filePath: string): void {
  if (!METADATA_RESET.test(text)) throw new Error(`memory manager patch missing temp-db metadata reset in ${filePath}`)
  if (!METADATA_REWRITE.test(text))
    throw new Error(`memory manager patch missing safe-reindex metadata rewrite in ${filePath}`)
}

// ── The tool that agents search with ───────────────────────────────────────

const REPAIRABLE = 'function shouldRepairPausedMemoryIndex('
const REPAIR = 'async function repairPausedMemoryIndexIfNeeded('
const RELAXED = 'async function retryRelaxedMemorySearchIfNeeded('
const REPAIR_CALL = '!(await repairPausedMemoryIndexIfNeeded())'
const RELAXED_CALL = "await retryRelaxedMemorySearchIfNeeded('post-sync')"

const PAUSED_RESULT_BUILDER = /^([ \t]*)function buildPausedIndexResult\([\s\S]*?\r?\n\1\}(?=\r?\n)/m
const SEARCH_OPTIONS = /^([ \t]*)const searchOptions = \{[\s\S]*?\r?\n\1\};?(?=\r?\n)/m
const REPAIR_FUNCTION = /^([ \t]*)async function repairPausedMemoryIndexIfNeeded\([\s\S]*?\r?\n\1\}(?=\r?\n)/m
const VISIBILITY_FILTER = /^([ \t]*)(?=const \w+ = filterHitsBySessionVisibility\()/m
const PLAIN_PAUSED_RETURN =
  /(pauseReason = manager\.status\(\)\.pausedReason;?\r?\n[ \t]*)if \(pauseReason\) return buildPausedIndexResult\(/g

export const holdsMemorySearchTool = (text: string) =>
  /name: ['"]memory_search['"]/.test(text) && text.includes('function buildPausedIndexResult(')

const buildRepairableTest = (indent: string) =>
  indentLines(
    indent,
    `${REPAIRABLE}reason) {
  return String(reason ?? '').trim().toLowerCase().includes('index metadata is missing')
}`,
  )

const buildMemorySearchRepairHelper = (indent: string) =>
  indentLines(
    indent,
    `${REPAIR}) {
  if (!shouldRepairPausedMemoryIndex(pauseReason) || typeof manager.sync !== 'function') return false
  runtimeDebug.push({ memoryIndexRepair: 'start', reason: pauseReason })
  try {
    await manager.sync({ reason: 'cli', force: true })
    hits = await manager.search(query, searchOptions)
    pauseReason = manager.status().pausedReason
    runtimeDebug.push({ memoryIndexRepair: pauseReason ? 'paused' : 'ok', reason: pauseReason })
    return !pauseReason
  } catch (error) {
    runtimeDebug.push({ memoryIndexRepair: 'failed', error: formatError(error) })
    return false
  }
}`,
  )

const buildMemorySearchRelaxedHelper = (indent: string) =>
  indentLines(
    indent,
    `${RELAXED}phase) {
  if (hits.length > 0 || args.minScore != null) return false
  hits = await manager.search(query, { ...searchOptions, minScore: 0.2 })
  pauseReason = manager.status().pausedReason
  runtimeDebug.push({ memorySearchRelaxedMinScore: 0.2, phase, hits: hits.length })
  return hits.length > 0
}`,
  )

/** Each piece is added only when it is missing. */
export function patchDiriDuzuMemorySearchToolSource(source: string, filePath: string): string {
  let text = source
  const insertAfter = (anchor: RegExp, missing: string, build: (indent: string) => string) => {
    if (!anchor.test(text)) throw new Error(`memory_search patch could not locate ${missing} in ${filePath}`)
    text = text.replace(anchor, (block, indent: string) => `${block}\n${build(indent)}`)
  }
  if (!text.includes(REPAIRABLE))
    insertAfter(PAUSED_RESULT_BUILDER, 'paused-index result builder', (indent) => `\n${buildRepairableTest(indent)}`)
  if (!text.includes(REPAIR)) insertAfter(SEARCH_OPTIONS, 'searchOptions block', buildMemorySearchRepairHelper)
  if (!text.includes(RELAXED))
    insertAfter(REPAIR_FUNCTION, 'repair helper insertion point', buildMemorySearchRelaxedHelper)
  text = text.replace(
    PLAIN_PAUSED_RETURN,
    (_all, before: string) => `${before}if (pauseReason && ${REPAIR_CALL}) return buildPausedIndexResult(`,
  )
  if (!text.includes(RELAXED_CALL)) {
    if (!VISIBILITY_FILTER.test(text))
      throw new Error(`memory_search patch could not locate post-sync filter insertion point in ${filePath}`)
    const calls = `${RELAXED_CALL}\nif (pauseReason && ${REPAIR_CALL}) return buildPausedIndexResult(pauseReason, runtimeDebug)`
    text = text.replace(VISIBILITY_FILTER, (indent) => `${indentLines(indent, calls)}\n${indent}`)
  }
  return text
}

export function validateDiriDuzuMemorySearchToolPatch(text: string, filePath: string): void {
  const fail = (message: string) => {
    throw new Error(`memory_search patch ${message} in ${filePath}`)
  }
  for (const piece of [REPAIRABLE, REPAIR, RELAXED, REPAIR_CALL, RELAXED_CALL]) {
    if (text.includes(piece)) continue
    // A call without its function would end every search with an error.
    if (piece === REPAIR && text.includes(REPAIR_CALL)) fail('has repair helper call without definition')
    if (piece === RELAXED && text.includes(RELAXED_CALL)) fail('has relaxed retry call without definition')
    fail(`missing required snippet "${piece}"`)
  }
  if (text.search(PLAIN_PAUSED_RETURN) >= 0) fail('left a legacy paused-index return')
  const [repair, indent] = REPAIR_FUNCTION.exec(text) ?? []
  const next = repair === undefined ? '' : text.slice(text.indexOf(repair) + repair.length).replace(/^\r?\n/, '')
  if (!next.startsWith(`${indent}${RELAXED}`)) fail('did not place relaxed retry helper after repair helper')
}
