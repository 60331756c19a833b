/** Documents of this machine that replies name, and what becomes of them once they are online. */
import { isAddressSet } from '#shared/buildSettings.ts'
import { formatAttachmentSize, readMediumKind } from '#shared/chat/fileTypes.ts'
import { decodeLeniently, normalizePublicHttpsUrl } from '#shared/url.ts'
import { resolvePublicShareUrlHost } from '../../launcher/buildValues.ts'
import { isShownPicture, readFilePathsOfText, readPictureTargets } from '../rendering/localFileReferences.ts'
import type { ChatRow } from '../row.ts'

/** A document that was uploaded for a page. */
export interface SharedFile {
  /** As the reply wrote it, and where the host found it. */
  referencePath: string
  path: string
  name: string
  url: string
  /** "PDF · 2.4 MB" */
  meta: string
  /** The page can show the document by itself; empty when it cannot. */
  previewId: string
  previewContent: string
  /** Those that the document shows, as it names them. */
  pictures?: readonly SharedFile[]
}
export type SharedMessage = ChatRow & {
  /** What its text names. */
  shareLocalFiles?: readonly SharedFile[]
  /** What came with it: pictures, films, documents. */
  sharedAlong?: readonly SharedFile[]
  /** What the user gave the agent is kept back. */
  isWithoutDocuments?: boolean
}

/** An uploaded object where everybody may read it: the same path at another host, once a release has one. */
export function rewriteShareOssUrl(address: string): string {
  const secure = normalizePublicHttpsUrl(address)
  const url = URL.parse(secure)
  const host = resolvePublicShareUrlHost()
  return url && isAddressSet(host) ? `${host}${url.pathname}${url.search}${url.hash}` : secure
}

/** Addresses that lead everybody to the same thing; whatever else a text links to lies on this machine. */
export const PUBLIC_ADDRESS =
  /^(?:https?:(?!\/\/(?:localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1\])(?![\w.-]))|mailto:|data:)/i

export const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** The folder of the user holds their name. Readers see what lies in it from "~" on. */
export function createHomeMask(home: string): (text: string) => string {
  const folders = home
    .split(/[\\/]+/)
    .filter(Boolean)
    .map(escapePattern)
  if (folders.length === 0) return (text) => text
  const isHome = new RegExp(
    `(?<![\\w.~/-])(?:file://)?${/^[\\/]/.test(home) ? '/' : ''}${folders.join('[\\\\/]+')}(?!\\w|[.-]\\w)`,
    'gi',
  )
  return (text) => text.replace(isHome, '~')
}

const TYPE_LABELS: readonly (readonly [RegExp, string])[] = [
  [/\.(?:md|markdown|mdx)$/i, 'Markdown'],
  [/\.docx$/i, 'DOCX'],
  [/\.xlsx?$/i, 'Excel'],
  [/\.pdf$/i, 'PDF'],
]
export const buildShareLocalFileMeta = (name: string, size?: number): string =>
  [TYPE_LABELS.find(([ending]) => ending.test(name.trim()))?.[1] ?? '文件', formatAttachmentSize(size)]
    .filter(Boolean)
    .join(' · ')

// ── Where a text names one ─────────────────────────────────────────────────

// Each class also stands in a look-behind: without it a long run of such characters costs its length squared.
const WRAPPING = '\\s"\'`【】「」『』（）()<>'
const LEADING = new RegExp(`^[${WRAPPING}]+`)
const TRAILING = new RegExp(`(?<![${WRAPPING}，。；;！？!?])[${WRAPPING}，。；;！？!?]+$`)
export const trimShareLocalFilePathCandidate = (text: string): string =>
  text.trim().replace(LEADING, '').replace(TRAILING, '').trim()

/** The same file, however its folders are parted. */
export const buildShareLocalFileCacheKey = (path: string): string => path.trim().replaceAll('\\', '/')

const SHOWN_AS_CARD = /\.(?:md|markdown|mdx|xlsx|xls|docx|pdf)$/i

const readNamedFiles = (text: string, workspacePath: string): string[] =>
  text
    .split('\n')
    .flatMap((line) => readFilePathsOfText(line, workspacePath))
    .map(decodeLeniently)

/** "createContent/orders.csv": no page shows it, so that only its name goes along. */
export const listNamesAlone = (text: string, workspacePath: string): string[] =>
  readNamedFiles(text, workspacePath).filter((path) => !SHOWN_AS_CARD.test(path) && !readMediumKind(path))

/** The documents that a reply names and the pictures that it shows, each once. */
export function extractSupportedLocalShareFileReferences(text: string, workspacePath: string): string[] {
  const documents = readNamedFiles(text, workspacePath).filter((path) => SHOWN_AS_CARD.test(path))
  const byKey = new Map<string, string>()
  const pictures = readPictureTargets(text).filter((path) => isShownPicture(path, workspacePath))
  for (const path of [...documents, ...pictures]) {
    const key = buildShareLocalFileCacheKey(path)
    if (!byKey.has(key)) byKey.set(key, path)
  }
  return [...byKey.values()]
}
