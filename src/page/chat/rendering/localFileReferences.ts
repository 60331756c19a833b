/** How replies name files of this machine. What names none of them gives the empty text; nothing here fails. */
import { isGatewayManagedImageUrl } from '#shared/chat/media.ts'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { isPreviewableLocalDocumentPath } from '../../files/contentFiles.ts'

const DRIVE_PATH = /^[a-z]:[\\/]/i
/** What may surround a path in a sentence. */
const OPENING = '\\s"\'`【】「」『』（）()<>'
const CLOSING = `${OPENING}，。；;！？!?`
// Without the look-behind a long run of such characters costs its length squared.
const trailing = (characters: string) => new RegExp(`(?<![${characters}])[${characters}]+$`)
const LEADING_DECORATION = new RegExp(`^[${OPENING}]+`)
const TRAILING_DECORATION = trailing(CLOSING)
const TRAILING_MARKS = trailing('，。；;,')
const LIST_MARKERS = [/^[-*+]\s+/, /^\d+[.)]\s+/]

const stripDecoration = (text: string) => text.replace(LEADING_DECORATION, '').replace(TRAILING_DECORATION, '').trim()
const stripQuotes = (text: string) => (/^([`"'])[\s\S]*\1$/.test(text) && text.length > 1 ? text.slice(1, -1).trim() : text)

export function decodeLinkPath(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

// ── Which texts are paths ──────────────────────────────────────────────────

const SHELL_OPTION = /(?:^|\s)--[a-z\d][\w-]*(?:=(?:"[^"]*"|'[^']*'|\S+))?(?=\s|$)/i

/** Commands, addresses and the banner of a browser's debugging endpoint look like paths, too. */
function isOpenableLocalPathCandidate(text: string): boolean {
  const path = text.trim()
  return path !== '' && !/[\r\n]|:\/\//.test(path) && !/^devtools\s+listening\s+on\b/i.test(path) && !SHELL_OPTION.test(path)
}

export const isLocalAbsolutePath = (text: string): boolean =>
  (DRIVE_PATH.test(text.trim()) || /^\/(?![/\s])/.test(text.trim())) && isOpenableLocalPathCandidate(text)
const isHomeRelativePath = (text: string) => /^~[\\/]/.test(text.trim()) && isOpenableLocalPathCandidate(text)
export const isExplicitOpenableLocalPath = (text: string) => isLocalAbsolutePath(text) || isHomeRelativePath(text)

/** A path inside a folder `createContent` of the workspace. No other relative path is one that the client may act on. */
function isCreateContentWorkspaceRelativePath(text: string, workspacePath: string): boolean {
  const path = text.trim()
  // What stands before the path makes a sentence of the whole: "saved in docs/createContent/a.md", "报告：/home/me/createContent/a.md".
  if (!isLocalAbsolutePath(workspacePath) || !isOpenableLocalPathCandidate(path) || /^(?:[~/\\]|[a-z]:)|[\s:：](?:~|[a-z]:)?[\\/]/i.test(path)) return false
  const segments = path.split(/[\\/]+/).filter(Boolean)
  const place = segments.findIndex((segment) => segment.toLowerCase() === 'createcontent')
  return place >= 0 && !segments.slice(0, place).some((segment) => /[\s:：]/.test(segment)) && !segments.some((segment) => segment === '.' || segment === '..')
    && (/[\\/]/.test(path) || /\.[^.\s]+$/.test(path))
}

export const isSupportedLocalPathReference = (text: string, workspacePath: string): boolean =>
  isExplicitOpenableLocalPath(text) || isCreateContentWorkspaceRelativePath(text, workspacePath)

// ── Paths in running text ──────────────────────────────────────────────────

/** Without the markers and tags around what a line says. */
export function normalizeFileReferenceLine(line: string): string {
  const words = [/^#{1,6}\s+/, ...LIST_MARKERS].reduce((text, marker) => text.replace(marker, '').trimStart(), line.trim())
    .replace(/<\/?(?:p|strong|b|em|i|code)(?:\s[^<>]*)?>/gi, '')
    .replace(/<br\s*\/?>/gi, ' ')
    .replaceAll('**', '')
    .trim()
    // Only around the whole line: inside it, they belong to names like "__init__.py".
    .replace(/^__(.+)__$/s, '$1')
    // Otherwise the next step would make an absolute path of it.
    .replace(/^(?:\.[\\/]+)+/, '')
  return (/^\.\.[\\/]/.test(words) ? words : words.replace(/^[^\w一-鿿~/\\:：]+/, '')).trim()
}

/** What a code element or a line names when it names nothing else. */
export const normalizeExplicitOpenableCodePath = (text: string): string =>
  stripQuotes(normalizeFileReferenceLine(text)).replace(TRAILING_DECORATION, '').trim()

const readCodeSpans = (text: string) => [...text.matchAll(/`([^`\r\n]+)`/g)].map(([, code = '']) =>
  stripQuotes(LIST_MARKERS.reduce((words, marker) => words.replace(marker, ''), code.trim()).trim()).replace(TRAILING_MARKS, '').trim())
/** "报告：/home/me/a.md" names the path behind its colon. */
const readAfterColons = (text: string) => [...text.matchAll(/[:：](?=\s*(?:[~/]|[a-z]:[\\/]|createContent))/gi)].map(({ index }) => text.slice(index + 1))

const ABSOLUTE_IN_TEXT = /(?:^|[\s"'`(<【（:：])((?:\/(?!\/)|[a-z]:[\\/])[^`"'<>|\r\n]*)/gi
const HOME_IN_TEXT = /~[\\/][^\s`"'<>|:*?]+/g
const BEFORE_PATH = '\\s"\'`(<【（「“:：、，,；;'
/** With the folders before it, and never the end of a longer path. */
const CONTENT_START = `(?:(?<![^${BEFORE_PATH}])(?:[^${BEFORE_PATH}\\\\/]+[\\\\/])+|(?<![\\w\\\\/.-]))createContent[\\\\/]`
const CONTENT_IN_TEXT = new RegExp(`${CONTENT_START}[^\`"'<>|\\r\\n]*`, 'gi')

/** The first path that a text mentions. The search may run on to the end of a line, so its answer can be longer than the path. */
function findPathInText(text: string, workspacePath: string): string {
  const isContentPath = (path: string) => isCreateContentWorkspaceRelativePath(path, workspacePath)
  const sources = [
    { isWanted: isContentPath, first: () => [normalizeFileReferenceLine(text)], inline: CONTENT_IN_TEXT },
    { isWanted: isHomeRelativePath, first: () => readCodeSpans(text), inline: HOME_IN_TEXT },
    { isWanted: isLocalAbsolutePath, first: () => readCodeSpans(text), inline: ABSOLUTE_IN_TEXT },
  ]
  for (const { isWanted, first, inline } of sources) {
    const candidates = [...first(), ...readAfterColons(text), ...[...text.matchAll(inline)].map(([whole, path = whole]) => path)]
    const found = candidates.map(stripDecoration).find(isWanted)
    if (found) return found
  }
  return ''
}

/** The path that a text names, if the client may act on it. */
export function resolveSupportedLocalPathReference(text: string, workspacePath: string): string {
  const words = text.trim()
  // Most code names no path, and the search below costs more than this look.
  if (!/[~/\\]|createContent/i.test(words) || /^<\/?[a-z][a-z\d:-]*(?:\s[^<>]*)?>/i.test(words)) return ''
  const path = normalizeExplicitOpenableCodePath(words)
  return isSupportedLocalPathReference(path, workspacePath) ? path : findPathInText(words, workspacePath)
}

// ── Link targets and media lines ───────────────────────────────────────────

function normalizeFileUrl(address: string): string {
  const url = URL.parse(address)
  if (url?.protocol !== 'file:' || !/^(?:localhost)?$/i.test(url.hostname)) return ''
  return decodeLinkPath(url.pathname).replace(/^\/(?=[a-z]:[\\/])/i, '')
}

export function normalizeLocalFileLinkHref(href: string): string {
  const target = href.trim().replace(/^<([\s\S]*)>$/, '$1').trim()
  if (/^file:/i.test(target)) return normalizeFileUrl(target)
  const path = decodeLinkPath(target.replace(/[?#][\s\S]*$/, '')).trim()
  return DRIVE_PATH.test(path) || !/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(path) ? path : ''
}

export const resolveMarkdownAnchorLocalPath = (href: string, workspacePath: string): string =>
  resolveSupportedLocalPathReference(normalizeLocalFileLinkHref(href), workspacePath)

/** The paths of a code block that lists nothing but documents; none when a single line says something else. */
export function extractStandaloneLocalDocumentPaths(text: string, workspacePath: string): string[] {
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  const paths = lines.map((line) => readStandaloneLocalDocumentPath(line, workspacePath))
  return paths.every(Boolean) ? paths : []
}

/** The document that a text names, when it says nothing else. */
function readStandaloneLocalDocumentPath(text: string, workspacePath: string): string {
  const path = resolveSupportedLocalPathReference(text, workspacePath)
  return path !== '' && isPreviewableLocalDocumentPath(path) && path === normalizeExplicitOpenableCodePath(text) ? path : ''
}

/** Names may hold blanks, so only its ending tells where a document ends. */
const DOCUMENT_END = /(?<=\.(?:html?|md|markdown|mdx))(?!\.?[\w\\/-])/i
const EXPLICIT_START = new RegExp(`(?:^[和与及或]?|[${BEFORE_PATH}])(/(?![/\\s])|~[\\\\/]|[a-z]:[\\\\/])`, 'gi')
const FIRST_CONTENT = new RegExp(CONTENT_START, 'i')

/** The documents of a plain text: a single one only when the text says nothing else or announces it by a colon, several wherever they stand. */
export function readDocumentPathsOfText(text: string, workspacePath: string): string[] {
  const several = text.split(DOCUMENT_END).map((piece) => {
    const explicit = [...piece.matchAll(EXPLICIT_START)].at(-1)
    return piece.slice(explicit ? explicit.index + explicit[0].length - explicit[1]!.length : FIRST_CONTENT.exec(piece)?.index ?? piece.length)
  }).filter((path) => isPreviewableLocalDocumentPath(path) && isSupportedLocalPathReference(path, workspacePath))
  if (several.length > 1) return several
  const path = readStandaloneLocalDocumentPath(text, workspacePath)
  if (path !== '') return [path]
  return several.filter((announced) => /[:：]\s*$/.test(text.slice(0, text.indexOf(announced))))
}

export interface LocalMediaFile { path: string; name: string }

const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)(?:[?#].*)?$/is
const TRAILING_MEDIA_MARKS = trailing('),.;:!?，。；：！？')

function normalizeDiriDuzuLocalMediaPath(reference: string): string {
  const path = reference.trim().replace(/^</, '').replace(/>$/, '').replace(TRAILING_MEDIA_MARKS, '')
  const url = /^file:\/\//i.test(path) ? URL.parse(path) : null
  return url ? decodeLinkPath(url.pathname).replace(/^\/(?=[a-z]:\/)/i, '') : path
}

type NamingReply = Pick<PageChatMessage, 'diriDuzuLocalMediaReferences' | 'externalImages' | 'historySource'>

/**
 * The files that the gateway named beside a reply. Pictures among them are shown as pictures; of those that it has not copied
 * by the time the reply is stored, their path is all there is to show.
 */
export function listLocalMediaFiles({ diriDuzuLocalMediaReferences, externalImages, historySource }: NamingReply, workspacePath: string): LocalMediaFile[] {
  const hasNoCopies = historySource !== undefined && !externalImages.some(({ url }) => isGatewayManagedImageUrl(url))
  const paths = diriDuzuLocalMediaReferences.map(normalizeDiriDuzuLocalMediaPath)
    .filter((path) => (hasNoCopies || !PICTURE.test(path)) && isSupportedLocalPathReference(path, workspacePath))
  return [...new Set(paths)].map((path) => ({ path, name: path.split(/[\\/]/).findLast(Boolean) ?? '本地文件' }))
}
