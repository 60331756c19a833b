/*
 * Puts the packaged gateway into the client's home and answers the page's request for it. A
 * request first clears staging folders whose owners are gone, then accepts a usable runtime as it
 * stands; otherwise the shipped one is unpacked into a staging folder, inspected there and renamed
 * into place. After a gateway failed to start, a second path forces the same install through the
 * flags `isKnownDamaged` and `wasReplacedOnSuspicion`. Single-flight wrappers let simultaneous
 * callers share one run, and `isStaging` relies on there being one at a time.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { InstallAnswer } from '#bridge/runtime.ts'
import { singleFlight } from '#shared/async.ts'
import { extractZip } from '../core/archive.ts'
import { clientPaths, ensureBrimletHome, ensureDirSync } from '../core/clientHome.ts'
import { announceLauncherLogFile, logLine, resetLauncherLogCapture } from '../core/launcherLog.ts'
import { patiently } from '../core/heldFiles.ts'
import { isWindows, machine } from '../core/machine.ts'
import { isProcessAlive } from '../core/processes.ts'
import { messageOf } from '../core/failures.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { invalidatePathCache } from './environment.ts'
import { clearDiriDuzuRuntimePatchCache, ensureDiriDuzuRuntimePatchesSync } from './gatewayEdits.ts'
import {
  describeEffectiveDiriDuzuRuntimeSource,
  inspectDiriDuzuRuntimeRootSync,
  resolveBundledDiriDuzuRuntimeDescriptorSync,
  resolveEffectiveDiriDuzuRuntimeInfoSync,
  resolveManagedDiriDuzuRuntimeInfoSync,
  type BundledRuntimeDescriptor,
  type DiriDuzuRuntimeInfo,
} from './packagedRuntime.ts'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'
import { isRuntimeWhole } from './runtimeFiles.ts'
import { run7Zip } from './sevenZip.ts'

/**
 * On success `alreadyInstalled` tells whether a copy was accepted as it stood, and a descriptor is
 * given only when one was put in place. A failure without a descriptor means that nothing suitable
 * is packaged.
 */
export type RuntimeInstallResult =
  | { success: true; alreadyInstalled: boolean; info: DiriDuzuRuntimeInfo; descriptor?: BundledRuntimeDescriptor }
  | { success: false; alreadyInstalled: false; error: string; descriptor?: BundledRuntimeDescriptor }

// ── Filling a folder with the packaged runtime ─────────────────────────────

export async function extract7zArchive(archive: string, destinationDir: string, extractorPath = ''): Promise<void> {
  // Trimmed before the checks, so a path of mere spaces counts as empty and shows up as `<empty>`
  // in the error.
  const archivePath = archive.trim()
  const destination = destinationDir.trim()
  if (archivePath === '' || !fs.existsSync(archivePath))
    throw new Error(`missing 7z archive: ${archivePath || '<empty>'}`)
  if (destination === '') throw new Error('missing 7z extraction destination')
  ensureDirSync(destination)
  // The shipped program comes first, if its file exists. On Windows two bare command names follow;
  // elsewhere there is no second choice.
  const programs = [
    ...(extractorPath !== '' && fs.existsSync(extractorPath) ? [extractorPath] : []),
    ...(isWindows() ? ['7za', '7z'] : []),
  ]
  // Stands only if there is no program to try. Each failed attempt overwrites it, so the error
  // gives the words of the last one.
  let failure = 'no available 7z helper'
  for (const program of programs) {
    failure = await run7Zip(program, ['x', '-y', `-o${destination}`, archivePath], path.dirname(archivePath))
    if (failure === '') return
  }
  // An extractor tells of a full disk in words alone. The code and system call added here give the
  // error the shape of one from `fs`, which leads to the advice to clean up the disk. `errno=28 :
  // No space left on device` matches, `disk full` does not.
  const isDiskFull = /no space left|not enough space|errno=28\b/i.test(failure)
  throw Object.assign(
    new Error(`failed to extract 7z archive: ${failure}`),
    isDiskFull ? { code: 'ENOSPC', syscall: 'write' } : {},
  )
}

/** The packaged runtime may be larger than what other archives are allowed to be. */
const RUNTIME_ZIP_LIMITS = { maxBytes: 2 ** 33, maxEntries: 1_000_000 }

async function unpackRuntime(descriptor: BundledRuntimeDescriptor, folder: string): Promise<void> {
  if (descriptor.sourceType === 'directory') {
    // `verbatimSymlinks` keeps relative links as they are written. Otherwise `cp` would turn them
    // into absolute paths into the source, and the copy would depend on the client's folder.
    await fs.promises.cp(descriptor.sourceRoot, folder, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
    })
  } else if (path.extname(descriptor.archivePath).toLowerCase() === '.7z') {
    await extract7zArchive(descriptor.archivePath, folder, descriptor.extractorPath)
  } else {
    // Whatever does not end in `.7z` is read as zip, whatever its name. The limit of 2 ** 33 bytes
    // is 8 GiB.
    await extractZip(descriptor.archivePath, folder, RUNTIME_ZIP_LIMITS)
  }
}

// ── Putting it into place ──────────────────────────────────────────────────

const STAGING_PREFIX = 'node-runtime-staging-'

/**
 * True while this process works in a staging folder. It tells that folder from one left by an
 * earlier process that happened to have the same id.
 */
let isStaging = false

/** What a killed client left behind, a whole gateway or two; the folder's name tells whose work it was. */
export async function removeAbandonedStaging(): Promise<void> {
  const { BRIMLET_HOME } = clientPaths()
  for (const name of await fs.promises.readdir(BRIMLET_HOME).catch(() => [])) {
    // `node-runtime-staging-4711-abc` gives 4711, since parsing stops at the hyphen. Other names,
    // `node-runtime` among them, give NaN and are left alone.
    const owner = name.startsWith(STAGING_PREFIX) ? Number.parseInt(name.slice(STAGING_PREFIX.length), 10) : Number.NaN
    // The system gives a process id to others afterwards, this process included.
    if (Number.isNaN(owner) || (owner === process.pid ? isStaging : isProcessAlive(owner))) continue
    await removeTree(path.join(BRIMLET_HOME, name))
  }
}

/** A folder that cannot be removed now is removed by the next install. */
const removeTree = (folder: string) =>
  fs.promises.rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})

/**
 * `rmdir` refuses a folder that still holds something; false tells the caller to remove the whole
 * tree instead.
 */
function removeEmptyFolder(folder: string): boolean {
  try {
    fs.rmdirSync(folder)
    return true
  } catch {
    return false
  }
}

const renameFolder = (from: string, to: string) => patiently(() => fs.promises.rename(from, to))

/** The managed root is the old one or the new one, never a part of either. */
async function replaceManagedRoot(newRoot: string, asideRoot: string): Promise<DiriDuzuRuntimeInfo> {
  const { BRIMLET_NODE_RUNTIME_HOME: managedRoot } = clientPaths()
  // `lstat` looks at the entry itself, so even a link that leads nowhere counts as present and is
  // moved aside.
  const hadRoot = fs.lstatSync(managedRoot, { throwIfNoEntry: false }) !== undefined
  // Staging lies in the client's home like the managed root, which normally keeps both renames
  // within one file system; a rename across two would fail.
  if (hadRoot) await renameFolder(managedRoot, asideRoot)
  try {
    await renameFolder(newRoot, managedRoot)
  } catch (error) {
    if (hadRoot) await renameFolder(asideRoot, managedRoot)
    throw error
  }
  // Resolved anew at the final place, because the paths in the result must not point into the
  // staging folder, which is about to be removed.
  const info = resolveManagedDiriDuzuRuntimeInfoSync()
  if (!info) throw new Error('managed runtime verification failed after extraction')
  return info
}

export function writeManagedDiriDuzuRuntimeState(
  info: Partial<DiriDuzuRuntimeInfo>,
  extra: Record<string, unknown> = {},
): Record<string, unknown> | null {
  if (!info.runtimeRoot) return null
  // `extra` is spread last, so a caller's field wins over one of the same name here. The version
  // falls back from the raw spelling to the parsed one's and then to the target.
  const record = {
    packageName: 'diriduzu',
    version: info.raw || info.version?.raw || DIRIDUZU_TARGET_VERSION,
    packageRoot: info.packageRoot,
    cliPath: info.cliPath,
    installedAt: new Date(machine().now()).toISOString(),
    ...extra,
  }
  ensureDirSync(info.runtimeRoot)
  writeJsonFileWithTrailingNewline(
    path.join(info.runtimeRoot, path.basename(clientPaths().BRIMLET_NODE_RUNTIME_STATE_PATH)),
    record,
  )
  return record
}

async function installRuntime(): Promise<RuntimeInstallResult> {
  const managed = resolveManagedDiriDuzuRuntimeInfoSync()
  // `isRuntimeWhole` may also answer undefined, for files that were never noted. That counts as
  // whole here, unless a failed start has raised the flag.
  const isWhole = !isKnownDamaged && (await isRuntimeWhole()) !== false
  // Lowered at once, so one suspicion forces one replacement and the next call judges the copy by
  // its files again.
  isKnownDamaged = false
  if (managed && isWhole) {
    // An accepted copy may still lack the edits, as when an earlier run failed at them after its
    // folder was already in place.
    ensureDiriDuzuRuntimePatchesSync(managed)
    return { success: true, alreadyInstalled: true, info: managed }
  }
  const descriptor = resolveBundledDiriDuzuRuntimeDescriptorSync()
  if (!descriptor) return { success: false, alreadyInstalled: false, error: 'missing_bundled_runtime' }

  let staging = ''
  try {
    ensureBrimletHome()
    // Raised before the folder exists, so there is no moment at which this process's own staging
    // looks abandoned.
    isStaging = true
    staging = await fs.promises.mkdtemp(path.join(clientPaths().BRIMLET_HOME, `${STAGING_PREFIX}${process.pid}-`))
    const newRoot = path.join(staging, 'new')
    await unpackRuntime(descriptor, newRoot)
    // Inspected while the managed folder is still untouched, so a refused tree costs the user
    // nothing.
    if (!inspectDiriDuzuRuntimeRootSync(newRoot))
      throw new Error('bundled runtime content is incomplete or version mismatched')
    const info = await replaceManagedRoot(newRoot, path.join(staging, 'old'))
    // The path is the same as before although the files are new, so what is cached about edits has
    // to go before they are asked for.
    clearDiriDuzuRuntimePatchCache()
    ensureDiriDuzuRuntimePatchesSync(info)
    writeManagedDiriDuzuRuntimeState(info, {
      sourceType: descriptor.sourceType,
      sourceLabel: descriptor.sourceLabel,
      archive: descriptor.archive,
      archivePath: descriptor.sourceType === 'archive' ? descriptor.archivePath : '',
      sha256: descriptor.sha256,
    })
    // Nobody waits for the probes: the installed package is found without the PATH.
    setImmediate(() => void invalidatePathCache())
    return { success: true, alreadyInstalled: false, info, descriptor }
  } catch (error) {
    return { success: false, alreadyInstalled: false, error: messageOf(error, 'runtime_extract_failed'), descriptor }
  } finally {
    // After a first install `new` has moved out and there is no `old`, so removing the empty
    // folder is enough. Otherwise the replaced tree goes here, and `isStaging` falls only after
    // that.
    if (staging !== '' && !removeEmptyFolder(staging)) await removeTree(staging)
    isStaging = false
  }
}

/** Makes sure that the managed copy of the target version is there. A valid copy is never replaced. */
export const ensureBundledDiriDuzuRuntimeInstalled = singleFlight(installRuntime)

/** Of a copy whose files nobody has noted, only a start that failed tells. */
let isKnownDamaged = false
/**
 * Never lowered again, so a copy whose files were not noted is replaced on suspicion at most once
 * in the life of this process.
 */
let wasReplacedOnSuspicion = false

/** What a gateway says, or the lack of its program, when the new copy that a failed start got has lost files, too. */
export function hasNewCopyLostFiles(lastWords: string): boolean {
  if (!wasReplacedOnSuspicion) return false
  const packageRoot = path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, 'node_modules', 'diriduzu')
  const about = readJsonFileSafe(path.join(packageRoot, 'package.json'), null)
  // Only the object form of `bin` is looked at; with any other form, or an unreadable package
  // file, the gateway's last words alone decide.
  const programs = isPlainObject(about) && isPlainObject(about.bin) ? Object.values(about.bin) : []
  return (
    /Cannot find (?:module|package)/.test(lastWords) ||
    programs.some((file) => typeof file === 'string' && !fs.existsSync(path.join(packageRoot, file)))
  )
}

/**
 * After a gateway did not start: true when its copy was damaged and is whole again. What was never noted is replaced
 * once, since another start from it would only fail the same way.
 */
export async function replaceDamagedRuntime(): Promise<boolean> {
  const isWhole = await isRuntimeWhole()
  // A copy known to be whole is not the cause. One known to be damaged is replaced each time, an
  // unnoted one only the first time, and neither without a packaged runtime to take its place.
  if (
    isWhole === true ||
    (isWhole === undefined && wasReplacedOnSuspicion) ||
    !resolveBundledDiriDuzuRuntimeDescriptorSync()
  )
    return false
  logLine('后台服务的文件已损坏，正在重新安装...')
  // Both go up before the install starts: without the first, `installRuntime` would accept an
  // unnoted copy and replace nothing.
  isKnownDamaged = wasReplacedOnSuspicion = true
  const result = await ensureBundledDiriDuzuRuntimeInstalled()
  if (!result.success) logLine(`后台服务重新安装失败：${result.error}`, 'stderr')
  return result.success && !result.alreadyInstalled
}

// ── The page's request ─────────────────────────────────────────────────────

async function answerInstallRequest(): Promise<InstallAnswer> {
  await removeAbandonedStaging()
  const effective = resolveEffectiveDiriDuzuRuntimeInfoSync()
  // The runtime may be the managed copy or a tree that lies unpacked with the client. Only a
  // definite false leads on to an install; undefined is accepted.
  if (effective && (await isRuntimeWhole()) !== false) {
    const version = effective.raw || DIRIDUZU_TARGET_VERSION
    logLine(`${describeEffectiveDiriDuzuRuntimeSource(effective)} 已就绪：${version}`)
    const method = effective.runtimeSource === 'managed' ? 'managed-runtime-existing' : 'bundled-runtime-direct'
    return { success: true, method, version, alreadyInstalled: true, runtimeSource: effective.runtimeSource }
  }
  const result = await ensureBundledDiriDuzuRuntimeInstalled()
  if (result.success) {
    const { alreadyInstalled, info } = result
    const version = info.raw || DIRIDUZU_TARGET_VERSION
    logLine(
      alreadyInstalled ? `检测到托管 DiriDuzu runtime 已就绪：${version}` : `已部署内置 DiriDuzu runtime：${version}`,
    )
    return {
      success: true,
      method: alreadyInstalled ? 'managed-runtime-existing' : 'managed-runtime-bundled',
      version,
      alreadyInstalled,
    }
  }
  // The text is for the user. The untranslated reason goes back beside it as `code`, so callers
  // need not read the sentence.
  const error =
    result.error === 'missing_bundled_runtime'
      ? `当前包内未找到 ${DIRIDUZU_TARGET_VERSION} 的可部署 DiriDuzu runtime`
      : `内置 DiriDuzu runtime 部署失败：${result.error || 'unknown_error'}`
  logLine(error, 'stderr')
  return { success: false, error, code: result.error || 'bundled_runtime_unavailable' }
}

/** Answers the page's request to install the gateway, and logs it to a file of its own. */
export const installDiriDuzu = singleFlight(async (): Promise<InstallAnswer> => {
  // The capture is reset before the first line is logged, otherwise the heading would land in the
  // previous file.
  resetLauncherLogCapture('launcher-install')
  announceLauncherLogFile()
  logLine('\n--- 安装 DiriDuzu ---')
  try {
    return await answerInstallRequest()
  } finally {
    // Runs after a failure too, since a run that fails late may already have replaced the folder
    // that the cached report describes.
    invalidateDetectEnvCache()
  }
})
