import fs from 'node:fs'
import type { MainWindow, PageSource, Size } from '#shell/index.ts'
import type { BuildValues } from '#bridge/index.ts'
import { createTurns } from '#shared/async.ts'
import { resolveBundledResourcePath } from '../core/clientHome.ts'
import { recordDiagnosticEvent } from '../core/diagnostics.ts'
import { appendLauncherLogFile, logLine } from '../core/launcherLog.ts'
import { quitState } from './lifecycle.ts'
import { isMac, isWindows, machine } from '../core/machine.ts'
import { installPagePolicies, rewriteLoopbackOrigins } from './pagePolicies.ts'
import { messageOf } from '../core/failures.ts'
import { mainWindow, setMainWindow, shell } from '../core/shellAccess.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { getOptimalWindowSize, resolveManagedWindowResize } from './windowSize.ts'

const RENDERER_AUTO_RELOAD_WINDOW_MS = 60_000
const RENDERER_AUTO_RELOAD_LIMIT = 1
const RENDERER_AUTO_RELOAD_DELAY_MS = 600

export type ClientPage = {
  source: PageSource
  /** The built bridge script: one classic script that expects `transport` and `buildValues`. */
  bridgeScriptPath: string
  buildValues: BuildValues
}

const originOf = (source: PageSource) => {
  try {
    return 'address' in source ? new URL(source.address).origin : ''
  } catch {
    return ''
  }
}

function resolveIcon(): string | undefined {
  return ['app-icon.png', 'logo.png']
    .map((name) => resolveBundledResourcePath(name))
    .find((file) => fs.existsSync(file))
}

/** Creates the client's one window, with everything that guards it, and loads the page. */
export async function createWindow(page: ClientPage): Promise<void> {
  migrateSettings()
  const rendererOrigin = originOf(page.source)
  const platform = machine().platform
  const icon = resolveIcon()
  const size = getOptimalWindowSize(await shell().displays.workArea(), platform)
  const window = await shell().createMainWindow({
    ...size,
    title: 'quelvar',
    sizeOf: isMac() ? 'window' : 'page',
    backgroundColor: '#07111d',
    ...(icon ? { icon } : {}),
    ...(isMac()
      ? ({ titleBar: { style: 'hidden-inset', buttons: { x: 10, y: 12 } }, vibrancy: 'under-window' } as const)
      : {}),
    menu: isMac(),
    page: page.source,
    bridgeScript: `const buildValues = ${JSON.stringify(page.buildValues)};\n${fs.readFileSync(page.bridgeScriptPath, 'utf8')}`,
  })
  setMainWindow(window)
  attachMainWindowDiagnostics(window)
  attachMainWindowCloseConfirmation(window)
  installPagePolicies(window, rendererOrigin)
  installKeyboardShortcuts(window)
  const isDevelopmentPage = 'address' in page.source
  if (!isDevelopmentPage) rewriteLoopbackOrigins(window.session)

  if (isWindows()) window.show()
  else
    window.onReadyToShow(() => {
      window.show()
      if (isMac()) tellUpdatePresenter()
    })
  window.onClosed(() => setMainWindow(undefined))
  window.onPageReplaced(() => noteLossByClosing(''))
  await window.load()
  if (isDevelopmentPage) window.openDeveloperTools()
}

/** An old setting that cannot be carried over must not keep the window away. */
function migrateSettings(): void {
  try {
    laterSteps.migrateBundledFeishuPluginConfigIfNeeded()
  } catch (error) {
    appendLauncherLogFile('stderr', `[host] the settings of the Feishu plugin were not migrated: ${messageOf(error)}\n`)
  }
}

/** After an update on macOS a small program covers the restart; it leaves when the client is there. */
function tellUpdatePresenter(): void {
  const answer = laterSteps.signalAppReady({ currentVersion: shell().app.version })
  if (answer.reason === 'write-failed') recordDiagnosticEvent('mac-update-presenter-handoff-failed', answer)
}

const resizes = createTurns()

/** "launcher:resize": the page asks, the display decides. Each wish starts from the size that the one before has left. */
export const requestMainWindowResize = (wish: Size & { resizable?: boolean }): Promise<void> =>
  // A window that closes meanwhile needs no size.
  resizes('main', () => resizeMainWindow(wish)).catch(() => undefined)

async function resizeMainWindow(wish: Size & { resizable?: boolean }): Promise<void> {
  const window = mainWindow()
  if (!window) return
  const bounds = await window.bounds()
  const next = resolveManagedWindowResize(
    wish,
    bounds,
    getOptimalWindowSize(await shell().displays.workArea(bounds), machine().platform),
  )
  if (window.isDestroyed()) return
  window.setResizable(true)
  window.setMinimumSize({ width: next.minWidth, height: next.minHeight })
  if (next.width !== bounds.width || next.height !== bounds.height) {
    await window.setSize({ width: next.width, height: next.height })
    await window.center()
  }
  if (typeof wish.resizable === 'boolean') window.setResizable(wish.resizable)
}

/** What the page would lose with its window, in a sentence. */
let lossByClosing = ''
export function noteLossByClosing(loss: string): void {
  lossByClosing = loss
}

export function attachMainWindowCloseConfirmation(window: MainWindow): void {
  let closeConfirmed = false
  let confirmationPending = false
  if (isWindows())
    window.onLogonEnding(() => {
      quitState.applicationQuitInProgress = true
    })

  const ask = async () => {
    try {
      const downloads = shell().app.countDownloads()
      const unsaved = await shell().app.listUnsavedViews()
      const losses = [
        lossByClosing,
        unsaved.length ? '打开的应用里还有内容没有保存，关闭后会丢失。' : '',
        downloads ? `还有 ${downloads} 个文件正在下载，关闭后不会保存。` : '',
        '关闭后，正在进行的任务可能会中断。',
      ]
      const answer = await shell().dialogs.showMessageBox({
        kind: 'question',
        title: '关闭 quelvar',
        message: '确定要关闭客户端吗？',
        detail: losses.filter(Boolean).join('\n'),
        buttons: ['取消', '关闭客户端'],
        defaultButton: 0,
        cancelButton: 0,
      })
      if (answer !== 1 || window.isDestroyed()) return
      closeConfirmed = true
      window.close()
    } catch (error) {
      recordDiagnosticEvent('window-close-confirmation-failed', { message: messageOf(error) })
    } finally {
      confirmationPending = false
    }
  }
  window.onClose((request) => {
    if (quitState.applicationQuitInProgress || closeConfirmed) return
    request.refuse()
    if (confirmationPending) return
    confirmationPending = true
    void ask()
  })
}

const rendererAutoReloadAtList: number[] = []

/** A page that keeps failing is reloaded once a minute at most; a clean exit is never reloaded. */
export function shouldAutoReloadRendererAfterGone(
  { reason }: { reason: string },
  now = machine().steadyNow(),
): boolean {
  if (reason === 'clean-exit') return false
  const recent = rendererAutoReloadAtList.filter((at) => now - at < RENDERER_AUTO_RELOAD_WINDOW_MS)
  rendererAutoReloadAtList.splice(0, Infinity, ...recent)
  if (recent.length >= RENDERER_AUTO_RELOAD_LIMIT) return false
  rendererAutoReloadAtList.push(now)
  return true
}

export function attachMainWindowDiagnostics(window: MainWindow): void {
  const state = () => ({ focused: window.isFocused(), visible: window.isVisible() })
  window.onUnresponsive(() => recordDiagnosticEvent('window-unresponsive', state()))
  window.onResponsive(() => recordDiagnosticEvent('window-responsive', state()))
  window.onLoadFailed(({ isMainFrame, ...failure }) => {
    if (isMainFrame) recordDiagnosticEvent('renderer-did-fail-load', failure)
  })
  window.onPageGone((details) => {
    recordDiagnosticEvent('render-process-gone', details)
    if (!shouldAutoReloadRendererAfterGone(details)) return
    setTimeout(() => {
      if (window.isDestroyed()) return
      window
        .reload()
        .catch((error: unknown) => recordDiagnosticEvent('renderer-auto-reload-failed', { message: messageOf(error) }))
    }, RENDERER_AUTO_RELOAD_DELAY_MS)
  })
}

function installKeyboardShortcuts(window: MainWindow): void {
  const developerTools = [{ key: 'F12' }, { key: 'I', control: true, shift: true }]
  const refresh = isWindows() ? [{ key: 'F5' }, { key: 'R', control: true }] : []
  window.takeKeys([...developerTools, ...refresh], (input) => {
    if (input.type !== 'keyDown') return
    const key = input.key.trim().toUpperCase()
    if (key === 'F12' || key === 'I') {
      const open = window.isDeveloperToolsOpen()
      if (open) window.closeDeveloperTools()
      else window.openDeveloperTools()
      logLine(`[shortcut] devtools ${open ? 'closed' : 'opened'} via F12/Ctrl+Shift+I`)
    } else if (key === 'R' && input.control && input.shift) {
      logLine('[shortcut] renderer hard reload requested via Ctrl+Shift+R')
      window.reloadIgnoringCache().catch(() => undefined)
    } else {
      logLine('[shortcut] renderer reload requested via F5/Ctrl+R')
      window.reload().catch(() => undefined)
    }
  })
}
