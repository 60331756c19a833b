import { hostEvent, message, request, shapedRequest, type Answer } from './table.ts'

/** The secrets of the signed-in session; the page keeps them nowhere else. */
export type SecureSession = { token: string; llmApiKey: string }

export type RendererDiagnostic = {
  kind?: string
  message?: string
  routePath?: string
  routeName?: string
  [detail: string]: unknown
}
export type ChatPerfReport = { stage?: string; agentId?: string; runId?: string; metrics?: Record<string, unknown> }

export const coreChannels = {
  /** "win32", "darwin", "linux" … */
  getPlatform: request<[], string>(0),
  /** The name under which the maker's service knows this build: "windows", "mac-m", "mac-inter" … */
  getClientPlatform: request<[], string>(0),
  readClipboardText: request<[], string>(0, { channel: 'launcher:clipboard-read-text' }),
  writeClipboardText: shapedRequest<[text?: unknown], [text: string], true>(1, (text) => [String(text ?? '')], {
    channel: 'launcher:clipboard-write-text',
  }),
  getDiriDuzuHome: request<[], string>(0),
  /** A web address or an absolute local path. Rejects when the system's opener fails. */
  openExternal: request<[target: string], Answer>(1),
  installNodeGuide: request<[], undefined>(0),
  /** Why the maker's service can't be reached, for people; empty when nothing is known. A browser tells its pages nothing. */
  explainLostService: request<[], string>(0),
  /** Partitions of the embedded pages in which something isn't saved, as they say themselves. */
  listUnsavedViews: request<[], string[]>(0),
  chatPerfLog: request<[report: ChatPerfReport], Answer<{ skipped?: boolean }>>(1),
  reportRendererDiagnostic: request<[report: RendererDiagnostic], Answer<{ rateLimited?: boolean }>>(1, {
    channel: 'launcher:renderer-diagnostic',
  }),
  /** Token and model key lie in the system's protected storage, not in the page's. */
  secureSessionLoad: request<[], SecureSession>(0),
  secureSessionSave: request<[session: SecureSession], Answer>(1),
  /** What must outlast even a kill: the browser writes page storage down seconds later, the host at once. */
  pageMemoryLoad: request<[], Record<string, string>>(0),
  pageMemoryKeep: request<[entry: { name: string; text: string }], Answer>(1),
  /** Long texts that this memory names: they are written once. */
  pageTextLoad: request<[name: string], Answer<{ text: string }>>(1),
  pageTextKeep: request<[entry: { name: string; text: string }], Answer>(1),

  resize: message<
    [width: number, height: number, resizable?: boolean],
    [{ width: number; height: number; resizable: boolean }]
  >(3, {
    send: (width, height, resizable = true) => [{ width, height, resizable }],
  }),
  /** A sentence for the question before the window closes; empty once nothing would be lost. */
  noteLossByClosing: message<[loss: string]>(1),

  onLog: hostEvent<[type: 'stdout' | 'stderr', text: string]>(),
}
