import fs from 'node:fs'
import path from 'node:path'
import type { ContentPreview, ContentPreviewMode } from '#bridge/agents.ts'
import { isWholePdf } from '../documents/documentBytes.ts'
import { decodeReadably } from '../core/encodings.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { runApart } from '../core/apart.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { resolveAgentContentPath, updateTimeOf } from './contentBrowser.ts'

const MIB = 1024 * 1024
const AGENT_CONTENT_TEXT_MAX_SIZE = 3 * MIB
const AGENT_CONTENT_HTML_MAX_SIZE = 5 * MIB
const AGENT_CONTENT_RICH_MAX_SIZE = 30 * MIB
/** A small document can unpack to gigabytes: its converter then ends, not the client. */
const CONVERTER_MEMORY_MB = 1024
const CONVERTER_TIMEOUT_MS = 60_000

const EXTENSIONS: ReadonlyArray<[ContentPreviewMode, string]> = [
  ['markdown', '.md .markdown .mdx'],
  ['html', '.html .htm'],
  [
    'text',
    '.txt .log .json .json5 .xml .yaml .yml .toml .ini .conf .js .mjs .cjs .ts .tsx .jsx .vue .css .scss .sass .less .py .java .c .cc .cpp .h .hpp .go .rs .sh .zsh .bash .ps1 .bat .cmd .sql .csv',
  ],
  ['image', '.png .jpg .jpeg .gif .webp .bmp .svg .avif .ico'],
  ['video', '.mp4 .webm .mov .avi'],
  ['audio', '.mp3 .wav .ogg .m4a .aac .flac'],
  ['pdf', '.pdf'],
  ['rich', '.docx .xlsx .xls'],
]
const MODES = new Map(
  EXTENSIONS.flatMap(([mode, extensions]) => extensions.split(' ').map((extension) => [extension, mode] as const)),
)

const resolveAgentContentPreviewMode = (extension: string): ContentPreviewMode =>
  MODES.get(extension.toLowerCase()) ?? 'unsupported'

type Source = { targetPath: string; size: number }

function refuseLarger(size: number, limit: number, kind: string): void {
  if (size > limit) throw new Error(`${kind}过大，请使用默认应用打开`)
}

async function readText({ targetPath, size }: Source) {
  refuseLarger(size, AGENT_CONTENT_TEXT_MAX_SIZE, '文本文件')
  return { content: decodeReadably(await fs.promises.readFile(targetPath)) }
}

async function serveMedia({ targetPath }: Source) {
  const { url } = await laterSteps.serveResolvedLocalPreviewFile(targetPath)
  return { url }
}

const PDF_EDGE = 8192
/** The viewer would show a black area for a file that is damaged. */
async function servePdf(source: Source) {
  await using file = await fs.promises.open(source.targetPath)
  const read = async (position: number) =>
    (await file.read({ buffer: Buffer.alloc(PDF_EDGE), position: Math.max(0, position) })).buffer
  if (source.size > 0 && !isWholePdf(await read(0), await read(source.size - PDF_EDGE)))
    throw new Error('无法显示这个 PDF，它可能已损坏或还没有写完')
  return await serveMedia(source)
}

/** The pictures beside a document load from where it lies itself. Its text is there without them too. */
async function readMarkdown(source: Source) {
  const { content } = await readText(source)
  return { content, ...(content.includes('![') && (await serveMedia(source).catch(() => undefined))) }
}

async function serveHtml({ targetPath, size }: Source) {
  refuseLarger(size, AGENT_CONTENT_HTML_MAX_SIZE, 'HTML 文件')
  const { url } = await laterSteps.serveResolvedLocalPreviewFile(targetPath, { html: true })
  return { url }
}

const convertDocumentToHtml = (filePath: string): Promise<string> =>
  runApart(
    new URL('./documentConverter.ts', import.meta.url),
    { filePath },
    {
      maxMemoryMb: CONVERTER_MEMORY_MB,
      timeoutMs: CONVERTER_TIMEOUT_MS,
    },
  )

async function convertDocument({ targetPath, size }: Source) {
  refuseLarger(size, AGENT_CONTENT_RICH_MAX_SIZE, '文档')
  if (size === 0) return { content: '' }
  const content = await convertDocumentToHtml(targetPath).catch((error: unknown) => {
    logLine(`预览文档失败：${targetPath}：${messageOf(error)}`, 'stderr')
    throw new Error('无法读取这个文档，它可能已损坏或设有密码')
  })
  return { content }
}

const READERS: Record<ContentPreviewMode, (source: Source) => Promise<{ content?: string; url?: string }>> = {
  markdown: readMarkdown,
  text: readText,
  html: serveHtml,
  image: serveMedia,
  video: serveMedia,
  audio: serveMedia,
  pdf: servePdf,
  rich: convertDocument,
  unsupported: async () => ({}),
}

export async function previewAgentContentFile(agentId: unknown, relativePath: unknown): Promise<ContentPreview> {
  const { stats, ...found } = await resolveAgentContentPath(agentId, relativePath, { allowRoot: false })
  if (!stats.isFile()) throw new Error('目标不是文件')
  const extension = path.extname(found.targetPath).toLowerCase()
  const mode = resolveAgentContentPreviewMode(extension)
  const { size } = stats
  return {
    agentId: found.agentId,
    relativePath: found.relativePath,
    path: found.targetPath,
    name: path.basename(found.targetPath),
    extension,
    mode,
    size,
    updatedAt: updateTimeOf(stats),
    ...(await READERS[mode]({ ...found, size })),
  }
}
