import MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'
import multilineTables from 'markdown-it-multimd-table'
import { hashChatMessageIdentity } from '#shared/chat/identity.ts'
import { decodeLeniently } from '#shared/url.ts'
import { useBackticks } from './backticks.ts'
import { useDefinitions } from './definitions.ts'
import type { Environment } from './definitions.ts'
import { useDirections } from './directions.ts'
import { useFences } from './fences.ts'
import { useFormulas } from './formulas.ts'
import { INDENT, useLines } from './lines.ts'
import { usePaths } from './localPaths.ts'
import { ByteBoundedLruCache } from './lru.ts'
import { convertStandaloneImageUrlsToMarkdown, isRenderableMarkdownImageSrc } from './markdownImages.ts'
import { useMails } from './mails.ts'
import { useMarks } from './markPairs.ts'
import { useTextLinks } from './textLinks.ts'
import { findMissingFence, finishText } from './unfinished.ts'
import { useWrittenSigns } from './writtenSigns.ts'

export interface MarkdownOptions {
  /** The source is still being written. */
  streaming?: boolean
  /** Parts renderings of the same text that must not share a cache entry. */
  cacheIdentity?: string
  /** Lines that hold nothing but the address of a picture show the picture. */
  inlineStandaloneImages?: boolean
}

const MARKDOWN_RENDER_CACHE_LIMIT = 160
const MARKDOWN_RENDER_CACHE_MAX_BYTES = 8 * 1024 * 1024

const cache = new ByteBoundedLruCache<string>({
  maxEntries: MARKDOWN_RENDER_CACHE_LIMIT,
  maxBytes: MARKDOWN_RENDER_CACHE_MAX_BYTES,
})
let sharedParser: MarkdownIt | undefined

/** Dashes, or nothing but a "|". A row of empty cells separates nothing. */
const SEPARATOR = /^(?:\s*\|\s*|(?=.*[-=])[\s|:=+-]+)$/

/**
 * The parser widens the cell before "||", and leaves one out where a row begins so: what was paid would stand among what was
 * received. Agents mean an empty cell.
 */
function keepEmptyCells({ src, tokens, Token: build }: StateBlock, from: number): void {
  const drawn = tokens.splice(from)
  const rowLevel = drawn[0]!.level + 2
  let [tag, column, bars] = ['td', 0, [] as readonly number[]]
  const buildEmptyCell = () =>
    [new build(`${tag}_open`, tag, 1), new build(`${tag}_close`, tag, -1)].map((token) =>
      Object.assign(token, { level: rowLevel + 1 }),
    )
  for (const [index, token] of drawn.entries()) {
    const isCell = token.level === rowLevel + 1 && /^t[dh]_open$/.test(token.type)
    const isRow = token.level === rowLevel && token.type.startsWith('tr_')
    if (token.level === rowLevel - 1) tag = token.tag === 'thead' ? 'th' : 'td'
    if (isRow && token.nesting > 0) [column, bars] = [0, (token.meta as { bounds: readonly number[] }).bounds]
    else if (isCell || isRow) {
      for (; column < bars.length - 1; column++) {
        const written = src.slice(bars[column]! + 1, bars[column + 1])
        const belongsAbove = written.trim() === '^^' && drawn[index + 1]?.content !== '^^'
        if (written !== '' && !belongsAbove) break
        if (!belongsAbove) tokens.push(...buildEmptyCell())
      }
      column++
    }
    if (isCell) {
      token.attrs = token.attrs!.filter(([name]) => name !== 'colspan')
      // A sentence that was compared begins like its paragraph.
      const [indent = ''] = /^\u3000+/.exec(src.slice(bars[column - 1]! + 1, bars[column]).replace(/^ +/, '')) ?? []
      const words = drawn[index + 1]!
      if (words.type === 'inline') words.content = indent + words.content
    }
    tokens.push(token)
  }
}

/** The parser takes blanks before the first "|" for a cell: an indented table is none for it, or has its words under the wrong heads. */
function alignRows({ src, bMarks, eMarks, tShift, sCount, blkIndent }: StateBlock, start: number, end: number) {
  const places = new Map<number, readonly [number, number, number]>()
  const isCode = sCount[start]! >= blkIndent + INDENT
  const last = isCode ? start : end
  for (let line = start; line < last && src.slice(bMarks[line], eMarks[line]).includes('|'); line++) {
    if (sCount[line]! <= blkIndent) continue
    places.set(line, [bMarks[line]!, tShift[line]!, sCount[line]!])
    bMarks[line]! += tShift[line]! - blkIndent
    tShift[line] = sCount[line] = blkIndent
  }
  return () => {
    for (const [line, place] of places) [bMarks[line], tShift[line], sCount[line]] = place
  }
}

/**
 * Rows are a table only with a line of dashes below the first ones. The parser looks for it anew from every row on: a log
 * of some thousand lines with "|" in them would hold up the window for seconds.
 */
function useQuickTables({ block }: MarkdownIt): void {
  const [draw] = block.ruler.getRules('')
  const readTable: typeof draw = (state, start, end, silent) => {
    const { length } = state.tokens
    const putBack = alignRows(state, start, end)
    const isTable = draw!(state, start, end, silent)
    putBack()
    if (isTable && !silent) keepEmptyCells(state, length)
    return isTable
  }
  /** Rows that are known to be none, at their place: lists and quotations read the same lines from another one. */
  const plain = new WeakMap<object, { from: number; to: number; place: string }>()
  block.ruler.at(
    'table',
    (state, start, end, silent) => {
      const placeOf = (to: number) => [state.level, state.bMarks[to - 1]].join()
      const known = plain.get(state)
      if (known && start >= known.from && start < known.to && known.place === placeOf(known.to)) return false
      let to = start
      for (; to < end && state.sCount[to]! >= state.blkIndent; to++) {
        const line = state.src.slice(state.bMarks[to]! + state.tShift[to]!, state.eMarks[to])
        if (!line.includes('|')) break
        if (SEPARATOR.test(line)) return readTable(state, start, end, silent)
      }
      if (to === start) return readTable(state, start, end, silent)
      plain.set(state, { from: start, to, place: placeOf(to) })
      return false
    },
    { alt: ['paragraph', 'reference'] },
  )
}

/**
 * Brackets behind a source or a remark lead nowhere, and their words would be gone: "[1](修订前1.5%)", "[录音](03:12)",
 * "[女工](1965.8—2026.1)". "notes.md:12" is a file, and "stats.gov.cn/sj" a page.
 */
const IS_ADDRESS =
  /^(?:tel:|[a-z][a-z\d+.-]*:(?!\d)|[./~#?\\]|[a-z]:[\\/]|www\.)|[\\/](?!\d+(?:\D|$))|\.[a-z]\w{0,7}(?:[:?#/]|$)|^[a-z_-]*$/i
/** "[Ca²⁺](mmol/L)", "[单价](元/吨)" */
const IS_UNIT =
  /^(?:[\p{L}%‰]{1,5}\/(?:[μµmdk]?[Llg]|mol|h|min|s|d|[cm]?m[²³]?|㎡)|万?[元次人个台件吨]\/\p{Script=Han}{1,2})$/u

function createParser(): MarkdownIt {
  const parser = new MarkdownIt({ html: false, breaks: true, linkify: true })
    .use(useFences)
    .use(multilineTables, { multiline: true, rowspan: true, headerless: true, multibody: false })
    .use(useQuickTables)
    .use(useLines)
    .use(useMails)
    .use(useBackticks)
    .use(useMarks)
    .use(useTextLinks)
    .use(useDefinitions)
    .use(usePaths)
    .use(useFormulas)
    .use(useWrittenSigns)
    .use(useDirections)
  parser.normalizeLinkText = (address) => address
  const {
    renderer,
    utils: { escapeHtml },
  } = parser
  const isAllowed = parser.validateLink.bind(parser)
  // No browser follows "file:" from a page, but conversations open files of this machine. "[東京](とうきょう)" tells how a word is
  // read, and "[副歌](×2)" how often it is sung.
  parser.validateLink = (address) =>
    /^file:/i.test(address) ||
    (isAllowed(address) && IS_ADDRESS.test(address) && !IS_UNIT.test(decodeLeniently(address)))
  // "A. is    B. are": what stands apart on a worksheet stays apart.
  const drawText = renderer.rules.text!
  renderer.rules.text = (tokens, index, ...rest) => {
    const words = drawText(tokens, index, ...rest)
    return /[ \t]{2}|\t/.test(words) ? `<span style="white-space:pre-wrap">${words}</span>` : words
  }
  const drawImage = renderer.rules.image!
  renderer.rules.image = (tokens, index, options, env, self) => {
    const { content, children } = tokens[index]!
    const source = (tokens[index]!.attrGet('src') ?? '').trim()
    if (isRenderableMarkdownImageSrc(source)) return drawImage(tokens, index, options, env, self)
    const label = escapeHtml(
      (self.renderInlineAsText(children ?? [], options, env) || content || source || '文件').trim(),
    )
    // "[![封面](https://…/cover)](https://…)" leads where its link does.
    if (tokens.slice(0, index).findLast(({ type }) => type.startsWith('link_'))?.nesting === 1) return label
    return /^https?:$/.test(URL.parse(source)?.protocol ?? '')
      ? `<a href="${escapeHtml(source)}" target="_blank" rel="noopener noreferrer">${label}</a>`
      : `<code>${escapeHtml(decodeLeniently(source)) || label}</code>`
  }
  return parser
}

const parser = () => (sharedParser ??= createParser())

/** Windows puts a mark before the first line, which would keep it from being a heading. */
const normalizeLineEnds = (source: unknown) =>
  String(source ?? '')
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
const isBlank = (text: string) => !/\S/.test(text)

export function buildMarkdownRenderCacheKey(
  source: string,
  { cacheIdentity = '', inlineStandaloneImages = false }: MarkdownOptions,
): string {
  return [
    cacheIdentity,
    source.length,
    hashChatMessageIdentity(source),
    inlineStandaloneImages ? 'images' : 'plain',
  ].join(':')
}

/** Markdown as HTML that is safe to show: HTML in the source stays text. */
export function renderChatMarkdown(source: unknown, options: MarkdownOptions = {}): string {
  const text = normalizeLineEnds(source)
  if (isBlank(text)) return ''
  const key = options.streaming ? '' : buildMarkdownRenderCacheKey(text, options)
  const known = key ? cache.get(key) : undefined
  if (known !== undefined) return known
  const { source: closed, isBreakingOff } = options.streaming
    ? finishText(text, findMissingFence(text))
    : { source: text, isBreakingOff: false }
  const html = parser().render(options.inlineStandaloneImages ? convertStandaloneImageUrlsToMarkdown(closed) : closed, {
    isBeingWritten: options.streaming === true,
    isBreakingOff,
  })
  if (key) cache.set(key, html)
  return html
}

type Block = { html: string; line: number }

function renderBlocks(source: string, env: Environment): Block[] {
  const tokens = parser().parse(source, env)
  const starts = tokens.flatMap(({ level, nesting }, index) => (level === 0 && nesting >= 0 ? [index] : []))
  return starts.map((start, index) => ({
    html: parser().renderer.render(tokens.slice(start, starts[index + 1]), parser().options, env),
    line: tokens[start]!.map?.[0] ?? 0,
  }))
}

function findLine(text: string, line: number): number {
  let start = 0
  for (let passed = 0; passed < line; passed += 1) start = text.indexOf('\n', start) + 1 || text.length
  return start
}

export type MarkdownStream = (source: string, options?: Pick<MarkdownOptions, 'streaming'>) => string[]

/**
 * Draws a text that grows, as the HTML of its blocks. Finished blocks keep their very text, so that a list of
 * elements changes only at its end; drawing a long reply anew with every word takes a hundred times as long.
 */
export function createMarkdownStream({
  inlineStandaloneImages = false,
}: Pick<MarkdownOptions, 'inlineStandaloneImages'> = {}): MarkdownStream {
  let settled = ''
  let blocks: string[] = []
  let env: Environment = { isBeingWritten: true }
  return (source, { streaming = true } = {}) => {
    const lines = normalizeLineEnds(source)
    const text = inlineStandaloneImages ? convertStandaloneImageUrlsToMarkdown(lines) : lines
    // Only the whole text shows a link whose address stands further down.
    if (!streaming || text.slice(0, settled.length) !== settled)
      [settled, blocks, env] = ['', [], { isBeingWritten: streaming }]
    if (isBlank(text)) return []
    if (!streaming) return renderBlocks(text, env).map(({ html }) => html)

    const fence = findMissingFence(text)
    const tail = text.slice(settled.length)
    const { source: finished, isBreakingOff } = finishText(tail, fence)
    const open = renderBlocks(finished, { ...env, references: { ...env.references }, isBreakingOff })
    // A block is finished when the first line of the next one is: until then "**" may still be a list or go on in the paragraph.
    const next = open.findLast(({ line }) => tail.includes('\n', findLine(tail, line)))
    const end = next ? findLine(tail, next.line) : 0
    if (!next || end === 0) return [...blocks, ...open.map(({ html }) => html)]
    const whole = tail.slice(0, end)
    // What stands below it tells that "**第二步**" is no part of the last point.
    const drawn = open.map(({ html }) => html)
    blocks = [...blocks, ...drawn.slice(0, open.indexOf(next))]
    // Only finished blocks define what the later ones refer to.
    parser().parse(whole, env)
    settled += whole
    return [...blocks, ...drawn.slice(open.indexOf(next))]
  }
}

export type ChatTextSegment = { type: 'text'; text: string } | { type: 'link'; text: string; href: string }

/** Plain text, cut where it holds web addresses. Whoever opens one asks `resolveExternalBrowserUrl` first. */
export function linkifyChatTextSegments(source: unknown): ChatTextSegment[] {
  const text = String(source ?? '')
  const segments: ChatTextSegment[] = []
  let position = 0
  for (const { index, lastIndex, text: shown, raw, url } of parser().linkify.match(text) ?? []) {
    if (index < 0 || lastIndex < index) continue
    if (index > position) segments.push({ type: 'text', text: text.slice(position, index) })
    const link = { text: shown || raw, href: url || raw }
    segments.push(
      link.text && link.href ? { type: 'link', ...link } : { type: 'text', text: text.slice(index, lastIndex) },
    )
    position = Math.max(position, lastIndex)
  }
  if (position < text.length || segments.length === 0) segments.push({ type: 'text', text: text.slice(position) })
  return segments
}
