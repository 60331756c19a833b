import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import type { ApplicationPaths, DesktopShell, Rectangle, Refusable } from '../index.ts'
import { openAutomation } from './automation.ts'
import type { BrowserProcess } from './browserProcess.ts'
import { createBundleUpdater } from './bundleUpdater.ts'
import { openCaptureWindow } from './captureWindow.ts'
import { createMessageRoad } from './channels.ts'
import { createClipboard, createOpener } from './desktop.ts'
import { createDialogs } from './dialogs.ts'
import { findDownloadsFolder } from './downloadsFolder.ts'
import { createDownloadDesk } from './downloads.ts'
import { serveEmbeddedViews } from './embeddedViews.ts'
import { createHiddenBrowsers } from './hiddenBrowsers.ts'
import { launchChromium, type Launched, type LaunchOptions } from './launch.ts'
import { createMicrophone } from './microphone.ts'
import { askListeners, createNotice, createSecret } from './notices.ts'
import { createProtectedStorage } from './protectedStorage.ts'
import type { ProtocolSession } from './protocol.ts'
import { openRoad } from './road.ts'
import { createStorageSession, type SessionRules } from './storageSession.ts'
import { keepPlace, readPlace } from './windowPlace.ts'
import { openMainWindow, type ShellWindow } from './window.ts'
import { readWorkArea } from './windowSize.ts'

export type ChromiumShellOptions = LaunchOptions & {
  name: string
  version: string
  isPackaged: boolean
  /** The client's program files, and the resources that ship with them. */
  applicationFolder: string
  resourcesFolder: string
  /** Lets a test drive the page; see `automation.ts`. `QUELVAR_AUTOMATION=<file>` asks for that too. */
  automationFile?: string
}

const LAST_WRITES_MS = 3000

/** The shell of an installed browser, which may have been started already. */
export async function createChromiumShell(options: ChromiumShellOptions, launched?: Launched): Promise<DesktopShell> {
  const env = options.env ?? process.env
  const { program, headless, extraArguments, door, proxy, browserProcess } = launched ?? (await launchChromium(options))
  const road = openRoad(door, createSecret(), proxy)
  const socketKey = createSecret()
  const { connection } = browserProcess
  const { browser } = connection
  const messages = createMessageRoad()

  const mainTarget = Promise.withResolvers<{ id: string; session: ProtocolSession }>()
  mainTarget.promise.catch(() => undefined)
  let mainTargetId: string | undefined
  let window: ShellWindow | undefined
  const hidden = createHiddenBrowsers({ program, extraArguments, dataFolder: options.dataFolder })

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const session = connection.session(sessionId)
    if (targetInfo.type === 'page' && !mainTargetId) {
      mainTargetId = targetInfo.targetId
      mainTarget.resolve({ id: mainTargetId, session })
    } else if (targetInfo.type === 'page' && !targetInfo.url.startsWith('devtools:')) {
      // The client has one window. Whatever opened another one, it goes before it has loaded anything.
      browser.tell('Target.closeTarget', { targetId: targetInfo.targetId })
      return
    }
    if (waitingForDebugger) session.tell('Runtime.runIfWaitingForDebugger')
  })
  browser.on('Target.detachedFromTarget', ({ sessionId }) => connection.drop(sessionId))
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId === mainTargetId) window?.giveGone(status, errorCode)
  })
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId === mainTargetId) endWindow()
  })
  browser.tell('Target.setDiscoverTargets', { discover: true })
  browser.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  connection.onClosed(() => {
    void browserProcess.explainEnd().then((text) => mainTarget.reject(new Error(text)))
    endWindow()
  })

  // ── Application ──
  const notices = {
    beforeQuit: createNotice<[Refusable]>(),
    allWindowsClosed: createNotice(),
    quitForUpdate: createNotice(),
  }
  let name = options.name
  let isQuitting = false
  let isEnding = false
  const endWindow = () => {
    if (!window || window.host.isDestroyed()) return
    window.giveClosed()
    if (isQuitting) exit(0)
    else notices.allWindowsClosed.give()
  }
  const exit = (code: number) => {
    if (isEnding) return
    isEnding = true
    window?.expectToLeave()
    void Promise.all([endBrowser(browserProcess), hidden.closeAll()]).then(() => {
      road.close()
      process.exit(code)
    })
  }
  const quit = () => {
    if (isQuitting || isEnding || !askListeners(notices.beforeQuit)) return
    isQuitting = true
    if (!window || window.host.isDestroyed()) exit(0)
    else if (!window.close()) isQuitting = false
  }

  const paths: ApplicationPaths = {
    home: homedir(),
    downloads: path.join(homedir(), 'Downloads'),
    temporary: tmpdir(),
    application: options.applicationFolder,
    resources: options.resourcesFolder,
    data: options.dataFolder,
  }
  void findDownloadsFolder({ platform: process.platform, env, home: paths.home }).then((folder) => {
    paths.downloads = folder
  })
  const askForPlace: SessionRules['answerDownload'] = ({ suggestedName }) => ({
    action: 'ask',
    title: name,
    buttonLabel: '保存',
    defaultPath: path.join(paths.downloads, path.basename(suggestedName) || 'download'),
  })
  let pageOrigin = road.pageOrigin
  const pageSession = createStorageSession('', askForPlace)
  void pageSession.join({ browser, origin: () => pageOrigin })
  const sessions = new Map<string, SessionRules>()
  const sessionOf = (partition: string) => {
    const session = sessions.get(partition) ?? createStorageSession(partition, askForPlace)
    sessions.set(partition, session)
    return session
  }
  const dialogs = createDialogs({ env, headless, window: () => window })
  const downloads = createDownloadDesk({ folder: path.join(options.dataFolder, 'downloads'), dialogs })
  downloads.watch({ browser, session: pageSession })

  let listUnsavedViews = async (): Promise<string[]> => []
  const shell: DesktopShell = {
    app: {
      whenReady: async () => {
        await mainTarget.promise
      },
      get name() {
        return name
      },
      setName: (next) => {
        name = next
      },
      version: options.version,
      isPackaged: options.isPackaged,
      paths,
      countDownloads: downloads.countRunning,
      listUnsavedViews: () => listUnsavedViews(),
      onBeforeQuit: notices.beforeQuit.on,
      onAllWindowsClosed: notices.allWindowsClosed.on,
      onQuitForUpdate: notices.quitForUpdate.on,
      onServiceProcessGone: browserProcess.onServiceProcessGone,
      onGraphicsProcessCrashed: browserProcess.onGraphicsProcessCrashed,
      quit,
      quitForUpdate: () => {
        notices.quitForUpdate.give()
        quit()
      },
      exit,
    },
    displays: { workArea: async (matching?: Rectangle) => readWorkArea((await mainTarget.promise).session, matching) },
    dialogs,
    clipboard: createClipboard(() => window, pageSession),
    opener: createOpener(env),
    channels: { handle: messages.handle, on: messages.on },
    // Node.js itself runs the host, so it needs no switch to run another script.
    scriptRuntime: { executable: process.execPath, env: {}, version: process.versions.node },
    protectedStorage: createProtectedStorage({ folder: options.dataFolder, env }),
    microphone: createMicrophone(),
    createMainWindow: async (windowOptions) => {
      const target = await mainTarget.promise
      const filesName = createSecret()
      const filePathsChannel = `shell:${createSecret()}`
      const openChannel = `shell:${createSecret()}`
      const viewChannel = `shell:${createSecret()}`
      const socketAddress = `${road.pageOrigin.replace('http', 'ws')}/${socketKey}`
      const pageAddress = 'address' in windowOptions.page ? windowOptions.page.address : `${road.pageOrigin}/`
      pageOrigin = new URL(pageAddress).origin
      road.onPageSocket((request, socket, head) => {
        if (request.url === `/${socketKey}` && request.headers.origin === pageOrigin)
          messages.accept(request, socket, head, pageAddress)
        else socket.destroy()
      })
      messages.handle(filePathsChannel, (_sender, count: number) => readFilePaths(target.session, filesName, count))
      window = openMainWindow({
        connection,
        target,
        road,
        options: windowOptions,
        session: {
          ...pageSession,
          rewriteLoopbackSocketHeaders: road.rewriteSocketHeaders,
          clearCache: async () => void (await target.session.send('Network.clearBrowserCache')),
        },
        transport: { socketAddress, filesName, filePathsChannel, openChannel, viewChannel },
        send: messages.send,
        firstPlace: readPlace(options.dataFolder),
        keepPlace: (place) => keepPlace(options.dataFolder, place),
      })
      const { giveNewWindowRequest } = window
      messages.on(openChannel, (_sender, address: string) => giveNewWindowRequest(address))
      const views = { channel: viewChannel, messages, hidden, window, dialogs, downloads, sessionOf }
      listUnsavedViews = serveEmbeddedViews(views)
      // Nobody would see them, and whoever drives the window would wait for them.
      if (headless) window.host.openDeveloperTools = () => undefined
      return window.host
    },
    createCaptureWindow: (captureOptions) => openCaptureWindow({ hidden, sessionOf }, captureOptions),
    ...(process.platform === 'darwin'
      ? ({
          createBundleUpdater: (settings) =>
            createBundleUpdater(settings, { version: options.version, quit: () => shell.app.quitForUpdate() }),
        } satisfies Partial<DesktopShell>)
      : {}),
  }
  const automationFile = options.automationFile ?? env['QUELVAR_AUTOMATION']
  if (automationFile) openAutomation(connection, automationFile, () => window?.expectToLeave())
  return shell
}

/** Paths of the files that the page holds ready under a name which only its transport and the shell know. */
async function readFilePaths(page: ProtocolSession, filesName: string, count: number): Promise<string[]> {
  const paths: string[] = []
  for (let at = 0; at < count; at++) {
    const { result } = await page.send('Runtime.evaluate', {
      expression: `globalThis[${JSON.stringify(filesName)}]?.[${at}]`,
      objectGroup: filesName,
    })
    paths.push(result.objectId ? (await page.send('DOM.getFileInfo', { objectId: result.objectId })).path : '')
  }
  page.tell('Runtime.releaseObjectGroup', { objectGroup: filesName })
  return paths
}

/** The browser writes what its pages stored before it ends; one that hangs is ended. */
async function endBrowser(browserProcess: BrowserProcess): Promise<void> {
  browserProcess.connection.browser.tell('Browser.close')
  const timer = setTimeout(browserProcess.kill, LAST_WRITES_MS)
  await browserProcess.ended
  clearTimeout(timer)
}
