/*
 * Puts local files into object storage and returns their url and key. A plain document goes up as
 * it is, with its kind and, for Markdown, a preview text. A page goes up as one file with what it
 * loads written into it, and the pages it links to follow under names settled beforehand. A map
 * from real path to object id drives this: the Site callbacks add to it while a page is inlined,
 * and a loop then works through the additions. A linked page that fails is listed as missing,
 * while a failure of the first page ends the share.
 */
import { readMediumKind, refuseLargePreview } from '#shared/chat/fileTypes.ts'
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { desktopChannels, SharedDocument, ShareUploadRequest } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { sanitizeUploadStem } from '#shared/objectKey.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { decodeLeniently } from '#shared/url.ts'
import { answer } from '../core/answer.ts'
import { decodeReadably } from '../core/encodings.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { createUploadObjectId, uploadLocalFileToOss } from '../core/objectStorage.ts'
import { inlineLocalDocument, MODULE, type Site } from './htmlInline.ts'
import { HTML, requireFile, requireKind } from './localDocuments.ts'
import { resolveExistingOpenableLocalPath } from './localPaths.ts'

/** Gives local files a public address, for a conversation or a page that the user shares. */

async function upload(file: string, request: ShareUploadRequest, extension: string, standardStem = '', objectId = '') {
  // A missing or zero timeout becomes 45 seconds. A stem in the request wins over standardStem,
  // which is why a share of several files has to blank it first.
  const { apiBaseUrl, token, scene, fileStem, timeoutMs } = readRecord(request)
  const stem = readText(fileStem) || standardStem
  const { url, key } = await uploadLocalFileToOss(file, {
    apiBaseUrl: readText(apiBaseUrl),
    token: readText(token),
    scene: readText(scene) || 'CONVERSATION_SHARE',
    timeoutMs: readNumber(timeoutMs) || 45_000,
    extension,
    ...(stem === '' ? {} : { fileStem: stem }),
    ...(objectId === '' ? {} : { objectId }),
  })
  return { url: url.trim(), key: key.trim() }
}

/** What a page brings along: pages that it links to bring their own. */
const MOST_FILES = 200
const LARGEST_FILE_BYTES = 500 * 1024 * 1024

/** Uploads a file; a page or a module with all that it loads. */
async function uploadPart(
  file: string,
  request: ShareUploadRequest,
  extension: string,
  stem: string,
  site: Site,
  objectId: string,
) {
  // Other kinds go up straight from their place, without a temporary copy.
  if (!HTML.extensions.includes(extension.toLowerCase()) && !MODULE.test(extension))
    return upload(file, request, extension, stem, objectId)
  // The random part keeps two shares that run at once from writing to the same file.
  const wholePage = path.join(machine().tmpDir, `brimlet-share-${randomBytes(8).toString('hex')}${extension}`)
  try {
    const html = await inlineLocalDocument(file, site)
    // Whatever the page says of its encoding, a browser believes this mark.
    if (html !== '') await fs.promises.writeFile(wholePage, `\uFEFF${html}`, { mode: 0o600 })
    // An empty result means that no temporary file was written, so the file itself goes up.
    // Without the await here, the cleanup below would delete the copy while the upload still reads
    // it.
    return await upload(html === '' ? file : wholePage, request, extension, stem, objectId)
  } finally {
    // With force, a copy that was never written is no error, and a failed removal does not hide
    // the result of the upload.
    await fs.promises.rm(wholePage, { force: true }).catch(() => undefined)
  }
}

async function uploadLocalHtmlShare(request: ShareUploadRequest) {
  const { path: file } = resolveExistingOpenableLocalPath(request, { allowWorkspaceRelative: true })
  requireKind(file, HTML, '仅支持上传本地 HTML 文件')
  const { size, mtimeMs } = requireFile(file, 'HTML 文件不存在', 'HTML 文件路径无效')
  // The id is drawn before the upload so that linked pages can point back to the first page.
  const first = createUploadObjectId()
  /** By their real place, in the order in which they are named. Pages link to each other, so names are given before anything is uploaded. */
  const parts = new Map([[fs.realpathSync(file), first]])
  const missing = new Set<string>()
  const { ext, name } = path.parse(file)
  const wishedStem = readText(readRecord(request).fileStem) || name
  // The wished stem belongs to the first page alone. Left in the request, it would override the
  // stem of each linked page, and the names given out by addressOf would no longer fit.
  const unnamed = { ...readRecord(request), fileStem: '' }
  const stemOf = (part: string) => (parts.get(part) === first ? wishedStem : path.parse(part).name)
  const site: Site = {
    root: path.dirname(file),
    miss: (reference) => {
      missing.add(decodeLeniently(reference))
    },
    addressOf(named) {
      // Two links that reach one file by different paths, such as through a symbolic link, share
      // one entry and one upload.
      const part = fs.realpathSync(named)
      // The map already holds the first page, so the limit is reached at 201 entries: the page and
      // 200 others. A file that has its name keeps it even then.
      if (!parts.has(part) && (parts.size > MOST_FILES || fs.statSync(part).size > LARGEST_FILE_BYTES)) return undefined
      const objectId = parts.get(part) ?? createUploadObjectId()
      parts.set(part, objectId)
      // This is a bare name without a folder, so a link resolves beside the page that contains it.
      // For "Guide.HTML" with the id 42 it has the form "Guide-42.html".
      return `${sanitizeUploadStem(stemOf(part))}-${objectId}${path.extname(part).toLowerCase()}`
    },
  }
  const page = await uploadPart(file, unnamed, ext, wishedStem, site, first)
  const folderOf = (key: string) => key.slice(0, key.lastIndexOf('/') + 1)
  // The list grows while it is gone through.
  for (const [part, objectId] of parts) {
    // Uploading one part can add further parts. A Map visits entries added during the loop, and a
    // known path is not added twice, so pages that link in a circle still come to an end.
    if (objectId === first) continue
    const { key } = await uploadPart(part, unnamed, path.extname(part), stemOf(part), site, objectId).catch(() => ({
      key: undefined,
    }))
    // Links are relative, so a part stored in another folder than the first page cannot be reached
    // by them and counts as missing, like one whose upload failed.
    if (key === undefined || folderOf(key) !== folderOf(page.key)) site.miss(path.basename(part))
  }
  return { path: file, size, mtimeMs, ...page, missing: [...missing] }
}

const FILE_TYPES: ReadonlyMap<string, SharedDocument['fileType']> = new Map([
  ['.md', 'markdown'],
  ['.markdown', 'markdown'],
  ['.mdx', 'markdown'],
  ['.pdf', 'pdf'],
  ['.docx', 'word'],
  ['.xlsx', 'excel'],
  ['.xls', 'excel'],
])

/** A preview that is not there never stops the share. */
async function readPreview(
  file: string,
  size: number,
): Promise<Pick<SharedDocument, 'previewContent' | 'previewUnavailableReason'>> {
  // The size is judged before reading, so a refused file is not loaded into memory.
  const refusal = refuseLargePreview('Markdown', size)
  if (refusal) return { previewContent: '', previewUnavailableReason: refusal }
  try {
    return { previewContent: decodeReadably(await fs.promises.readFile(file)), previewUnavailableReason: '' }
  } catch (error) {
    return { previewContent: '', previewUnavailableReason: messageOf(error, '读取 Markdown 文档失败') }
  }
}

async function uploadLocalShareFile(request: ShareUploadRequest): Promise<SharedDocument> {
  const { path: file } = resolveExistingOpenableLocalPath(request, { allowWorkspaceRelative: true })
  const extension = path.extname(file).toLowerCase()
  // The extension is in lower case by now, so "Report.PDF" is found as ".pdf". What the table
  // lacks may still be a medium.
  const fileType = FILE_TYPES.get(extension) ?? readMediumKind(extension)
  if (!fileType) throw new Error('仅支持上传 Markdown、Excel、Word 和 PDF 文件')
  const { size, mtimeMs } = requireFile(file, '本地文件不存在', '本地文件路径无效')
  const preview =
    fileType === 'markdown' ? await readPreview(file, size) : { previewContent: '', previewUnavailableReason: '' }
  return {
    path: file,
    name: path.basename(file),
    extension,
    fileType,
    size,
    mtimeMs,
    ...(await upload(file, request, extension)),
    ...preview,
  }
}

export const shareHandlers: Handlers<Pick<typeof desktopChannels, 'uploadLocalHtmlShare' | 'uploadLocalShareFile'>> = {
  uploadLocalHtmlShare: (request) => answer(() => uploadLocalHtmlShare(request), {}, '上传 HTML 文件失败'),
  uploadLocalShareFile: (request) => answer(() => uploadLocalShareFile(request), {}, '上传本地分享文件失败'),
}
