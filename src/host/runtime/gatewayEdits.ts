import fs from 'node:fs'
import path from 'node:path'
import { appendLauncherLogFile, type LogStream } from '../core/launcherLog.ts'
import { isWindows } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { installBrowserRuntimePatch } from './diriDuzuBrowserRuntime.ts'
import { installCollaborationRuntimeRecovery } from './diriDuzuCollaborationRecovery.ts'
import {
  holdsMemoryManager,
  holdsMemorySearchTool,
  patchDiriDuzuMemoryManagerSource,
  patchDiriDuzuMemorySearchToolSource,
  validateDiriDuzuMemoryManagerPatch,
  validateDiriDuzuMemorySearchToolPatch,
} from './edits/memoryIndex.ts'
import { readModules, writeModule } from './edits/moduleFiles.ts'
import {
  holdsSessionLockController,
  patchDiriDuzuAbortSessionLockLifecycleSource,
  validateDiriDuzuAbortSessionLockLifecyclePatch,
} from './edits/sessionLock.ts'
import {
  holdsPluginIndexArchiving,
  patchDuplicatePluginArchiveSource,
  patchEnvCaptureSource,
} from './edits/smallEdits.ts'
import type { DiriDuzuRuntimeInfo } from './packagedRuntime.ts'
import { forgetRuntimeFiles } from './runtimeFiles.ts'

export { DIRIDUZU_ABORT_SESSION_LOCK_PATCH_MARKER } from './edits/sessionLock.ts'

export type EditResult = {
  changed: boolean
  skipped: boolean
  reason?: 'windows' | 'missing-dist' | 'patch-failed'
  error?: string
  files?: string[]
  stateMigrationCandidateCount?: number
  selectionCandidateCount?: number
}

const logToFile = (text: string, type: LogStream = 'stdout') => appendLauncherLogFile(type, `${text}\n`)

type Pass = {
  names: RegExp
  holdsPlace?: (text: string) => boolean
  edit: (text: string, filePath: string) => string
  check?: (text: string, filePath: string) => void
  /** The failure when no module holds the place. */
  required?: (dist: string) => string
}

/** Goes through the modules of one edit. It never fails: a gateway without the edit is better than none. */
function runEdit(
  packageRoot: string,
  name: string,
  passes: Pass[],
  appliedSuffix = '',
): EditResult & { candidates: number } {
  const dist = path.join(packageRoot, 'dist')
  if (!fs.existsSync(dist)) return { changed: false, skipped: true, reason: 'missing-dist', candidates: 0 }
  const files: string[] = []
  let candidates = 0
  try {
    for (const { names, holdsPlace = () => true, edit, check, required } of passes) {
      const modules = readModules(dist, names).filter(({ text }) => holdsPlace(text))
      candidates += modules.length
      if (modules.length === 0 && required) throw new Error(required(dist))
      for (const module of modules) {
        const text = edit(module.text, module.path)
        check?.(text, module.path)
        if (text === module.text) continue
        writeModule(module.path, text)
        files.push(module.path)
      }
    }
  } catch (error) {
    const message = messageOf(error)
    logToFile(`${name} patch failed: ${message}`, 'stderr')
    return { changed: false, skipped: true, reason: 'patch-failed', error: message, candidates }
  }
  if (files.length > 0) logToFile(`${name} patch applied${appliedSuffix}: ${files.length} file(s)`)
  return { changed: files.length > 0, skipped: false, files, candidates }
}

function patchDiriDuzuMemoryIndexMetadataSync(packageRoot: string): EditResult {
  const { candidates: _, ...result } = runEdit(packageRoot, 'DiriDuzu memory index metadata', [
    {
      names: /^manager-.+\.js$/,
      holdsPlace: holdsMemoryManager,
      edit: patchDiriDuzuMemoryManagerSource,
      check: validateDiriDuzuMemoryManagerPatch,
    },
    {
      names: /^tools-.+\.js$/,
      holdsPlace: holdsMemorySearchTool,
      edit: patchDiriDuzuMemorySearchToolSource,
      check: validateDiriDuzuMemorySearchToolPatch,
    },
  ])
  return result
}

function patchDiriDuzuDuplicatePluginInstallArchiveSync(packageRoot: string): EditResult {
  const { candidates, ...result } = runEdit(packageRoot, 'DiriDuzu duplicate plugin install archive', [
    {
      names: /^state-migrations-.+\.js$/,
      holdsPlace: holdsPluginIndexArchiving,
      edit: patchDuplicatePluginArchiveSource,
    },
  ])
  return { ...result, stateMigrationCandidateCount: candidates }
}

function patchDiriDuzuAbortSessionLockLifecycleSync(packageRoot: string): EditResult {
  const { candidates, ...result } = runEdit(
    packageRoot,
    'DiriDuzu abort session-lock lifecycle',
    [
      {
        names: /^selection-.+\.js$/,
        holdsPlace: holdsSessionLockController,
        edit: patchDiriDuzuAbortSessionLockLifecycleSource,
        check: validateDiriDuzuAbortSessionLockLifecyclePatch,
        required: (dist) => `found no session-lock controller under ${dist}`,
      },
    ],
    ' in place',
  )
  return { ...result, selectionCandidateCount: candidates }
}

function patchDiriDuzuEnvCaptureSync(packageRoot: string): EditResult {
  if (isWindows()) return { changed: false, skipped: true, reason: 'windows' }
  const scriptRuntimeSwitch = { ...shellIfAny()?.scriptRuntime.env }
  const { candidates: _, ...result } = runEdit(packageRoot, 'DiriDuzu environment capture', [
    { names: /^bash-tools\.exec-runtime-.+\.js$/, edit: (text) => patchEnvCaptureSource(text, scriptRuntimeSwitch) },
  ])
  return result
}

// ── All edits of the client, in order ──────────────────────────────────────

type StepResult = { changed: boolean; reason?: string; error?: string }
export type RuntimePatchesResult =
  | { changed: false; skipped: true; reason: 'missing-package-root' | 'cached-runtime-patches' }
  | {
      changed: boolean
      skipped: false
      memoryIndexPatch: EditResult
      duplicatePluginInstallArchivePatch: EditResult
      abortSessionLockLifecyclePatch: EditResult
      envCapturePatch: EditResult
      cronRuntimeGuardPatch: StepResult
      browserRuntimePatch: StepResult
      collaborationRecoveryPatch: StepResult
    }

/** Packages that need no further look while this process lives. */
const diriDuzuRuntimePatchCache = new Set<string>()
export const clearDiriDuzuRuntimePatchCache = () => diriDuzuRuntimePatchCache.clear()

function resolveDiriDuzuRuntimePatchCacheKey(packageRoot: string): string {
  const root = path.resolve(packageRoot)
  try {
    const { size, mtimeMs } = fs.statSync(path.join(root, 'package.json'))
    return `${root}:${size}:${Math.round(mtimeMs)}`
  } catch {
    return root
  }
}

function attempt(step: () => StepResult, failureText: string): StepResult {
  try {
    return step()
  } catch (error) {
    const message = messageOf(error)
    logToFile(`${failureText}${message}`, 'stderr')
    return { changed: false, reason: 'patch-failed', error: message }
  }
}

/**
 * Brings the client's changes into the installed gateway. They act when it next starts.
 * Fails only when the scheduler's edits fail: without them, jobs could be lost.
 */
export function ensureDiriDuzuRuntimePatchesSync(
  runtime: Pick<DiriDuzuRuntimeInfo, 'packageRoot'>,
): RuntimePatchesResult {
  const packageRoot = runtime?.packageRoot
  if (!packageRoot) return { changed: false, skipped: true, reason: 'missing-package-root' }
  const key = resolveDiriDuzuRuntimePatchCacheKey(packageRoot)
  if (diriDuzuRuntimePatchCache.has(key)) return { changed: false, skipped: true, reason: 'cached-runtime-patches' }

  const own = {
    memoryIndexPatch: patchDiriDuzuMemoryIndexMetadataSync(packageRoot),
    duplicatePluginInstallArchivePatch: patchDiriDuzuDuplicatePluginInstallArchiveSync(packageRoot),
    abortSessionLockLifecyclePatch: patchDiriDuzuAbortSessionLockLifecycleSync(packageRoot),
    envCapturePatch: patchDiriDuzuEnvCaptureSync(packageRoot),
  }
  const cronRuntimeGuardPatch: StepResult = laterSteps.installCronRuntimeGuards(packageRoot)
  const collaborationRecoveryPatch = attempt(
    () => installCollaborationRuntimeRecovery(packageRoot),
    '协作任务恢复组件未能加载，保留现有任务状态：',
  )
  if (collaborationRecoveryPatch.changed) logToFile('协作任务恢复已准备，将在 Gateway 下次正常启动时加载。')
  const browserRuntimePatch = attempt(
    () => installBrowserRuntimePatch(packageRoot),
    '浏览器连接组件需要更新 DiriDuzu runtime: ',
  )
  if (cronRuntimeGuardPatch.changed)
    logToFile('定时任务运行修复已准备，将在 Gateway 下次正常启动时加载；刷新界面不会为此重启网关。')

  const done = { ...own, cronRuntimeGuardPatch, browserRuntimePatch, collaborationRecoveryPatch }
  const results: StepResult[] = Object.values(done)
  if (results.some((result) => result.changed)) forgetRuntimeFiles()
  if (results.every((result) => result.reason !== 'patch-failed')) diriDuzuRuntimePatchCache.add(key)
  return { changed: results.some((result) => result.changed), skipped: false, ...done }
}
