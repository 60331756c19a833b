import { hostEvent, pageRequest, request, shapedRequest, type Answer } from './table.ts'

// ── The user's own Chrome ──────────────────────────────────────────────────

/** "waiting" and "running" steps are not over yet. */
export type BrowserStep = { status: string; message: string; [field: string]: unknown }
/** One agent's work in Chrome. Over once its status is "completed", "cancelled", "expired" or "error". */
export type BrowserRun = {
  key: string
  agentId: string
  sessionKey: string
  /** The chat run that uses the browser. */
  runId: string
  status: string
  steps: BrowserStep[]
  /** The Chrome tab that the run works in; empty without one. */
  targetId: string
  url: string
  [field: string]: unknown
}
/** A browser call that waits for its turn, or for the user to connect Chrome. */
export type PendingBrowserCall = { key: string; runKey: string; approvalReady: boolean; expiresAt: number }
export type BrowserFailure =
  | 'not-installed'
  | 'unsupported'
  | 'runtime-update'
  | 'setup'
  | 'component'
  | 'timeout'
  | 'permission'
  | 'connection'
export type BrowserConnectionState = {
  status: 'disconnected' | 'connecting' | 'connected' | 'error'
  code: BrowserFailure | ''
  message: string
  /** null until the host has looked for Chrome. */
  chrome: { installed: boolean; supported: boolean; version: string } | null
  /** The newest last, 30 at most. */
  runs: BrowserRun[]
  pending: PendingBrowserCall[]
  /** The run that has Chrome; empty without one. */
  owner: string
  /** Truthy while a browser action is carried out. */
  active: unknown
  /** Changes when the gateway starts again. */
  epoch: string
}
export type BrowserScreenshot = { image: string; at: number; runKey: string; targetId: string }

type BrowserAnswer<Data> = Answer<{ data?: Data }>
const browserRun = <Data>() =>
  shapedRequest<[runKey?: string], [run: { runKey?: string }], BrowserAnswer<Data>>(1, (runKey) => [{ runKey }])

// ── Local files ────────────────────────────────────────────────────────────

/** A path as text, or with the workspace that a relative one is taken from. */
export type LocalPathRequest = string | { targetPath?: string; path?: string; workspace?: string }
export type LocalPathState = {
  path: string
  exists: boolean
  isDirectory: boolean
  isFile: boolean
  /** It lies in the given workspace, every link followed. */
  isInWorkspace: boolean
}
export type LocalDocument = { path: string; content: string; size: number }

export type ShareUploadRequest = Exclude<LocalPathRequest, string> & {
  apiBaseUrl?: string
  token?: string
  /** "CONVERSATION_SHARE" unless named. */
  scene?: string
  fileStem?: string
  timeoutMs?: number
}
export type SharedFile = { path: string; size: number; mtimeMs: number; url: string; key: string }
export type SharedDocument = SharedFile & {
  name: string
  extension: string
  fileType: 'markdown' | 'pdf' | 'word' | 'excel' | 'image' | 'video' | 'audio'
  /** The text of a markdown file, or why there is none. */
  previewContent: string
  previewUnavailableReason: string
}

export type WebsiteCoverRequest = {
  url: string
  requestId?: string
  width?: number
  height?: number
  timeoutMs?: number
}
export type WebsiteCover = {
  mimeType: 'image/jpeg'
  base64: string
  /** The picture's size, and that of the page before it was scaled. */
  width: number
  height: number
  fullPageWidth: number
  fullPageHeight: number
  url: string
}

// ── Downloads ──────────────────────────────────────────────────────────────

export type RemoteFile = string | { url: string; name?: string }
export type RemoteFilesRequest = RemoteFile[] | { downloadId?: string; files: RemoteFile[] }
export type RemoteFilesResult = {
  /** Some were saved, others not. */
  partial: boolean
  downloadId: string
  directoryPath: string
  completed: Array<{ url: string; filePath: string; fileName: string }>
  failed: Array<{ url: string; name: string; error: string }>
  canceled: boolean
}
export type RemoteFilesProgress = {
  downloadId: string
  status: 'downloading' | 'completed' | 'error'
  /** Of all files together. */
  percent: number
  totalFiles: number
  completedFiles: number
  failedFiles: number
  /** The file that is fetched, from 1. */
  fileIndex: number
  fileName: string
  directoryPath: string
  /** Of the current file, while it is on its way. */
  transferredBytes?: number
  totalBytes?: number
  error?: string
}

export type ImFileRequest = { url: string; name?: string; downloadId?: string }
export type ImDownloadStep =
  | { status: 'start'; percent: 0 }
  /** `percent` is null while the size is unknown. */
  | { status: 'downloading'; percent: number | null; transferredBytes: number; totalBytes: number }
  | { status: 'done'; percent: 100 }
  | { status: 'error'; error: string }
export type ImDownloadProgress = ImDownloadStep & { downloadId: string; filePath: string; fileName: string }

export type RemoteFileRequest = {
  url: string
  /** For a file whose address doesn't tell it. */
  name?: string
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
export type MacUpdateInstall = {
  versionKey: string
  /** The client quits in a moment. */
  presenterReady: boolean
  /** An installation was under way already; `presenterStarting` while its window is still coming up. */
  installing: boolean
  presenterStarting: boolean
}

export const desktopChannels = {
  browserStart: request<[], BrowserAnswer<BrowserConnectionState>>(0),
  browserState: request<[], BrowserAnswer<BrowserConnectionState>>(0),
  browserSuspend: request<[], BrowserAnswer<true>>(0),
  /** A failed attempt is a success here: its reason is in the state. */
  browserConnect: request<[], BrowserAnswer<BrowserConnectionState>>(0),
  browserDisconnect: request<[], BrowserAnswer<BrowserConnectionState>>(0),
  /** `copied`: the user pastes the address of Chrome's own setup page. */
  browserOpenSetup: request<[], BrowserAnswer<{ copied: boolean }>>(0, { channel: 'launcher:browser-setup' }),
  browserCopyAddress: request<[], BrowserAnswer<true>>(0),
  browserFocus: browserRun<void>(),
  browserCancel: browserRun<void>(),
  browserScreenshot: browserRun<BrowserScreenshot>(),

  downloadRemoteFile: request<
    [file: string | RemoteFileRequest],
    Answer<Partial<LocalFile> & { versionKey?: string; canceled?: boolean }>
  >(1),
  downloadRemoteFiles: pageRequest<[files: RemoteFilesRequest], Answer<Partial<RemoteFilesResult>>>(1),
  imDownloadFile: pageRequest<[file: ImFileRequest], Answer<Partial<LocalFile> & { canceled?: boolean }>>(1),

  getDownloadedUpdateState: request<
    [version: string | { versionKey: string }],
    Answer<{ state: DownloadedUpdate | null }>
  >(1),
  macAutoUpdateDownload: request<
    [update: UpdateTarget & { releaseNotes: string }],
    Answer<Partial<LocalFile> & { downloaded?: boolean; versionKey?: string; releaseNotes?: string }>
  >(1),
  installMacAutoUpdate: request<[update: UpdateTarget & { filePath: string }], Answer<Partial<MacUpdateInstall>>>(1),
  /** Windows: starts the installer, once it is signed by whoever signed this client. */
  installDownloadedUpdate: request<
    [update: { filePath: string; versionKey: string }],
    Answer<{ userDeclinedElevation?: boolean; elevated?: boolean; message?: string }>
  >(1),

  /** Opens a folder, selects a file in its folder, or opens the folder in which a file is missing. */
  showItemInFolder: request<[target: LocalPathRequest], Answer>(1),
  statLocalPath: request<[target: LocalPathRequest], Answer<Partial<LocalPathState>>>(1),
  readMarkdownFile: request<[target: LocalPathRequest], Answer<Partial<LocalDocument>>>(1),
  readLocalHtmlFile: request<[target: LocalPathRequest], Answer<Partial<LocalDocument>>>(1),
  /** Every call gives a new address; those of an earlier document end with it. */
  serveLocalHtmlPreview: request<[target: LocalPathRequest], Answer<{ url?: string; path?: string }>>(1, {
    channel: 'launcher:preview-html-serve',
  }),
  stopLocalHtmlPreview: request<[], Answer>(0, { channel: 'launcher:preview-html-stop' }),
  /** Under this address the page finds pictures, films and sound of this machine: "<name>?path=…&workspace=…". */
  localMediaAddress: request<[], Answer<{ url?: string }>>(0),
  /** One file that holds the page with its styles, scripts and pictures, and beside it what is too large. `missing` is what the page names and readers will not see. */
  uploadLocalHtmlShare: request<[file: ShareUploadRequest], Answer<Partial<SharedFile & { missing: string[] }>>>(1),
  uploadLocalShareFile: request<[file: ShareUploadRequest], Answer<Partial<SharedDocument>>>(1),
  /** One capture at a time: a new one cancels the one before. */
  captureWebsiteCover: pageRequest<[page: WebsiteCoverRequest], Answer<Partial<WebsiteCover> & { canceled?: boolean }>>(
    1,
  ),
  cancelWebsiteCoverCapture: pageRequest<[capture: { requestId?: string }], Answer<{ canceled: boolean }>>(1, {
    channel: 'launcher:cancel-website-cover',
  }),

  onBrowserState: hostEvent<[state: BrowserConnectionState]>(),
  onRemoteFilesDownloadProgress: hostEvent<[progress: RemoteFilesProgress]>(),
  onImDownloadProgress: hostEvent<[progress: ImDownloadProgress]>(),
  onUpdateDownloadProgress: hostEvent<[progress: UpdateProgress]>(),
}
