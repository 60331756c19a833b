import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { downloadRemoteFile, installDownloadedUpdate, resolvePersistedDownloadedUpdateState } from './updates.ts'

/** The rest of the slice follows with the desktop services. */
export const desktopHandlers = {
  downloadRemoteFile,
  getDownloadedUpdateState: resolvePersistedDownloadedUpdateState,
  installDownloadedUpdate,
} satisfies Partial<Handlers<typeof desktopChannels>>
