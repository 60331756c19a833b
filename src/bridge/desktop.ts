import { hostEvent, pageRequest, request, shapedRequest, type Answer } from './table.ts'

type Fields = Record<string, unknown>
type BrowserAnswer = Answer<{ data?: Fields }>
const browserRun = () => shapedRequest<[runKey?: string], [run: { runKey?: string }], BrowserAnswer>(1, (runKey) => [{ runKey }])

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

  downloadRemoteFile: request<[file: string | Fields], Answer<Fields>>(1),
  downloadRemoteFiles: pageRequest<[files: Fields], Answer<Fields>>(1),
  imDownloadFile: pageRequest<[file: Fields], Answer<Fields>>(1),

  getDownloadedUpdateState: request<[version: string | { versionKey: string }], Answer<{ state: Fields | null }>>(1),
  macAutoUpdateDownload: request<[options: Fields], Answer<Fields>>(1),
  installMacAutoUpdate: request<[options: Fields], Answer<Fields>>(1),
  installDownloadedUpdate: request<[options: Fields], Answer<{ userDeclinedElevation?: boolean; [field: string]: unknown }>>(1),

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
  onUpdateDownloadProgress: hostEvent<[progress: Fields]>(),
}
