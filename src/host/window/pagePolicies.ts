import path from 'node:path'
import type { EmbeddedView, MainWindow, PageStorageSession, StorageSession } from '#shell/index.ts'
import { shell } from '../core/shellAccess.ts'
import {
  parseWebAddress,
  resolveLoopbackSocketOrigin,
  resolveWindowOpenDisposition,
  shouldOpenInSystemBrowser,
} from './windowOpenPolicy.ts'

const openOutside = (address: string) => {
  shell()
    .opener.openExternal(address.trim())
    .catch(() => undefined)
}

/** Decides every attempt of the page, or of a view in it, to open a window, to leave or to reach outside. */
export function installPagePolicies(window: MainWindow, rendererOrigin: string): void {
  const openRequestedWindow = (address: string) => {
    if (resolveWindowOpenDisposition(address, rendererOrigin) === 'external') openOutside(address)
  }
  window.onNewWindowRequest(openRequestedWindow)
  window.decideNavigation((address) => {
    if (!shouldOpenInSystemBrowser(address, rendererOrigin)) return true
    openOutside(address)
    return false
  })
  window.session.decidePermission((permission) => PAGE_PERMISSIONS.has(permission))

  window.decideEmbeddedView(({ source }) => parseWebAddress(source) !== undefined)
  const configuredApplicationWebviewSessions = new WeakSet<StorageSession>()
  window.onEmbeddedViewAttached((view) => {
    if (!configuredApplicationWebviewSessions.has(view.session)) {
      configuredApplicationWebviewSessions.add(view.session)
      confineViewSession(view.session)
    }
    confineView(view, openRequestedWindow)
  })
}

/** What the client itself uses: dictation, and copying. */
const PAGE_PERMISSIONS = new Set(['microphone', 'clipboard-read', 'clipboard-write'])

function confineViewSession(session: StorageSession): void {
  session.decidePermission(() => false)
  session.decideDownload(({ suggestedName }) => ({
    action: 'ask',
    title: '保存应用下载文件',
    buttonLabel: '保存',
    defaultPath: path.join(shell().app.paths.downloads, resolveDownloadName(suggestedName)),
  }))
}

export const resolveDownloadName = (suggestedName: string) =>
  suggestedName.trim().split(/[\\/]/).at(-1)?.trim() || 'download'

function confineView(view: EmbeddedView, openRequestedWindow: (address: string) => void): void {
  view.onNewWindowRequest(openRequestedWindow)
  view.decideNavigation((address) => parseWebAddress(address) !== undefined)
}

/** The local gateway accepts only pages of its own address, so the client's sockets carry that address's origin. */
export function rewriteLoopbackOrigins(session: PageStorageSession): void {
  session.rewriteLoopbackSocketHeaders((address, headers) => {
    const origin = resolveLoopbackSocketOrigin(address)
    return origin ? { ...headers, origin } : headers
  })
}
