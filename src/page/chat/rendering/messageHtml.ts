import { hashChatMessageIdentity } from '#shared/chat/identity.ts'
import { ByteBoundedLruCache, estimateUtf16Bytes } from '../../text/lru.ts'
import { createMarkdownStream } from '../../text/markdown.ts'
import type { MarkdownOptions } from '../../text/markdown.ts'
import { frameTables } from '../../text/tables.ts'
import { addFileActions } from './fileActions.ts'
import type { FileActionOptions } from './fileActions.ts'
import { isKnownFile, lookForFiles } from './writtenPaths.ts'

export interface MessageHtmlOptions extends MarkdownOptions, FileActionOptions {
  /** Files of this machine that the text names can be opened. */
  fileReferenceActions?: boolean
}

const MESSAGE_HTML_CACHE_LIMIT = 240
const MESSAGE_HTML_CACHE_MAX_BYTES = 12 * 1024 * 1024

/** Rows come and go while somebody scrolls: their texts outlive them here. */
const cache = new ByteBoundedLruCache<readonly string[]>({
  maxEntries: MESSAGE_HTML_CACHE_LIMIT,
  maxBytes: MESSAGE_HTML_CACHE_MAX_BYTES,
  sizeOf: (blocks, key) => blocks.reduce((sum, html) => sum + estimateUtf16Bytes(html), estimateUtf16Bytes(key)),
})

function buildMessageHtmlCacheKey(source: string, options: MessageHtmlOptions): string {
  const {
    cacheIdentity = '',
    inlineStandaloneImages,
    fileReferenceActions,
    casePublishable,
    workspacePath = '',
    reporterWorkspace = '',
    mediaAddress = '',
  } = options
  return [
    cacheIdentity,
    source.length,
    hashChatMessageIdentity(source),
    inlineStandaloneImages ? 'standalone' : '',
    fileReferenceActions ? 'file-actions' : '',
    casePublishable ? 'case-publishable' : '',
    workspacePath,
    reporterWorkspace,
    mediaAddress,
  ].join(':')
}

/** Most blocks hold nothing to decorate, and parsing them would cost far more than this look. */
const CAN_BE_DECORATED = /<(?:table|code|a|img)\b|\.(?:html?|mdx?|markdown)/i

/** Frames the tables of a rendered text and lets its files be opened. */
export function decorateRenderedMarkdown(html: string, options: MessageHtmlOptions): string {
  if (!CAN_BE_DECORATED.test(html)) return html
  const template = document.createElement('template')
  template.innerHTML = frameTables(html, 'chat-markdown-table-scroll')
  if (options.fileReferenceActions) addFileActions(template.content, options)
  return template.innerHTML
}

export type MessageHtmlRenderer = (source: string, options?: MessageHtmlOptions) => readonly string[]

/** Draws one message as the HTML of its blocks. While it is written, finished blocks stay as they are, and no cache hears of it. */
export function createMessageHtmlRenderer(): MessageHtmlRenderer {
  const streams = { plain: createMarkdownStream(), images: createMarkdownStream({ inlineStandaloneImages: true }) }
  let drawn = new Map<string, { html: string; missing: readonly string[] }>()
  let drawnWith = ''
  return (source, options = {}) => {
    const { streaming = false, inlineStandaloneImages = false, workspacePath = '' } = options
    const key = streaming ? '' : buildMessageHtmlCacheKey(source, options)
    const known = cache.get(key)
    if (known) return known
    const blocks = streams[inlineStandaloneImages ? 'images' : 'plain'](source, { streaming })
    const look = buildMessageHtmlCacheKey('', options)
    if (look !== drawnWith) drawn.clear()
    drawnWith = look
    const decorate = (html: string) => {
      const before = drawn.get(html)
      if (before && (streaming || before.missing.length === 0)) return before
      const missing: string[] = []
      const isThere = (path: string) => {
        const isKnown = isKnownFile(path, workspacePath)
        if (!isKnown) missing.push(path)
        return isKnown
      }
      return { html: decorateRenderedMarkdown(html, { isThere, ...options }), missing }
    }
    const decorated = new Map(blocks.map((html) => [html, decorate(html)]))
    if (streaming) drawn = decorated
    const result = blocks.map((html) => decorated.get(html)!.html)
    const missing = streaming ? [] : [...decorated.values()].flatMap((block) => block.missing)
    if (missing.length > 0) void lookForFiles(missing, workspacePath)
    else cache.set(key, result)
    return result
  }
}
