import fs from 'node:fs'
import path from 'node:path'
import { decodeWebText } from '../core/encodings.ts'
import { decodeIfPossible } from '../core/fileNames.ts'
import { isRealPathInside } from '../core/paths.ts'
import { isFile } from '../core/places.ts'
import { resolvePreviewServerContentType } from './contentTypes.ts'
import { isHiddenBelow } from './localPaths.ts'
import { CSS_URL } from './previewRewrite.ts'

/**
 * Folds what a local page loads from beside itself into its text, so that one file shows everything. What cannot be
 * folded in stays a reference.
 */

const HTML_INLINE_MAX_TOTAL_BYTES = 12 * 1024 * 1024
/** A larger page is no document, and would hold up everything else. */
const MOST_HTML_BYTES = 32 * 1024 * 1024

/** How many bytes may still be read. */
type Budget = { left: number }

// ── References ─────────────────────────────────────────────────────────────

/** A drive letter counts as a scheme. */
function isInlineableLocalResourceRef(reference: string): boolean {
  const text = reference.trim()
  return text !== '' && !/^(?:[a-z][a-z0-9+.-]*:|\/\/|#)/i.test(text)
}

function resolveInlineLocalResourcePath(baseDir: string, reference: string): string {
  const file = path.resolve(baseDir, decodeIfPossible(reference.trim().replace(/[#?].*$/s, '')))
  return isRealPathInside(baseDir, file) && isFile(file) && !isHiddenBelow(baseDir, file) ? file : ''
}

type Resource = { file: string; bytes: Buffer }

async function readResource(baseDir: string, reference: string, budget: Budget): Promise<Resource | undefined> {
  const file = isInlineableLocalResourceRef(reference) ? resolveInlineLocalResourcePath(baseDir, reference) : ''
  if (file === '') return undefined
  try {
    if ((await fs.promises.stat(file)).size > budget.left) return undefined
    const bytes = await fs.promises.readFile(file)
    budget.left -= bytes.length
    return { file, bytes }
  } catch {
    return undefined
  }
}

const dataAddressOf = ({ file, bytes }: Resource) => `data:${resolvePreviewServerContentType(file).split(';', 1)[0]};base64,${bytes.toString('base64')}`

/** One replacement after the other, because each may use up the budget of the next. Undefined leaves the text as it was. */
async function replaceEach(text: string, pattern: RegExp, replace: (match: RegExpExecArray) => Promise<string | undefined>): Promise<string> {
  let result = ''
  let at = 0
  for (const match of text.matchAll(pattern)) {
    const replacement = await replace(match)
    if (replacement === undefined) continue
    result += text.slice(at, match.index) + replacement
    at = match.index + match[0].length
  }
  return result + text.slice(at)
}

// ── Style sheets ───────────────────────────────────────────────────────────

const CSS_IMPORT = /@import\s+(?:url\(\s*)?(?:"([^"]*)"|'([^']*)'|([^"')\s;]+))\s*\)?(?:([^;{}@]*);)?/gi

/** Imports come in as far as the depth says; theirs stay rules. */
async function inlineStyleSheet(css: string, folder: string, depth: number, budget: Budget): Promise<string> {
  const withImports = depth === 0 ? css : await replaceEach(css, CSS_IMPORT, async ([, double, single, bare, condition = '']) => {
    // Layers and feature tests have no other form than the rule.
    if (/\b(?:layer|supports)\b/i.test(condition)) return undefined
    const sheet = await readResource(folder, double ?? single ?? bare ?? '', budget)
    if (!sheet) return undefined
    const text = await inlineStyleSheet(decodeWebText(sheet.bytes), path.dirname(sheet.file), depth - 1, budget)
    return condition.trim() === '' ? text : `@media ${condition.trim()} {\n${text}\n}`
  })
  return replaceEach(withImports, CSS_URL, async ([, , quoted, bare]) => {
    const resource = await readResource(folder, quoted ?? bare ?? '', budget)
    return resource && `url("${dataAddressOf(resource)}")`
  })
}

// ── The page ───────────────────────────────────────────────────────────────

/** Scripts are kept apart from the rest: what looks like markup in them is text of a program. */
type Piece = { text: string; script?: { attributes: string; content: string } }

function splitAtScripts(html: string): Piece[] {
  const pieces: Piece[] = []
  const opening = /<script\b([^<>]*)>/gi
  const closing = /<\/script\s*>/gi
  let at = 0
  for (let open = opening.exec(html); open; open = opening.exec(html)) {
    closing.lastIndex = opening.lastIndex
    const close = closing.exec(html)
    if (!close) break
    pieces.push({ text: html.slice(at, open.index) }, {
      text: html.slice(open.index, closing.lastIndex), script: { attributes: open[1]!, content: html.slice(opening.lastIndex, close.index) },
    })
    at = opening.lastIndex = closing.lastIndex
  }
  return [...pieces, { text: html.slice(at) }]
}

/** A quoted attribute: where it stands in the tag, and what it says. */
function findAttribute(tag: string, name: string): { whole: string; at: number; quote: string; value: string } | undefined {
  const found = new RegExp(`(?<=[\\s"'])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag)
  return found ? { whole: found[0], at: found.index, quote: found[0].at(-1)!, value: (found[1] ?? found[2]!).replaceAll('&amp;', '&') } : undefined
}
const replaceAt = (text: string, { at, whole }: { at: number; whole: string }, replacement: string) => text.slice(0, at) + replacement + text.slice(at + whole.length)

const LINK = /<link\b[^<>]*>/gi
const IMAGE = /<img\b[^<>]*>/gi

async function inlineLink(tag: string, folder: string, budget: Budget): Promise<string | undefined> {
  const href = findAttribute(tag, 'href')
  const resource = href && await readResource(folder, href.value, budget)
  if (!resource) return undefined
  const relation = findAttribute(tag, 'rel')?.value.toLowerCase() ?? ''
  if (relation.includes('stylesheet')) {
    const css = await inlineStyleSheet(decodeWebText(resource.bytes), path.dirname(resource.file), 1, budget)
    const media = findAttribute(tag, 'media')
    return `<style${media ? ` ${media.whole}` : ''}>\n${css.replace(/<\/(?=style)/gi, '<\\/')}\n</style>`
  }
  return relation.includes('icon') ? replaceAt(tag, href, `href="${dataAddressOf(resource)}"`) : undefined
}

/** Scripts in the text run where they stand. One that waited for the page's end has to stand there. */
async function inlineScript({ attributes, content }: NonNullable<Piece['script']>, folder: string, budget: Budget): Promise<{ text: string; isLate: boolean } | undefined> {
  const source = findAttribute(attributes, 'src')
  const resource = source && content.trim() === '' ? await readResource(folder, source.value, budget) : undefined
  if (!source || !resource) return undefined
  const others = [attributes.slice(0, source.at), attributes.slice(source.at + source.whole.length)].map((part) => part.trim()).filter(Boolean).join(' ')
  const isModule = findAttribute(attributes, 'type')?.value.trim().toLowerCase() === 'module'
  const program = decodeWebText(resource.bytes).replace(/<\/(?=script[\s/>])/gi, '<\\/')
  return { text: `<script${others && ` ${others}`}>\n${program}\n</script>`, isLate: !isModule && /(?:^|\s)(?:defer|async)(?=[\s=]|$)/i.test(others) }
}

async function inlineImage(tag: string, folder: string, budget: Budget, isInScript: boolean): Promise<string | undefined> {
  const source = findAttribute(tag, 'src')
  const resource = source && await readResource(folder, source.value, budget)
  if (!resource) return undefined
  // Inside a program, another kind of quote would end its text.
  const quote = isInScript ? source.quote : '"'
  const inlined = replaceAt(tag, source, `src=${quote}${dataAddressOf(resource)}${quote}`)
  // Browsers would take one of these instead, and none of them goes along.
  const others = findAttribute(inlined, 'srcset')
  return others && isInlineableLocalResourceRef(others.value) ? replaceAt(inlined, others, '') : inlined
}

function insertAtEndOfBody(pieces: Piece[], late: string): void {
  const last = pieces.findLast(({ text, script }) => !script && /<\/body\s*>/i.test(text)) ?? pieces.at(-1)!
  const at = last.text.toLowerCase().lastIndexOf('</body')
  last.text = at === -1 ? last.text + late : last.text.slice(0, at) + late + last.text.slice(at)
}

async function inlineResources(html: string, folder: string): Promise<string> {
  const budget: Budget = { left: HTML_INLINE_MAX_TOTAL_BYTES }
  const pieces = splitAtScripts(html)
  for (const piece of pieces) if (!piece.script) piece.text = await replaceEach(piece.text, LINK, ([tag]) => inlineLink(tag, folder, budget))
  let late = ''
  for (const piece of pieces) {
    const inlined = piece.script && await inlineScript(piece.script, folder, budget)
    if (!inlined) continue
    piece.text = inlined.isLate ? '' : inlined.text
    if (inlined.isLate) late += `${inlined.text}\n`
  }
  if (late) insertAtEndOfBody(pieces, late)
  for (const piece of pieces) piece.text = await replaceEach(piece.text, IMAGE, ([tag]) => inlineImage(tag, folder, budget, piece.script !== undefined))
  return pieces.map(({ text }) => text).join('')
}

/** Never fails: the page as it is, when it cannot be worked on; an empty text, when it cannot even be read. */
export async function inlineLocalHtmlDocument(file: string): Promise<string> {
  let html = ''
  try {
    if ((await fs.promises.stat(file)).size > MOST_HTML_BYTES) return ''
    html = decodeWebText(await fs.promises.readFile(file))
    return await inlineResources(html, path.dirname(file))
  } catch {
    return html
  }
}
