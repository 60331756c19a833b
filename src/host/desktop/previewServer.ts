import { createHash, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import type http from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { decodeLeniently } from '#shared/url.ts'
import { buildAgentRecordsFromRuntimeConfig } from '../agents/registry.ts'
import { answer } from '../core/answer.ts'
import { clientPaths } from '../core/clientHome.ts'
import { decodeWebText } from '../core/encodings.ts'
import { machine } from '../core/machine.ts'
import { isRealPathInside } from '../core/paths.ts'
import { isFile } from '../core/places.ts'
import { resolvePreviewServerContentType } from './contentTypes.ts'
import { sendFile } from './fileResponse.ts'
import { NO_STORE, Refusal, startFileServer } from './fileServer.ts'
import { findDocument, HTML, requireFile, requireKind } from './localDocuments.ts'
import { isHiddenBelow } from './localPaths.ts'
import { encodePreviewHttpFilePath, resolvePreviewHttpFilePath } from './previewAddress.ts'
import { rewriteLocalPreviewCssReferences, rewriteLocalPreviewHtmlReferences } from './previewRewrite.ts'

/**
 * Shows a document that an agent made, with what lies beside it, in a frame of the page. Only this machine is answered,
 * and only with files of the folder that was shown last.
 */

const LOCAL_PREVIEW_REWRITE_MAX_BYTES = 10 * 1024 * 1024

/** The file and its folder are where they really lie, every link followed. Plain request paths begin at the root. */
type Preview = { file: string; folder: string; root: string; port: number }

let previewServer: Promise<http.Server> | undefined
let preview: Preview | undefined

// ── Start and end ──────────────────────────────────────────────────────────

/**
 * What people enter into a page is kept by the browser for the page's address, port included: each user has the same one
 * every time. The system gives ports of this range to nobody by itself.
 */
const ownPort = () =>
  20_000 + (createHash('sha256').update(clientPaths().DIRIDUZU_HOME).digest().readUInt32BE() % 10_000)

/** Answers the port. */
async function ensurePreviewServer(): Promise<number> {
  const starting = (previewServer ??= startFileServer(answerRequest, closePreviewServer, ownPort()))
  const server = await starting.catch(() => undefined)
  if (previewServer !== starting) throw new Error('预览已关闭')
  if (server) return (server.address() as AddressInfo).port
  closePreviewServer()
  throw new Error('本地预览服务启动失败')
}

/** Ends open connections too: a player keeps one for as long as it plays. */
export function closePreviewServer(): void {
  const ended = previewServer
  previewServer = preview = undefined
  ended?.then(
    (server) => {
      server.close()
      server.closeAllConnections()
    },
    () => undefined,
  )
}

/** The client home holds keys and chats: of all that is in it, only agents' workspaces are shown. */
export function isShowable(file: string): boolean {
  const { DIRIDUZU_HOME, DEFAULT_MAIN_WORKSPACE, WORKSPACES_DIR } = clientPaths()
  const lies = (folder: string) => fs.existsSync(folder) && isRealPathInside(fs.realpathSync(folder), file)
  return (
    !lies(DIRIDUZU_HOME) ||
    lies(DEFAULT_MAIN_WORKSPACE) ||
    lies(WORKSPACES_DIR) ||
    buildAgentRecordsFromRuntimeConfig().some(({ workspace }) => lies(workspace))
  )
}

/** From now on, this file's folder is what the server shows. */
export async function serveResolvedLocalPreviewFile(
  named: string,
  { html = false } = {},
): Promise<{ url: string; path: string }> {
  requireFile(named)
  const file = fs.realpathSync(named)
  if (html) requireKind(file, HTML)
  if (!isShowable(file)) throw new Error('仅支持预览智能体工作区中的文件')
  const port = await ensurePreviewServer()
  const folder = path.dirname(file)
  preview = { file, folder, root: html ? path.parse(file).root : folder, port }
  const place = html ? encodePreviewHttpFilePath(file) : `/${encodeURIComponent(path.basename(file))}`
  return { url: `http://127.0.0.1:${port}${place}?v=${randomBytes(6).toString('hex')}`, path: named }
}

/** A page is loaded anew with every change of what it is made of: its reader stays at the same place, also on a page that it led to. */
const KEEP_PLACE = `<script>{
  if (parent === top) {
    sessionStorage.setItem('page', location.pathname)
    if (location.search.startsWith('?v=')) sessionStorage.setItem('opened', location.pathname)
  }
  const key = 'place of ' + location.pathname
  addEventListener('pagehide', () => sessionStorage.setItem(key, scrollY))
  addEventListener('load', () => location.hash || scrollY || scrollTo({ top: sessionStorage.getItem(key), behavior: 'instant' }))
  document.currentScript.remove()
}</script>`
/** One that was opened a moment ago may still wait for its programs, and has not told yet that it is there: another one's reader was elsewhere. */
const GO_ON = `<script>{
  if (sessionStorage.getItem('opened') !== location.pathname)
    for (const name of ['opened', 'page']) sessionStorage.setItem(name, location.pathname)
  location.replace(sessionStorage.getItem('page'))
}</script>`

// ── What the page is made of ───────────────────────────────────────────────

/** The page that is in the frame, since when, and each file that it has asked for, as that was then. */
const framed = { page: '', since: 0, parts: new Map<string, string>() }
/** Before that, it may still be on its way there. */
const ARRIVAL_MS = 2000

/** Empty for a file that is missing, and may still come. */
function versionOf(file: string): string {
  const stats = fs.statSync(file, { throwIfNoEntry: false })
  return stats?.isFile() ? `${stats.mtimeMs} ${stats.size}` : ''
}

function notePart(file: string, page: string, isForFrame: boolean): void {
  if (isForFrame && path.relative(file, page) === '')
    Object.assign(framed, { page, since: machine().steadyNow(), parts: new Map() })
  framed.parts.set(file, versionOf(file))
}

const isUpToDate = (page: string): boolean =>
  framed.page === page &&
  machine().steadyNow() - framed.since > ARRIVAL_MS &&
  [...framed.parts].every(([file, version]) => versionOf(file) === version)

// ── Requests ───────────────────────────────────────────────────────────────

/** The file that a request means, if it lies in the folder that is shown. */
function findRequestedFile({ url = '', headers }: IncomingMessage, { file: shown, folder, root }: Preview): string {
  const requested = url
    .replace(/[?#].*$/s, '')
    .split('/')
    .map(decodeLeniently)
    .join('/')
    .replace(/^\/+/, '')
  const file = resolvePreviewHttpFilePath(requested, root)
  if (file !== folder && !isRealPathInside(folder, file)) throw new Refusal(403, 'Forbidden')
  notePart(file, shown, headers['sec-fetch-dest'] === 'iframe')
  if (!isFile(file)) throw new Refusal(404, 'Not Found')
  const place = fs.realpathSync(file)
  if (place !== shown && isHiddenBelow(folder, place)) throw new Refusal(403, 'Forbidden')
  return place
}

function rewriteReferences(file: string, text: string, addressOf: (place: string) => string): string {
  const kind = path.extname(file).toLowerCase()
  if (kind === '.css') return rewriteLocalPreviewCssReferences(text, addressOf)
  return HTML.extensions.includes(kind) ? rewriteLocalPreviewHtmlReferences(text, addressOf) : text
}

async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!preview) throw new Refusal(404, 'Not Found')
  // A page that can do without a network would go on showing its first draft, whatever its agent writes.
  if (request.headers['service-worker']) throw new Refusal(403, 'Forbidden')
  const goesOn = request.url?.includes('?stay&')
  // The agent wrote something else beside it. A browser that gets no content leaves the page alone, with all that was entered.
  if (goesOn && isUpToDate(preview.file)) {
    response.writeHead(204, NO_STORE).end()
    return
  }
  const { port } = preview
  const file = findRequestedFile(request, preview)
  const { size } = await fs.promises.stat(file)
  const headers = { 'Content-Type': resolvePreviewServerContentType(file), ...NO_STORE }
  // A page and what belongs to it may be in an encoding of their own. All that is text goes out as UTF-8, as the type says.
  const isRewritten =
    request.method === 'GET' &&
    request.headers.range === undefined &&
    size <= LOCAL_PREVIEW_REWRITE_MAX_BYTES &&
    headers['Content-Type'].endsWith('charset=utf-8')
  if (!isRewritten) return sendFile(request, response, file, size, headers)
  const bytes = await fs.promises.readFile(file).catch(() => {
    throw new Refusal(500, 'Failed to read local preview file')
  })
  const text = rewriteReferences(
    file,
    decodeWebText(bytes),
    (place) => `http://127.0.0.1:${port}${encodePreviewHttpFilePath(place)}`,
  )
  const isShownInFrame =
    request.headers['sec-fetch-dest'] === 'iframe' && headers['Content-Type'].startsWith('text/html')
  const shown = goesOn ? GO_ON : text + KEEP_PLACE
  const body = Buffer.from(isShownInFrame ? shown : text)
  response.writeHead(200, { ...headers, 'Content-Length': body.length }).end(body)
}

// ── Requests of the page ───────────────────────────────────────────────────

export const previewHandlers: Handlers<Pick<typeof desktopChannels, 'serveLocalHtmlPreview' | 'stopLocalHtmlPreview'>> =
  {
    serveLocalHtmlPreview: (request) =>
      answer(
        () => serveResolvedLocalPreviewFile(findDocument(request, HTML).path, { html: true }),
        {},
        '加载本地 HTML 预览失败',
      ),
    stopLocalHtmlPreview() {
      closePreviewServer()
      return { success: true }
    },
  }
