import { hostEvent, pageRequest, request, shapedRequest, type Answer } from './table.ts'

type Fields = Record<string, unknown>
type BrowserAnswer = Answer<{ data?: Fields }>
const browserRun = () => shapedRequest<[runKey?: string], [run: { runKey?: string }], BrowserAnswer>(1, (runKey) => [{ runKey }])

export type RemoteFileRequest = {
  url: string
  /** "update": the host reports progress and remembers the finished file. */
  downloadKind?: string
  versionKey?: string
  /** On Windows: no question where to put the file. */
  preferTemporaryDirectory?: boolean
}
export type LocalFile = { filePath: string; directoryPath: string; fileName: string }
export type DownloadedUpdate = LocalFile & { versionKey: string; status: 'completed'; percent: 100 }
export type UpdateProgress = Partial<LocalFile> & {
  status?: string
  downloadKind?: string
  url?: string
  /** "<version>-<build>" of the update that this is about */
  versionKey?: string
  deliveryMode?: string
  /** null while the size is unknown */
  percent?: number | null
  transferredBytes?: number
  totalBytes?: number
  releaseNotes?: string
  error?: string
}
export type UpdateTarget = { versionKey: string; latestVersion: string; buildNumber: number }

export const desktopChannels = {
  browserStart: request<[], BrowserAnswer>(0),
  browserState: request<[], BrowserAnswer>(0),
  browserSuspend: request<[], BrowserAnswer>(0),
  browserConnect: request<[], BrowserAnswer>(0),
  browserDisconnect: request<[], BrowserAnswer>(0),
  browserOpenSetup: request<[], BrowserAnswer>(0, { channel: 'launcher:browser-setup' }),
  browserCopyAddress: request<[], BrowserAnswer>(0),
  browserFocus: browserRun(),
  browserCancel: browserRun(),
  browserScreenshot: browserRun(),

  downloadRemoteFile: request<[file: string | RemoteFileRequest], Answer<Partial<LocalFile> & { versionKey?: string; canceled?: boolean }>>(1),
  downloadRemoteFiles: pageRequest<[files: Fields], Answer<Fields>>(1),
  imDownloadFile: pageRequest<[file: Fields], Answer<Fields>>(1),

  getDownloadedUpdateState: request<[version: string | { versionKey: string }], Answer<{ state: DownloadedUpdate | null }>>(1),
  macAutoUpdateDownload: request<[update: UpdateTarget & { releaseNotes: string }], Answer<Partial<LocalFile> & { versionKey?: string; releaseNotes?: string }>>(1),
  installMacAutoUpdate: request<[update: UpdateTarget & { filePath: string }], Answer<Fields>>(1),
  /** Starts the installer that the host itself has downloaded for this version, once its publisher's signature holds. */
  installDownloadedUpdate: request<[update: { filePath: string; versionKey: string }], Answer<{ userDeclinedElevation?: boolean; elevated?: boolean; message?: string }>>(1),

  showItemInFolder: request<[target: string | Fields], Answer<Fields>>(1),
  statLocalPath: request<[target: string | Fields], Answer<Fields>>(1),
  readMarkdownFile: request<[target: string | Fields], Answer<Fields>>(1),
  readLocalHtmlFile: request<[target: string | Fields], Answer<Fields>>(1),
  serveLocalHtmlPreview: request<[options: Fields], Answer<Fields>>(1, { channel: 'launcher:preview-html-serve' }),
  stopLocalHtmlPreview: request<[], Answer>(0, { channel: 'launcher:preview-html-stop' }),
  uploadLocalHtmlShare: request<[options: Fields], Answer<Fields>>(1),
  uploadLocalShareFile: request<[options: Fields], Answer<Fields>>(1),
  captureWebsiteCover: pageRequest<[options: Fields], Answer<Fields>>(1),
  cancelWebsiteCoverCapture: pageRequest<[options: { requestId?: string }], Answer<{ canceled: boolean }>>(1, { channel: 'launcher:cancel-website-cover' }),

  onBrowserState: hostEvent<[state: Fields]>(),
  onRemoteFilesDownloadProgress: hostEvent<[progress: Fields]>(),
  onImDownloadProgress: hostEvent<[progress: Fields]>(),
  onUpdateDownloadProgress: hostEvent<[progress: UpdateProgress]>(),
}
