/** The files that agents produce in the folder `createContent` of their workspace: how they are named, captioned and found. */
import { formatAttachmentSize, getChatAttachmentExtension, resolveAttachmentIconName } from '#shared/chat/fileTypes.ts'
import { readFirstText } from '#shared/values.ts'

export interface ContentFile {
  name?: string
  relativePath?: string
  isDirectory?: boolean
  size?: number
  mimeType?: string
}
/** A plain text is taken as a name. */
export type ContentSource = string | ContentFile

export const CONTENT_FOLDER = 'createContent'

const AUDIO_EXTENSIONS = ['.mp3', '.wav', '.ogg', '.m4a', '.aac', '.flac']
const ICON_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.png', 'icon-png'],
  ['.jpg', 'icon-jpg'],
  ['.jpeg', 'icon-jpeg'],
  ['.gif', 'icon-gif'],
  ['.bmp', 'icon-bmp'],
  ...['.svg', '.webp', '.avif', '.ico'].map((extension) => [extension, 'icon-tupian'] as const),
  ['.avi', 'icon-avi'],
  ['.mov', 'icon-mov'],
  ['.mp4', 'icon-video'],
  ['.webm', 'icon-shipin'],
  ['.zip', 'icon-zip'],
  ['.rar', 'icon-rar'],
  ...AUDIO_EXTENSIONS.map((extension) => [extension, 'icon-yinle'] as const),
])
const LABEL_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.md', 'Markdown'],
  ['.markdown', 'Markdown'],
  ['.mdx', 'Markdown'],
  ['.html', 'HTML'],
  ['.htm', 'HTML'],
  ['.log', '日志'],
  ['.xlsx', 'Excel'],
  ['.xls', 'Excel'],
])

const readFile = (source: ContentSource): ContentFile => (typeof source === 'string' ? { name: source } : source)

/** With its dot, in lower case. */
const getContentFileExtension = (source: ContentSource): string =>
  getChatAttachmentExtension(readFirstText(readFile(source).name, readFile(source).relativePath))

export function resolveContentFileIconName(source: ContentSource): string {
  if (readFile(source).isDirectory) return 'icon-folder'
  return ICON_BY_EXT.get(getContentFileExtension(source)) ?? resolveAttachmentIconName(source)
}

export function getContentFileTypeLabel(source: ContentSource): string {
  if (readFile(source).isDirectory) return '文件夹'
  const extension = getContentFileExtension(source)
  return LABEL_BY_EXT.get(extension) ?? (extension.slice(1).toUpperCase() || '文件')
}

/** "PDF · 2.4 MB"; a folder has no size of its own. */
export const formatContentFileMeta = (entry: ContentFile): string =>
  [getContentFileTypeLabel(entry), entry.isDirectory ? '' : formatAttachmentSize(entry.size)]
    .filter(Boolean)
    .join(' · ')

/** A path that somebody wrote, as segments joined by "/"; "." and ".." stay, so whoever opens the path refuses them. */
export const normalizeContentRelativePath = (path: string): string =>
  path
    .trim()
    .split(/[\\/]+/)
    .filter(Boolean)
    .join('/')

/** For paths as the host lists them: names may hold blanks and backslashes. Empty at the top. */
export const getContentParentDirectory = (path: string): string => path.split('/').slice(0, -1).join('/')
export const getContentCurrentDirectoryName = (path: string): string => path.split('/').at(-1) || CONTENT_FOLDER

/** Documents that the side panel shows, by the very end of their path. */
export const isPreviewableLocalDocumentPath = (path: string): boolean =>
  /\.(?:html?|md|markdown|mdx)$/i.test(path.trim())
export const isHtmlFilePath = (path: string): boolean => /\.html?$/i.test(path.trim())
