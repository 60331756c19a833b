/*
 * Joins the channel handlers of this folder into one table, and offers beside it the steps that
 * other folders call. `satisfies` checks both objects yet keeps their exact keys, and `Partial`
 * lets channels or steps be absent.
 */
import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import type { LaterSteps } from '../core/laterSteps.ts'
import { browserHandlers, stopBrowserConnection } from './browserChannels.ts'
import { chatMediaHandlers, closeMediaServer } from './chatMedia.ts'
import { fileDownloadHandlers } from './fileDownloads.ts'
import { localDocumentHandlers } from './localDocuments.ts'
import { getMacUpdatePresenterManager, macAutoUpdateHandlers } from './macAutoUpdate.ts'
import { closePreviewServer, previewHandlers, serveResolvedLocalPreviewFile } from './previewServer.ts'
import { shareHandlers } from './shareUploads.ts'
import { downloadRemoteFile, resolvePersistedDownloadedUpdateState } from './updateDownload.ts'
import { websiteCoverHandlers } from './websiteCover.ts'
import { installDownloadedUpdate } from './windowsInstaller.ts'

/**
 * Where two of these tables had the same channel, the later one would win.
 */
export const desktopHandlers = {
  ...browserHandlers,
  ...localDocumentHandlers,
  ...previewHandlers,
  ...chatMediaHandlers,
  ...shareHandlers,
  ...websiteCoverHandlers,
  ...fileDownloadHandlers,
  ...macAutoUpdateHandlers,
  downloadRemoteFile,
  getDownloadedUpdateState: resolvePersistedDownloadedUpdateState,
  installDownloadedUpdate,
} satisfies Partial<Handlers<typeof desktopChannels>>

/** What the folders before this one need of it. */
export const desktopSteps = {
  stopBrowserConnection,
  serveResolvedLocalPreviewFile,
  // One step closes both servers. The inner call means the import, since a method's short form
  // brings no name of its own into its body.
  closePreviewServer() {
    closePreviewServer()
    closeMediaServer()
  },
  // The manager is fetched at the call, not while this module loads.
  signalAppReady: (running) => getMacUpdatePresenterManager().signalAppReady(running),
} satisfies Partial<LaterSteps>
