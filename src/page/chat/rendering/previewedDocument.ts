/** What the panel beside the conversation shows, and where documents come from. */
import { cutLinkEnd, refuseLargePreview } from '#shared/chat/fileTypes.ts'
import type { ContentPreviewMode } from '#bridge/agents.ts'
import { decodeLeniently } from '#shared/url.ts'
import { CONTENT_FOLDER, normalizeContentRelativePath } from '../../files/contentFiles.ts'

export const NO_DOCUMENT = {
  open: false,
  loading: false,
  error: '',
  /** Something of it is in sight already, and stays there while it is read anew. */
  isLoaded: false,
  /** There is nothing in the file yet. */
  isEmpty: false,
  /** Empty until the host has told what kind of file it is. */
  mode: '' as ContentPreviewMode | '',
  name: '',
  iconName: '',
  extension: '',
  size: 0,
  updatedAt: 0,
  source: '' as 'local' | 'oss' | '',
  /** The address of a remote document; path and workspace of one of this machine. */
  url: '',
  localPath: '',
  workspacePath: '',
  /** Set for a file in the folder of an agent's results. */
  agentContentAgentId: '',
  agentContentRelativePath: '',
  /** What is shown, by mode: Markdown, plain text, a whole page, the address of a page, the address of a medium (or of Markdown with pictures). */
  rawContent: '',
  textContent: '',
  richHtml: '',
  htmlUrl: '',
  /** The `htmlUrl` of the page in which somebody has written: with another address, it was loaded anew. */
  filledUrl: '',
  /** The `htmlUrl` of the page that shows what it has kept from an earlier time. */
  keptUrl: '',
  /** That page has changed since: shown anew, it would be empty. */
  isChanged: false,
  mediaUrl: '',
  shareBusy: '' as 'copy' | 'open' | '',
}
export type DocumentPreview = typeof NO_DOCUMENT

/** The place inside an agent's folder of results that a path names; empty for any other. */
export function resolvePreviewContentRelativePath(target: string, workspacePath: string): string {
  const path = target.trim().replaceAll('\\', '/')
  const root = `${workspacePath
    .trim()
    .replace(/[\\/]+$/, '')
    .replaceAll('\\', '/')}/${CONTENT_FOLDER}/`
  const isInRoot = path.toLowerCase().startsWith(root.toLowerCase())
  const isElsewhere = /^(?:[a-z]:\/|[/~])/i.test(path)
  const named = isElsewhere ? '' : (/(?:^|\/)createContent\/(.*)/is.exec(path)?.[1] ?? '')
  const rest = isInRoot ? path.slice(root.length) : named
  const place = workspacePath.trim() ? normalizeContentRelativePath(rest) : ''
  return place.split('/').some((segment) => segment === '.' || segment === '..') ? '' : place
}

const LEADS_ELSEWHERE = /^(?:[a-z][a-z\d+.-]*:|[/\\#?])/i
/** The number in "封面#032.png" is no place inside a page. */
function keepNameWhole(address: string): string {
  const file = cutLinkEnd(address)
  return file.replaceAll('#', '%23') + address.slice(file.length)
}

/** What a document among an agent's results names beside itself; empty for every other address. */
export function resolveNeighbourPath(place: string, address: string): string {
  if (!place || LEADS_ELSEWHERE.test(address)) return ''
  const url = URL.parse(keepNameWhole(address), `http://results/${place.split('/').map(encodeURIComponent).join('/')}`)
  return url ? decodeLeniently(url.pathname).slice(1) : ''
}

/** Pictures beside a document load from where it lies itself. */
export function placePictures(html: string, documentUrl: string): string {
  if (!documentUrl || !html.includes('<img ')) return html
  const template = document.createElement('template')
  template.innerHTML = html
  for (const picture of template.content.querySelectorAll('img')) {
    const source = keepNameWhole(picture.getAttribute('src') ?? '')
    if (!LEADS_ELSEWHERE.test(source)) picture.setAttribute('src', URL.parse(source, documentUrl)?.href ?? '')
  }
  return template.innerHTML
}

/** Its name takes the place of a picture that does not load. */
export function nameMissingPicture({ target }: Event): void {
  if (!(target instanceof HTMLImageElement)) return
  const name = document.createElement('code')
  name.textContent = target.dataset.path || target.alt || decodeLeniently(target.src)
  target.replaceWith(name)
}

const REMOTE_WITHIN_MS = 30_000

/** A foreign host: no token of ours goes there, and it decides neither how long nor how much is read. */
export async function fetchRemoteDocumentContent(url: string): Promise<string> {
  const signal = AbortSignal.timeout(REMOTE_WITHIN_MS)
  try {
    const answer = await fetch(url, { cache: 'no-store', credentials: 'omit', referrerPolicy: 'no-referrer', signal })
    if (!answer.ok) throw new Error(`加载失败（${answer.status}）`)
    return await readText(answer)
  } catch (error) {
    throw signal.aborted ? new Error('文档加载超时，请稍后重试') : error
  }
}

async function readText({ body }: Response): Promise<string> {
  const reader = body?.getReader()
  const decoder = new TextDecoder()
  let [text, size] = ['', 0]
  for (let piece = await reader?.read(); piece?.value; piece = await reader?.read()) {
    size += piece.value.byteLength
    const refusal = refuseLargePreview('Markdown', size)
    if (refusal) {
      void reader?.cancel()
      throw new Error(refusal)
    }
    text += decoder.decode(piece.value, { stream: true })
  }
  return text + decoder.decode()
}
