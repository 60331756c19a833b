/*
 * Edits two gateway modules in dist so that they ask one shared guard about lost sub-agent tasks,
 * and writes the module holding that guard beside them. The installer reads the modules once,
 * builds the guard module from its source plus imports found in those modules, and computes both
 * edits in memory. Writing comes last. A marker in each edited text makes a second run leave it as
 * it is.
 */
import fs from 'node:fs'
import path from 'node:path'
import { countOf, readModules, writeModule, type ModuleFile } from './edits/moduleFiles.ts'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'

export { createSubagentOrphanGuard, hasQuelvarSubagentExecutionEvidence } from './edits/collaborationRecovery.js'

/**
 * Stands in both edited modules, and its presence alone decides that an edit is skipped. New
 * inserted lines under the same marker therefore never reach a module that was already edited,
 * while a new marker would insert on top of the earlier lines.
 */
const RECOVERY_MARKER = 'quelvar-collaboration-recovery-v1'
const ORPHAN_ERROR = '协作执行记录已丢失，已结束残留状态；原任务是否完成尚未确认。'
const RECOVERY_MODULE = 'quelvar-collaboration-recovery.mjs'
const RECOVERY_IMPORT = `import { QUELVAR_ORPHAN_ERROR, quelvarSubagentGuard } from './${RECOVERY_MODULE}'\n`

/** What the recovery module uses of the gateway, by the beginning of the file that exports it. */
const GATEWAY_INTERNALS = [
  ['agent-events-', 'getAgentRunContext'],
  ['subagent-registry-state-', 'subagentRuns'],
  ['diriduzu-state-db-', 'openDiriDuzuStateDatabase'],
  ['runs-', 'resolveActiveEmbeddedRunSessionId'],
  ['runs-', 'isEmbeddedAgentRunActive'],
  ['command-queue-', 'getQueueSize'],
  ['command-queue-', 'isGatewayDraining'],
  ['lanes-', 'resolveSessionLane'],
  ['paths-', 'resolveStateDir'],
  ['paths-', 'resolveStorePath'],
  ['paths-', 'resolveSessionFilePath'],
  ['session-key-utils-', 'parseAgentSessionKey'],
] as const

/** Puts lines behind an opening that must be there exactly once. */
function insertBehind(source: string, opening: string, lines: string): string {
  if (countOf(source, opening) !== 1) throw new Error(`无法定位协作任务恢复入口：${opening.slice(0, 90)}`)
  // The replacement is a function because a plain string would have its dollar patterns, such as
  // $&, interpreted.
  return source.replace(opening, () => `${opening}\n${lines}`)
}

/**
 * Each insertion runs first in its function, so a candidate gets the guard's answer before the
 * gateway's own logic, and other tasks fall through to that logic unchanged. The start, stop and
 * configure hooks matter too: without setAuthoritative(true) the guard finds no orphans, and false
 * also discards its earlier observations.
 */
const MAINTENANCE_INSERTIONS: Array<[opening: string, lines: string]> = [
  [
    'function shouldMarkLost(task, now) {',
    `  // ${RECOVERY_MARKER}
  if (quelvarSubagentGuard.isCandidate(task)) return quelvarSubagentGuard.isOrphan(task)`,
  ],
  [
    'function resolveTaskLostError(task) {',
    '  if (quelvarSubagentGuard.isCandidate(task)) return QUELVAR_ORPHAN_ERROR',
  ],
  // The gateway may wait between its decision and the marking, so the task is looked at once more.
  [
    'function markTaskLost(task, now) {',
    `  if (quelvarSubagentGuard.isCandidate(task)) {
    const current = maintenance.registry.getTaskById(task.taskId)
    if (!current || !quelvarSubagentGuard.isOrphan(current)) return current ?? task
    task = current
  }`,
  ],
  [
    'function startTaskRegistryMaintenance() {',
    '  quelvarSubagentGuard.setAuthoritative(maintenance.runtimeAuthoritative)',
  ],
  ['function stopTaskRegistryMaintenance() {', '  quelvarSubagentGuard.setAuthoritative(false)'],
  [
    'function configureTaskRegistryMaintenance(options) {',
    '  if (options.runtimeAuthoritative !== undefined) quelvarSubagentGuard.setAuthoritative(options.runtimeAuthoritative)',
  ],
]

function patchCollaborationMaintenanceSource(source: string): string {
  if (source.includes(RECOVERY_MARKER)) return source
  // Each insertion works on the result of the one before. One opening that is missing or repeated
  // throws, so no half-edited text is returned.
  return (
    RECOVERY_IMPORT +
    MAINTENANCE_INSERTIONS.reduce((text, [opening, lines]) => insertBehind(text, opening, lines), source)
  )
}

/** A cancel that finds no run may close a task that is proven to have none. */
function patchCollaborationCancelSource(source: string): string {
  if (source.includes(RECOVERY_MARKER)) return source
  // The task is fetched again because it may have ended or changed its run since it was read. A
  // first look only records an observation, so a cancel at 0 s falls through to the gateway's own
  // answer, and one at 30 s with unchanged task data can close it. Looks by the maintenance module
  // count too, as both import the same guard.
  return (
    RECOVERY_IMPORT +
    insertBehind(
      source,
      '  if (!killed.found || !killed.killed) {',
      `    // ${RECOVERY_MARKER}
    const current = getTaskById(task.taskId)
    if (current && isTerminalTaskStatus(current.status)) return { found: true, cancelled: false, reason: 'Task is already terminal.', task: { ...current } }
    if (current && current.runId === task.runId && current.childSessionKey === task.childSessionKey && quelvarSubagentGuard.isOrphan(current)) {
      const lost = markTaskLostById({ taskId: current.taskId, endedAt: Date.now(), error: QUELVAR_ORPHAN_ERROR })
      if (lost) return { found: true, cancelled: false, reason: QUELVAR_ORPHAN_ERROR, task: { ...lost } }
    }`,
    )
  )
}

/** The import of a gateway function under its own name, from the one file that exports it. */
function importInternal(modules: ModuleFile[], prefix: string, name: string): string {
  // Matches only renamed exports. With "export { getQueueSize as t }" in command-queue-x.js the
  // result is "import { t as getQueueSize } from './command-queue-x.js'". The lookbehind rejects
  // longer names that merely end in this one.
  const exported = new RegExp(`(?<![\\w$])${name}\\s+as\\s+([\\w$]+)`, 'g')
  const hits = modules
    .filter((module) => module.name.startsWith(prefix))
    .flatMap((module) =>
      [...module.text.matchAll(/export\s*\{([^}]*)\}/g)].flatMap(([, list = '']) =>
        [...list.matchAll(exported)].map(([, alias]) => `import { ${alias} as ${name} } from './${module.name}'`),
      ),
    )
  if (hits.length !== 1) throw new Error(`无法唯一定位协作任务恢复依赖：${name}`)
  return hits[0]!
}

/** The guard's source is read as it was written: a compiled function could lean on helpers that the gateway lacks. */
function buildRecoveryModule(modules: ModuleFile[]): string {
  const source = fs.readFileSync(path.join(import.meta.dirname, 'edits', 'collaborationRecovery.js'), 'utf8')
  // The global comment is the seam: the file's own imports stay in front of it, and the gateway
  // imports take its place.
  const [head = '', body = ''] = source.split(/\/\* global [\s\S]*?\*\/\n/)
  const imports = GATEWAY_INTERNALS.map(([prefix, name]) => importInternal(modules, prefix, name))
  return `${head}${imports.join('\n')}\n${body.replace(/^export function/gm, 'function')}
export const QUELVAR_ORPHAN_ERROR = ${JSON.stringify(ORPHAN_ERROR)}
export const quelvarSubagentGuard = createSubagentOrphanGuard({ hasExecutionEvidence: hasQuelvarSubagentExecutionEvidence, now: Date.now })
`
}

function findOnly(modules: ModuleFile[], names: RegExp, definition: string): ModuleFile {
  const found = modules.filter((module) => names.test(module.name) && module.text.includes(definition))
  if (found.length !== 1) throw new Error(`无法唯一定位协作任务恢复入口：${definition}`)
  return found[0]!
}

/**
 * An absent file gives undefined, which differs from the built text, so a first install writes the
 * guard module.
 */
const readTextIfAny = (file: string) => (fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : undefined)

/** Gives the gateway the client's decision on lost sub-agent tasks. Nothing is written before everything fits. */
export function installCollaborationRuntimeRecovery(packageRoot: string): { changed: boolean; files: string[] } {
  const { version } = JSON.parse(fs.readFileSync(path.join(packageRoot, 'package.json'), 'utf8')) as {
    version?: unknown
  }
  if (version !== DIRIDUZU_TARGET_VERSION) throw new Error('协作任务恢复需要适配当前 DiriDuzu 版本')
  const dist = path.join(packageRoot, 'dist')
  // The set drops repeated prefixes such as "runs-", and "task-registry" brings in the two modules
  // to be edited.
  const prefixes = ['task-registry', ...new Set(GATEWAY_INTERNALS.map(([prefix]) => prefix))]
  const modules = readModules(dist, new RegExp(`^(?:${prefixes.join('|')}).*\\.js$`))
  const recovery = { path: path.join(dist, RECOVERY_MODULE), text: buildRecoveryModule(modules) }
  const maintenance = findOnly(modules, /^task-registry\.maintenance-.*\.js$/, 'function shouldMarkLost(')
  // The hyphen after "registry" keeps the maintenance module out, since a dot follows there.
  const registry = findOnly(modules, /^task-registry-.*\.js$/, 'function cancelTaskById(')
  const edited = [
    { module: maintenance, text: patchCollaborationMaintenanceSource(maintenance.text) },
    { module: registry, text: patchCollaborationCancelSource(registry.text) },
  ]
    .filter(({ module, text }) => text !== module.text)
    .map(({ module, text }) => ({ path: module.path, text }))
  // The guard module goes first because the edited modules import it: a write that fails midway
  // then leaves no import of a file that does not exist.
  const files = [...(readTextIfAny(recovery.path) === recovery.text ? [] : [recovery]), ...edited]
  for (const file of files) writeModule(file.path, file.text)
  return { changed: files.length > 0, files: files.map((file) => file.path) }
}
