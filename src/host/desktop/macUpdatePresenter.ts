/*
 * Starts a helper application from a copy outside the client's bundle and exchanges files with it
 * in one folder for each session. launch cancels the former session, prepares the copy, records
 * the new session, opens the helper and waits for its ready file. The active-session file carries
 * the session over the restart: the next run of the client has nothing in memory, so
 * signalAppReady finds the folder there. signalAppReady and markInstallFailed each leave a file in
 * that folder and then forget the session. Folders read from a file are checked to lie below the
 * sessions folder before anything is written into them.
 */
import { createHash, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Application } from '#shell/index.ts'
import { readRecord, readText } from '#shared/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { machine } from '../core/machine.ts'
import { isSafeChildPath } from '../core/paths.ts'
import { writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

/**
 * While macOS replaces the client, the client is gone. A small application of its own keeps a window on screen until the
 * new version is there. It runs outside the bundle that is replaced, and both sides talk through files in a folder.
 */

const PRESENTER_APP_NAME = 'quelvar Update Presenter.app'
const PRESENTER_EXECUTABLE_NAME = 'QuelvarUpdatePresenter'
const ACTIVE_SESSION_FILE_NAME = 'active-session.json'
const PRESENTER_READY_FILE_NAME = 'presenter-ready'
const APP_READY_FILE_NAME = 'app-ready.json'
const INSTALL_FAILED_FILE_NAME = 'install-failed.json'
const CANCEL_FILE_NAME = 'cancel'
const SHOWN_WITHIN_MS = 6000

export type PresenterSession = {
  sessionId: string
  sessionDirectory: string
  presenterAppPath: string
  appBundlePath: string
  sourceVersion: string
  targetVersion: string
  createdAt: string
}
export type PresenterLaunch = { sourceVersion?: string; targetVersion?: string; appBundlePath?: string }
export type AppReadyAnswer = {
  signaled: boolean
  reason?: string
  error?: string
  sessionId?: string
  currentVersion?: string
  targetVersion?: string
}
type Options = {
  app: Pick<Application, 'version' | 'isPackaged' | 'paths'>
  platform?: NodeJS.Platform
  arch?: string
  log?: (stream: 'stdout' | 'stderr', text: string) => void
}
export type MacUpdatePresenterManager = ReturnType<typeof createMacUpdatePresenterManager>

// ── Texts and places ───────────────────────────────────────────────────────

const sanitizePathSegment = (value: string, fallback = 'unknown') =>
  value
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '') || fallback

/** Versions are compared without a leading "v" and without what a build adds. */
const normalizeVersion = (version: string): string => version.trim().replace(/^v/i, '').replace(/\+.*$/s, '')

/** The innermost application that holds a program; empty for one that is in none. */
export function resolveMacApplicationBundlePath(executable = process.execPath): string {
  // Cuts at the last "/Contents/MacOS/", so "/Applications/A.app/Contents/MacOS/A" gives
  // "/Applications/A.app". Without a match lastIndexOf gives -1, and Math.max turns that into an
  // empty text; slice would otherwise just drop the last character.
  const place = path.resolve(executable)
  const bundle = place.slice(0, Math.max(0, place.lastIndexOf(path.join(path.sep, 'Contents', 'MacOS', path.sep))))
  return /\.app$/i.test(bundle) ? bundle : ''
}

async function waitForFile(file: string, limitMs = 5000, intervalMs = 60): Promise<boolean> {
  // Looks before it compares the time, so a file that is already there counts even with a limit of
  // zero. performance.now() does not jump when the system clock is set.
  for (const end = performance.now() + limitMs; !fs.existsSync(file);) {
    if (performance.now() >= end) return false
    await new Promise((resolve) => {
      setTimeout(resolve, intervalMs)
    })
  }
  return true
}

function ensureInsideRoot(root: string, target: string): string {
  if (!isSafeChildPath(root, target)) throw new Error(`更新展示进程路径超出允许目录: ${target}`)
  return path.resolve(target)
}

const executableOf = (application: string) => path.join(application, 'Contents', 'MacOS', PRESENTER_EXECUTABLE_NAME)

function writeJsonFileAtomic(file: string, content: object): void {
  // Creates the folder too: a session folder comes into being when its session.json is written.
  ensureDirSync(path.dirname(file))
  writeJsonFileWithTrailingNewline(file, content)
}

function readJsonFile(file: string): Record<string, unknown> | undefined {
  try {
    const record = readRecord(safeParseJson(fs.readFileSync(file, 'utf8')))
    // A file that is missing, unreadable, malformed or empty of fields gives undefined, so callers
    // have a single case for "no session".
    return Object.keys(record).length > 0 ? record : undefined
  } catch {
    return undefined
  }
}

function runTool(tool: string, args: string[], timeout: number, failure: string): void {
  const { status, error, stdout, stderr } = machine().spawnSync(tool, args, { timeout, encoding: 'utf8' })
  // A tool that a signal ended has a null status and counts as failed as well. What the tool wrote
  // itself is preferred as the message, stderr before stdout.
  if (error || status !== 0)
    throw new Error((stderr ?? '').trim() || (stdout ?? '').trim() || messageOf(error, failure))
}

// ── Manager ────────────────────────────────────────────────────────────────

export function createMacUpdatePresenterManager({
  app,
  platform = machine().platform,
  arch = machine().arch,
  log = () => undefined,
}: Options) {
  const root = path.join(app.paths.data, 'update-presenter')
  const sessions = path.join(root, 'sessions')
  const activeSessionFile = path.join(root, ACTIVE_SESSION_FILE_NAME)

  const resolveBundledPresenterPath = () =>
    app.isPackaged
      ? path.join(path.dirname(app.paths.resources), 'Helpers', PRESENTER_APP_NAME)
      : path.join(app.paths.application, 'resources', 'update-presenter', `darwin-${arch}`, PRESENTER_APP_NAME)

  const checkSessionFolder = (folder: string) => {
    const checked = ensureInsideRoot(sessions, folder)
    // The sessions folder itself is refused, since a file written there would belong to no
    // session.
    if (checked === path.resolve(sessions)) throw new Error('更新展示会话目录无效')
    return checked
  }
  const forgetActive = (sessionId: string) => {
    // Removes the record only while it still names this session, so a session that ends late
    // cannot wipe out a newer one.
    if (readJsonFile(activeSessionFile)?.sessionId === sessionId) fs.rmSync(activeSessionFile, { force: true })
  }
  const cancelSession = (folder: unknown) => {
    try {
      fs.writeFileSync(path.join(checkSessionFolder(readText(folder)), CANCEL_FILE_NAME), '')
    } catch {
      // Its presenter gives up by itself some time.
    }
  }

  /** One copy for each version of the client and of the presenter. */
  const syncPresenterOutsideApplicationBundle = (): string => {
    if (platform !== 'darwin') throw new Error('更新展示进程仅支持 macOS')
    const builtIn = resolveBundledPresenterPath()
    if (!fs.existsSync(executableOf(builtIn))) throw new Error(`未找到内置更新展示进程: ${builtIn}`)
    // Only the executable is hashed. A presenter with a changed executable gets a folder of its
    // own even under the same client version, for example "1.8.0-" and twelve hex digits; other
    // changed files alone would not cause a new copy.
    const hash = createHash('sha256')
      .update(fs.readFileSync(executableOf(builtIn)))
      .digest('hex')
      .slice(0, 12)
    const helpers = path.join(root, 'helpers')
    const target = ensureInsideRoot(
      helpers,
      path.join(helpers, `${sanitizePathSegment(app.version, 'current')}-${hash}`, PRESENTER_APP_NAME),
    )
    // The executable is enough to show that the copy is complete, because a copy gets this name
    // only by the rename below.
    if (fs.existsSync(executableOf(target))) return target

    // Lies beside the target, so the rename stays within one file system. Process number and time
    // keep the copies of two running clients apart.
    const copy = `${target}.copy-${process.pid}-${machine().now()}`
    ensureDirSync(path.dirname(target))
    try {
      fs.rmSync(copy, { recursive: true, force: true })
      runTool('/usr/bin/ditto', [builtIn, copy], 15_000, '复制更新展示进程失败')
      if (!fs.existsSync(executableOf(copy))) throw new Error('复制后的更新展示进程不完整')
      // A folder without its executable may still stand here, and a rename does not replace a
      // directory that has content.
      fs.rmSync(target, { recursive: true, force: true })
      fs.renameSync(copy, target)
    } finally {
      // After a successful rename there is nothing left to remove, which force accepts; after a
      // failure this clears away the partial copy.
      fs.rmSync(copy, { recursive: true, force: true })
    }
    return target
  }

  // "-n" opens a new instance even if an older presenter still runs, and what follows "--args"
  // goes to the application. The open command does not wait for a window, so its success only
  // means that the start was accepted; launch waits for the ready file for that reason.
  const startPresenter = (session: PresenterSession) =>
    runTool(
      '/usr/bin/open',
      [
        '-n',
        '-a',
        session.presenterAppPath,
        '--args',
        '--session-dir',
        session.sessionDirectory,
        '--app-path',
        session.appBundlePath,
        '--source-version',
        session.sourceVersion,
        '--target-version',
        session.targetVersion,
        '--log-path',
        path.join(machine().homeDir, 'Library', 'Caches', 'ai.quelvar.client.ShipIt'),
      ],
      5000,
      '启动更新展示窗口失败',
    )

  /** Answers once the window is on screen. */
  async function launch(wish: PresenterLaunch): Promise<PresenterSession> {
    const appBundlePath = readText(wish.appBundlePath) || resolveMacApplicationBundlePath()
    // Checked before the former session is cancelled, so a launch that cannot work leaves that
    // session as it was.
    if (appBundlePath === '' || !fs.existsSync(appBundlePath)) throw new Error('未能确定当前 quelvar 应用路径')
    cancelSession(readJsonFile(activeSessionFile)?.sessionDirectory)
    const presenterAppPath = syncPresenterOutsideApplicationBundle()
    const now = machine().now()
    // Time and process number make the name readable, and the random part keeps two launches
    // within one millisecond apart.
    const sessionId = `${now}-${process.pid}-${randomBytes(6).toString('hex')}`
    const session: PresenterSession = {
      sessionId,
      sessionDirectory: checkSessionFolder(path.join(sessions, sessionId)),
      presenterAppPath,
      appBundlePath,
      sourceVersion: readText(wish.sourceVersion) || app.version,
      targetVersion: readText(wish.targetVersion),
      createdAt: new Date(now).toISOString(),
    }
    // Both records are written before the start, because the presenter is handed the folder and
    // may read it at once.
    writeJsonFileAtomic(path.join(session.sessionDirectory, 'session.json'), session)
    writeJsonFileAtomic(activeSessionFile, session)
    try {
      startPresenter(session)
      if (!(await waitForFile(path.join(session.sessionDirectory, PRESENTER_READY_FILE_NAME), SHOWN_WITHIN_MS)))
        throw new Error('更新展示窗口未能及时显示，请重试')
    } catch (error) {
      // The presenter may still appear after the time limit, so it is told to cancel. Forgetting
      // the session keeps the next start of the client from signalling a window that was given up.
      cancelSession(session.sessionDirectory)
      forgetActive(sessionId)
      throw error
    }
    log('stdout', `[mac-update-presenter] ready session=${sessionId} target=${session.targetVersion || '<unknown>'}\n`)
    return session
  }

  /** The installation ended before the client did: the window tells why. */
  function markInstallFailed(
    session: Pick<PresenterSession, 'sessionId' | 'sessionDirectory'> | undefined,
    error: unknown,
  ): boolean {
    // Answers false instead of throwing, both without a session and when writing fails, so the
    // caller's own error handling can go on.
    if (!session?.sessionDirectory) return false
    try {
      writeJsonFileAtomic(path.join(checkSessionFolder(session.sessionDirectory), INSTALL_FAILED_FILE_NAME), {
        message: messageOf(error, '安装未能完成，请重新打开 quelvar 后重试。'),
        failedAt: new Date(machine().now()).toISOString(),
      })
      // Comes after the write: if that fails, the session stays on record.
      forgetActive(session.sessionId)
      return true
    } catch {
      return false
    }
  }

  /** The new version is on screen, so the presenter may go. The old one, back after a failed installation, changes nothing. */
  function signalAppReady(running: { currentVersion?: string } = {}): AppReadyAnswer {
    if (platform !== 'darwin') return { signaled: false, reason: 'not-darwin' }
    const active = readJsonFile(activeSessionFile)
    if (!active) return { signaled: false, reason: 'no-active-session' }
    const currentVersion = normalizeVersion(readText(running.currentVersion) || app.version)
    const targetVersion = normalizeVersion(readText(active.targetVersion))
    // An unknown version on either side counts as a match, since launch may have recorded an empty
    // target. "v1.8.0+12" and "1.8.0" are equal here, as both become "1.8.0".
    if (currentVersion !== '' && targetVersion !== '' && currentVersion !== targetVersion) {
      log(
        'stderr',
        `[mac-update-presenter] app-ready skipped because version mismatched current=${currentVersion} target=${targetVersion}\n`,
      )
      // The session is not forgotten here, so a later start of the target version can still signal
      // it.
      return { signaled: false, reason: 'version-mismatch', currentVersion, targetVersion }
    }
    const sessionId = readText(active.sessionId)
    try {
      const folder = checkSessionFolder(readText(active.sessionDirectory))
      writeJsonFileAtomic(path.join(folder, APP_READY_FILE_NAME), {
        version: currentVersion,
        readyAt: new Date(machine().now()).toISOString(),
      })
      // Inside the try as well: a record that cannot be removed is also answered as
      // 'write-failed'.
      forgetActive(sessionId)
    } catch (error) {
      return { signaled: false, reason: 'write-failed', error: messageOf(error) }
    }
    log('stdout', `[mac-update-presenter] app-ready session=${sessionId} version=${currentVersion}\n`)
    return { signaled: true, sessionId, currentVersion }
  }

  return { launch, markInstallFailed, signalAppReady, resolveBundledPresenterPath, resolveRootDirectory: () => root }
}
