/** How replies name files of this machine. What names none of them gives the empty text; nothing here fails. */
import { cutLinkEnd, readMediumKind, IMAGE_EXTENSION_PATTERN } from '#shared/chat/fileTypes.ts'
import { isGatewayManagedImageUrl, isWorkspaceMediaPath } from '#shared/chat/media.ts'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { decodeLeniently } from '#shared/url.ts'
import { isPreviewableLocalDocumentPath } from '../../files/contentFiles.ts'

const DRIVE_PATH = /^[a-z]:[\\/]/i
/** What may surround a path in a sentence. */
const CLOSING = '\\s"\'`【】「」『』（）()<>，。；;！？!?'
// Without the look-behind a long run of such characters costs its length squared.
const trailing = (characters: string) => new RegExp(`(?<![${characters}])[${characters}]+$`)
const TRAILING_DECORATION = trailing(CLOSING)
const LIST_MARKERS = [/^[-*+]\s+/, /^\d+[.)]\s+/]

const stripQuotes = (text: string) =>
  /^([`"'])[\s\S]*\1$/.test(text) && text.length > 1 ? text.slice(1, -1).trim() : text

// ── Which texts are paths ──────────────────────────────────────────────────

const SHELL_OPTION = /(?:^|\s)--[a-z\d][\w-]*(?:=(?:"[^"]*"|'[^']*'|\S+))?(?=\s|$)/i

/** Commands, addresses and the banner of a browser's debugging endpoint look like paths, too. */
function isOpenableLocalPathCandidate(text: string): boolean {
  const path = text.trim()
  return (
    path !== '' && !/[\r\n]|:\/\//.test(path) && !/^devtools\s+listening\s+on\b/i.test(path) && !SHELL_OPTION.test(path)
  )
}

export const isLocalAbsolutePath = (text: string): boolean =>
  (DRIVE_PATH.test(text.trim()) || /^\/(?![/\s])/.test(text.trim())) && isOpenableLocalPathCandidate(text)
const isHomeRelativePath = (text: string) => /^~[\\/]/.test(text.trim()) && isOpenableLocalPathCandidate(text)
export const isExplicitOpenableLocalPath = (text: string) => isLocalAbsolutePath(text) || isHomeRelativePath(text)

/** Signs and words that stand right before a path. */
const BEFORE_PATH = '\\s"\'`(<【（「『《“:：、，,；;*|'
const EXPLICIT_START = /(?<![\w.~\\/-])(?:~[\\/]|[a-z]:[\\/]|\/(?![/\s]))/gi
const TOP_FOLDER = /\/(?:home|users|tmp|var|private|volumes|mnt|media|opt|srv|root|data)\//iy

/** Where a text begins to name a path of this machine from its top on, also right behind Chinese words: "保存在/home/me/a.md". */
function findExplicitStarts(text: string, workspacePath: string): number[] {
  const ownTop = /^\/[^/]+\//.exec(workspacePath.trim())?.[0]
  return [...text.matchAll(EXPLICIT_START)]
    .filter(({ 0: sign, index }) => {
      // "周报/a.md" is a file in a folder.
      if (sign !== '/' || index === 0 || BEFORE.test(text[index - 1]!)) return true
      TOP_FOLDER.lastIndex = index
      return TOP_FOLDER.test(text) || (ownTop !== undefined && text.startsWith(ownTop, index))
    })
    .map(({ index }) => index)
}
const BEFORE = new RegExp(`[${BEFORE_PATH}]`)

/** A path inside a folder `createContent` of the workspace. No other relative path is one that the client may act on. */
function isCreateContentWorkspaceRelativePath(text: string, workspacePath: string): boolean {
  const path = text.trim()
  // What stands before the path makes a sentence of the whole: "saved in docs/createContent/a.md", "报告：/home/me/createContent/a.md".
  if (
    !isLocalAbsolutePath(workspacePath) ||
    !isOpenableLocalPathCandidate(path) ||
    path.startsWith('\\') ||
    findExplicitStarts(path, workspacePath).length > 0
  )
    return false
  const segments = path.split(/[\\/]+/).filter(Boolean)
  const place = segments.findIndex((segment) => segment.toLowerCase() === 'createcontent')
  return (
    place >= 0 &&
    !segments.slice(0, place).some((segment) => /[\s:：]/.test(segment)) &&
    !segments.some((segment) => segment === '.' || segment === '..') &&
    (/[\\/]/.test(path) || /\.[^.\s]+$/.test(path))
  )
}

export const isSupportedLocalPathReference = (text: string, workspacePath: string): boolean =>
  isExplicitOpenableLocalPath(text) || isCreateContentWorkspaceRelativePath(text, workspacePath)

// ── Paths in running text ──────────────────────────────────────────────────

/** "./" in front of a path. */
const LEADS_NOWHERE = /^(?:\.[\\/]+)+/

/** Without the markers and tags around what a line says. */
export function normalizeFileReferenceLine(line: string): string {
  const words = [/^#{1,6}\s+/, ...LIST_MARKERS]
    .reduce((text, marker) => text.replace(marker, '').trimStart(), line.trim())
    .replace(/<\/?(?:p|strong|b|em|i|code)(?:\s[^<>]*)?>/gi, '')
    .replace(/<br\s*\/?>/gi, ' ')
    .replaceAll('**', '')
    .trim()
    // Only around the whole line: inside it, they belong to names like "__init__.py".
    .replace(/^__(.+)__$/s, '$1')
    // Otherwise the next step would make an absolute path of it.
    .replace(LEADS_NOWHERE, '')
  return (/^\.\.[\\/]/.test(words) ? words : words.replace(/^[^\w一-鿿~/\\:：]+/, '')).trim()
}

/** What a code element or a line names when it names nothing else. */
export function normalizeExplicitOpenableCodePath(text: string): string {
  const words = stripQuotes(normalizeFileReferenceLine(text))
  const path = words.replace(TRAILING_DECORATION, '')
  const next = words.charAt(path.length)
  // "新建文件夹 (2)"
  return (next === ')' && path.includes('(')) || (next === '）' && path.includes('（')) ? path + next : path.trim()
}

/** The path that a text names when it says nothing else, if the client may act on it. */
export function resolveSupportedLocalPathReference(text: string, workspacePath: string): string {
  // Most code names no path, and what follows costs more than this look.
  if (!/[~/\\]|createContent/i.test(text)) return ''
  const path = normalizeExplicitOpenableCodePath(text)
  return isSupportedLocalPathReference(path, workspacePath) ? path : ''
}

// ── Link targets and media lines ───────────────────────────────────────────

function normalizeFileUrl(address: string): string {
  const url = URL.parse(address)
  if (url?.protocol !== 'file:' || !/^(?:localhost)?$/i.test(url.hostname)) return ''
  return decodeLeniently(url.pathname).replace(/^\/(?=[a-z]:[\\/])/i, '')
}

export function normalizeLocalFileLinkHref(href: string): string {
  const target = href
    .trim()
    .replace(/^<([\s\S]*)>$/, '$1')
    .trim()
  if (/^file:/i.test(target)) return normalizeFileUrl(target)
  const path = decodeLeniently(cutLinkEnd(target)).trim().replace(LEADS_NOWHERE, '')
  return DRIVE_PATH.test(path) || !/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(path) ? path : ''
}

export function resolveMarkdownAnchorLocalPath(href: string, workspacePath: string): string {
  const path = normalizeLocalFileLinkHref(href)
  return isSupportedLocalPathReference(path, workspacePath) ? path : ''
}

/** The paths of a code block that lists nothing but documents; none when a single line says something else. */
export function extractStandaloneLocalDocumentPaths(text: string, workspacePath: string): string[] {
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  const paths = lines.map((line) => resolveSupportedLocalPathReference(line, workspacePath))
  return paths.every(isPreviewableLocalDocumentPath) ? paths : []
}

/**
 * Names may hold blanks, so only its ending tells where a file ends. Endings of programs stand inside names, too
 * ("Node.js 指南.md"): they end one only before a sign.
 */
const FILE_END =
  /(?<=\.(?:html?|md|markdown|mdx|docx?|xlsx?|pptx?|pdf|csv|txt|png|jpe?g|gif|webp|svg|mp[34]|zip))(?!\.?[\w\\/-])|(?<=\.[a-z]\w{0,7})(?=[，。；、,;])/i
const CONTENT_START = /(?<![\w\\/.-])createContent[\\/]/gi
const CONTENT_IN_FOLDERS = new RegExp(
  `(?<![^${BEFORE_PATH}])(?:[^${BEFORE_PATH}\\\\/]+[\\\\/])+createContent[\\\\/]`,
  'i',
)
/** No name holds the former; the latter go on with a sentence: "在 /tmp/out，里面有 a.md". */
const IS_SENTENCE = /["<>|`]|[，。；][^，。；]*\s/

/** The files that a line names, wherever they stand in it. */
export function readFilePathsOfText(text: string, workspacePath: string): string[] {
  return text
    .split(FILE_END)
    .map((piece) => {
      const start = Math.max(
        findExplicitStarts(piece, workspacePath).at(-1) ?? -1,
        [...piece.matchAll(CONTENT_START)].at(-1)?.index ?? -1,
      )
      return piece
        .slice(start >= 0 ? start : (CONTENT_IN_FOLDERS.exec(piece)?.index ?? piece.length))
        .replace(LEADS_NOWHERE, '')
    })
    .filter(
      (path) =>
        /\.\w{1,8}$/.test(path) && !IS_SENTENCE.test(path) && isSupportedLocalPathReference(path, workspacePath),
    )
}
export const readDocumentPathsOfText = (text: string, workspacePath: string): string[] =>
  readFilePathsOfText(text, workspacePath).filter(isPreviewableLocalDocumentPath)

const PICTURE = new RegExp(
  String.raw`!\[[^\]\n]*\]\(\s*<?((?:[^<>"\n()]|\([^<>"\n()]*\)){1,512}?${IMAGE_EXTENSION_PATTERN})(?=[\s>)])`,
  'gi',
)
/** What a text shows among its words as pictures of this machine, as it names them. */
export const readPictureTargets = (text: string): string[] =>
  [...text.matchAll(PICTURE)].map(([, target = '']) => normalizeLocalFileLinkHref(target)).filter(Boolean)

/**
 * A picture that a text shows may lie anywhere in the workspace: it is only drawn, nobody acts on its path. As an address it is no
 * sentence, whatever blanks its name holds.
 */
export const isShownPicture = (path: string, workspacePath: string): boolean =>
  isSupportedLocalPathReference(path, workspacePath) ||
  (isLocalAbsolutePath(workspacePath) &&
    readMediumKind(path) === 'image' &&
    isWorkspaceMediaPath(path.replaceAll(' ', '_')))

const TRAILING_MEDIA_MARKS = trailing('),.;:!?，。；：！？')

function normalizeDiriDuzuLocalMediaPath(reference: string): string {
  const path = reference
    .trim()
    .replace(/^</, '')
    .replace(/>$/, '')
    .replace(TRAILING_MEDIA_MARKS, '')
    .replace(LEADS_NOWHERE, '')
  const url = /^file:\/\//i.test(path) ? URL.parse(path) : null
  return url ? decodeLeniently(url.pathname).replace(/^\/(?=[a-z]:\/)/i, '') : path
}

/** On its relative paths outside of the results' folder the client acts only when their place is written out. */
const writeOutWorkspace = (path: string, workspacePath: string): string =>
  isWorkspaceMediaPath(path) &&
  isLocalAbsolutePath(workspacePath) &&
  !isSupportedLocalPathReference(path, workspacePath)
    ? `${workspacePath.trim().replace(/[\\/]+$/, '')}/${path}`
    : path

type NamingReply = Pick<PageChatMessage, 'diriDuzuLocalMediaReferences' | 'externalImages' | 'historySource'>

/** The files that an agent sent along with a reply, each once. */
export const listSentFiles = (
  { diriDuzuLocalMediaReferences }: Pick<NamingReply, 'diriDuzuLocalMediaReferences'>,
  workspacePath: string,
): string[] =>
  [
    ...new Set(
      diriDuzuLocalMediaReferences.map((path) =>
        writeOutWorkspace(normalizeDiriDuzuLocalMediaPath(path), workspacePath),
      ),
    ),
  ].filter((path) => isSupportedLocalPathReference(path, workspacePath))

/** Those to be shown from this machine. Of pictures the gateway makes copies, and until the reply is stored they may still come. */
export function listLocalMediaFiles(reply: NamingReply, workspacePath: string): string[] {
  const hasNoCopies =
    reply.historySource !== undefined && !reply.externalImages.some(({ url }) => isGatewayManagedImageUrl(url))
  return listSentFiles(reply, workspacePath).filter((path) => hasNoCopies || readMediumKind(path) !== 'image')
}
