import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import type { Steps } from '../core/steps.ts'
import { localDocumentHandlers } from './localDocuments.ts'
import { closePreviewServer, previewHandlers, serveResolvedLocalPreviewFile } from './previewServer.ts'
import { downloadRemoteFile, installDownloadedUpdate, resolvePersistedDownloadedUpdateState } from './updates.ts'

export const desktopHandlers = {
  ...localDocumentHandlers,
  ...previewHandlers,
  downloadRemoteFile,
  getDownloadedUpdateState: resolvePersistedDownloadedUpdateState,
  installDownloadedUpdate,
} satisfies Partial<Handlers<typeof desktopChannels>>

/** What the folders before this one need of it. */
export const desktopSteps = { closePreviewServer, serveResolvedLocalPreviewFile } satisfies Partial<Steps>
