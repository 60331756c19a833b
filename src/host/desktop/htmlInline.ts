import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { decodeLeniently } from '#shared/url.ts'
import { decodeWebText } from '../core/encodings.ts'
import { isWindows } from '../core/machine.ts'
import { expandUserHomePath, isRealPathInside } from '../core/paths.ts'
import { isFile } from '../core/places.ts'
import { drawGuide, findComputedNames } from './computedNames.ts'
import { resolvePreviewServerContentType } from './contentTypes.ts'
import { isHiddenBelow } from './localPaths.ts'
import { CSS_URL } from './previewRewrite.ts'

/**
 * Folds what a local page loads from this machine into its text, so that one file shows everything. Films, and what there
 * is no room for, become files of their own beside the page.
 */

const HTML_INLINE_MAX_TOTAL_BYTES = 12 * 1024 * 1024
/** A larger page is no document, and would hold up everything else. */
const MOST_HTML_BYTES = 32 * 1024 * 1024

/** Where a page goes. */
export interface Site {
  /** The folder of the first page: nothing from outside of it comes along. */
  root: string
  /** The address, seen from the page, of a file of its own. Undefined when there is no room for it. */
  addressOf(file: string): string | undefined
  /** What a page shows, and readers will not see. */
  miss(reference: string): void
}

interface Work extends Site {
  /** How many bytes may still be read into the text. */
  left: number
  /** What was read, as addresses. Until the end only their marks stand in the text: no pattern runs over megabytes of data. */
  data: string[]
  mark: string
  /** The lists that a program asks for. */
  lists: string[]
}

// ── References ─────────────────────────────────────────────────────────────

/** The path that a reference names; empty for an address elsewhere, a part of the page, and what a program fills in. */
function readLocalReference(reference: string): string {
  const text = reference.trim()
  if (/^file:/i.test(text)) {
    const url = URL.parse(text)
    return url && (url.hostname === '' || url.hostname === 'localhost')
      ? decodeLeniently(url.pathname).replace(/^\/(?=[a-z]:)/i, '')
      : ''
  }
  if (/^~[\\/]/.test(text) || (isWindows() && /^[a-z]:[\\/]/i.test(text))) return expandUserHomePath(text)
  // "data.csv?t=${Date.now()}" names a file, "${site}.csv" none.
  const name = text.replace(/[#?].*$/s, '')
  return /^(?:[a-z][a-z0-9+.-]*:|[\\/]{2})|\{\{|\$\{/i.test(name) ? '' : decodeLeniently(name)
}

function findFile(folder: string, reference: string, { root }: Work): string {
  const named = readLocalReference(reference)
  const file = named && path.resolve(folder, named)
  return file && isRealPathInside(root, file) && isFile(file) && !isHiddenBelow(root, file) ? file : ''
}

/** Undefined when there is no room. */
async function readFile(file: string, work: Work): Promise<Buffer | undefined> {
  try {
    if ((await fs.promises.stat(file)).size > work.left) return undefined
    const bytes = await fs.promises.readFile(file)
    work.left -= bytes.length
    return bytes
  } catch {
    return undefined
  }
}

async function readText(
  folder: string,
  reference: string,
  work: Work,
): Promise<{ file: string; text: string } | undefined> {
  const file = findFile(folder, reference, work)
  const bytes = file && (await readFile(file, work))
  return bytes ? { file, text: decodeWebText(bytes) } : undefined
}

/** Puts what was read in the place of its marks. */
const writeData = (text: string, { data, mark }: Work): string =>
  text.replace(new RegExp(`${mark}(\\d+);`, 'g'), (_mark, index: string) => data[Number(index)]!)

const keepData = (type: string, bytes: Buffer, { data, mark }: Work): string =>
  `${mark}${data.push(`data:${type};base64,${bytes.toString('base64')}`) - 1};`

const PART_OF_TEXT = /^(?:image|font|application\/(?:json|vnd\.ms-fontobject)|text\/(?:csv|plain))/

/** The address under which readers find what a reference names. Undefined leaves it as it was. */
async function place(
  folder: string,
  reference: string,
  work: Work,
  { isOwnFile = false, isOffered = false } = {},
): Promise<string | undefined> {
  if (readLocalReference(reference) === '') return undefined
  const file = findFile(folder, reference, work)
  const type = resolvePreviewServerContentType(file).split(';', 1)[0]!
  let bytes = file && !isOwnFile && PART_OF_TEXT.test(type) ? await readFile(file, work) : undefined
  if (bytes && type === 'application/json') {
    const text = decodeWebText(bytes)
    work.lists.push(text)
    const withMedia = await placeMedia(text, folder, work)
    if (withMedia !== text) bytes = Buffer.from(writeData(withMedia, work))
  }
  if (bytes) return keepData(type, bytes, work)
  const address = file && work.addressOf(file)
  // A page reads which goods it shows: "详情.html?id=3".
  const rest = /\.html?$/i.test(file) ? /[?#].*$/s : /#.*$/s
  if (address) return address + (rest.exec(reference)?.[0] ?? '')
  // A link to nothing shows no hole.
  if (file || !isOffered) work.miss(reference)
  return undefined
}

/** One replacement after the other, because each may use up the room of the next. Undefined leaves the text as it was. */
async function replaceEach(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => Promise<string | undefined>,
): Promise<string> {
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
/** Sheets that import each other would never end. */
const DEEPEST_IMPORT = 5

async function inlineStyleSheet(css: string, folder: string, work: Work, depth = 0): Promise<string> {
  const withImports =
    depth > DEEPEST_IMPORT
      ? css
      : await replaceEach(css, CSS_IMPORT, async ([, double, single, bare, condition = '']) => {
          const reference = double ?? single ?? bare ?? ''
          // Layers and feature tests have no other form than the rule.
          const sheet = /\b(?:layer|supports)\b/i.test(condition) ? undefined : await readText(folder, reference, work)
          if (!sheet) {
            if (readLocalReference(reference)) work.miss(reference)
            return undefined
          }
          const text = await inlineStyleSheet(sheet.text, path.dirname(sheet.file), work, depth + 1)
          return condition.trim() === '' ? text : `@media ${condition.trim()} {\n${text}\n}`
        })
  return replaceEach(withImports, CSS_URL, async ([, double, single, bare]) => {
    const address = await place(folder, double ?? single ?? bare ?? '', work)
    return address && `url("${address}")`
  })
}

/**
 * The address of a sheet that a program exchanges. It ends with the sheet's name, for buttons that ask
 * `theme.href.includes('dark')`. Undefined with `isWhole`, when its pictures are too large for that.
 */
async function placeStyleSheet(
  folder: string,
  reference: string,
  work: Work,
  { isOffered = false, isWhole = false } = {},
): Promise<string | undefined> {
  // Seen from such an address, nothing lies beside it.
  const tooLarge: string[] = []
  const missing: string[] = []
  const alone: Work = {
    ...work,
    addressOf: (file) => void tooLarge.push(file),
    miss: (each) => void missing.push(each),
  }
  const sheet = await readText(folder, reference, alone)
  if (!sheet) {
    if (readLocalReference(reference) && !(isOffered && findFile(folder, reference, work) === '')) work.miss(reference)
    return undefined
  }
  const css = await inlineStyleSheet(sheet.text, path.dirname(sheet.file), alone)
  if (isWhole && tooLarge.length > 0) return undefined
  missing.forEach(work.miss)
  work.left = alone.left
  const name = encodeURI(path.relative(work.root, sheet.file).replaceAll(path.sep, '/'))
  return `${keepData('text/css;charset=utf-8', Buffer.from(writeData(css, work)), work)}#${name}`
}
const placeAsked: typeof place = (folder, reference, work, how) =>
  (/\.css$/i.test(reference) ? placeStyleSheet : place)(folder, reference, work, how)

// ── The page ───────────────────────────────────────────────────────────────

/** Scripts and styles are kept apart from the rest: what looks like markup in them is none. */
type Piece = { text: string; element?: { name: string; attributes: string; content: string } }

function splitAtPrograms(html: string): Piece[] {
  const pieces: Piece[] = []
  const opening = /<(script|style)\b([^<>]*)>/gi
  let at = 0
  for (let open = opening.exec(html); open; open = opening.exec(html)) {
    const name = open[1]!.toLowerCase()
    const closing = name === 'script' ? /<\/script\s*>/gi : /<\/style\s*>/gi
    closing.lastIndex = opening.lastIndex
    const close = closing.exec(html)
    if (!close) break
    pieces.push(
      { text: html.slice(at, open.index) },
      {
        text: html.slice(open.index, closing.lastIndex),
        element: { name, attributes: open[2]!, content: html.slice(opening.lastIndex, close.index) },
      },
    )
    at = opening.lastIndex = closing.lastIndex
  }
  return [...pieces, { text: html.slice(at) }]
}

/** An attribute: where it stands in the tag, and what it says. */
function findAttribute(
  tag: string,
  name: string,
): { whole: string; at: number; quote: string; value: string } | undefined {
  const found = new RegExp(`(?<=[\\s"'])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'<>=\`]+))`, 'i').exec(tag)
  return found
    ? {
        whole: found[0],
        at: found.index,
        quote: /["']$/.exec(found[0])?.[0] ?? '"',
        value: (found[1] ?? found[2] ?? found[3]!).replaceAll('&amp;', '&'),
      }
    : undefined
}
const replaceAt = (text: string, { at, whole }: { at: number; whole: string }, replacement: string) =>
  text.slice(0, at) + replacement + text.slice(at + whole.length)

const LINK = /<link\b[^<>]*>/gi
const IMAGE = /<img\b[^<>]*>/gi
const STYLE_ATTRIBUTE = /(?<=\s)style\s*=\s*(?:"([^"]*)"|'([^']*)')/gi
/** Behind these, a program names what it loads or where it leads. A name for a download is none. */
const LOADERS = [
  String.raw`(?:\b(?:fetch|axios(?:\.\w+)?|(?:d3|papa|jquery)\.\w+)|\$\.\w+)\(\s*`,
  String.raw`\.open\(\s*["'\x60]get["'\x60]\s*,\s*`,
  String.raw`\.src\s*=\s*|\bnew\s+Audio\(\s*`,
  // `const DATA_URL = "a.csv"`, `$.ajax({ url: "a.json" })`
  String.raw`url["']?\s*[:=]\s*`,
  String.raw`\blocation(?:\.href)?\s*=\s*|\b(?:location\.(?:assign|replace)|window\.open)\(\s*|<a\s+href=`,
]
// Looking back from each sign, and not from quotes alone, would take minutes where a program has long runs of blanks.
const LOADED = new RegExp(String.raw`(?=["'\x60])(?<=${LOADERS.join('|')})(["'\x60])([^"'\x60\n]+)\1`, 'gi')
/** `onclick="location.href = 'a.html'"`, and what a program takes from a tag: `data-src="photos/1.jpg"`. */
const HANDLER = /(?=["'])(?<=\s(?:on[a-z]{3,20}|data-[\w-]{1,40})\s{0,9}=\s{0,9})(?:"[^"]*"|'[^']*')/gi
/** `<link id="theme">`, `<link disabled>`: what a button exchanges or turns on must still be a link. */
const CHANGING_LINK = /\s(?:id|class|title|disabled|onload|data-[\w-]+)(?=[\s=/>])/i

async function inlineLink(tag: string, folder: string, work: Work): Promise<string | undefined> {
  const href = findAttribute(tag, 'href')
  const relation = findAttribute(tag, 'rel')?.value.toLowerCase() ?? ''
  if (!href) return undefined
  if (relation.includes('stylesheet') && CHANGING_LINK.test(tag)) {
    // As text of the page it could not be off.
    const address = await placeStyleSheet(folder, href.value, work, { isWhole: !/\sdisabled\b/i.test(tag) })
    if (address) return replaceAt(tag, href, `href="${address}"`)
  }
  if (relation.includes('stylesheet')) {
    const sheet = await readText(folder, href.value, work)
    if (!sheet) {
      if (readLocalReference(href.value)) work.miss(href.value)
      return undefined
    }
    const css = await inlineStyleSheet(sheet.text, path.dirname(sheet.file), work)
    const kept = ['id', 'media'].map((name) => findAttribute(tag, name)?.whole).filter(Boolean)
    return `<style${kept.map((attribute) => ` ${attribute}`).join('')}>\n${css.replace(/<\/(?=style)/gi, '<\\/')}\n</style>`
  }
  const address = relation.includes('icon') ? await place(folder, href.value, work) : undefined
  return address && replaceAt(tag, href, `href="${address}"`)
}

/**
 * What a program asks for by name. What it adds to the name, such as the time, must not get into the data. The name of a
 * file gets no such end: `encodeURIComponent(name)` would make a part of the name of it.
 */
const placeNamed = (program: string, pattern: RegExp, folder: string, work: Work, isOwnFile = false) =>
  replaceEach(program, pattern, async ([, quote, reference = '']) => {
    const address = await placeAsked(folder, reference, work, { isOwnFile, isOffered: true })
    return address && `${quote}${address}${address.startsWith(work.mark) && !address.includes('#') ? '#' : ''}${quote}`
  })

/**
 * Goods are listed with their pictures: `{ name: '桂花龙井', image: 'images/tea-1.png' }`. A name may also be shown, where
 * nobody wants to see all of the picture's data. Those in tags and for downloads are no such names. Buttons name style
 * sheets in the same way.
 */
const MEDIUM =
  /(?<![\s"']src=|\bdownload\s{0,9}=\s{0,9})(["'\x60])([^"'\x60\n<>]{1,300}\.(?:png|jpe?g|gif|webp|avif|bmp|svg|mp4|webm|mov|mp3|m4a|wav|ogg|css))\1/gi
const placeMedia = (program: string, folder: string, work: Work) => placeNamed(program, MEDIUM, folder, work, true)

const inlineProgram = async (program: string, folder: string, work: Work) =>
  placeMedia(await placeNamed(program, LOADED, folder, work), folder, work)

export const MODULE = /\.m?js$/i
const IMPORTED = /(?=["'])(?<=\b(?:from|import)\s{0,9}\(?\s{0,9})(["'])(\.{1,2}\/[^"'\n]+)\1/g
/** Modules name each other from where they stand themselves. */
const placeModules = (program: string, folder: string, work: Work) =>
  replaceEach(program, IMPORTED, async ([, quote, reference = '']) => {
    const address = await place(folder, reference, work, { isOwnFile: true })
    return address && `${quote}./${address}${quote}`
  })

/** Scripts in the text run where they stand. One that waited for the page's end has to stand there. */
async function inlineScript(
  { attributes, content }: NonNullable<Piece['element']>,
  folder: string,
  work: Work,
): Promise<{ text: string; isLate: boolean } | undefined> {
  const source = findAttribute(attributes, 'src')
  if (!source) {
    const program = await inlineProgram(await placeModules(content, folder, work), folder, work)
    return { text: `<script${attributes}>${program}</script>`, isLate: false }
  }
  const script = content.trim() === '' ? await readText(folder, source.value, work) : undefined
  if (!script) {
    const address = await place(folder, source.value, work, { isOwnFile: true })
    return address === undefined
      ? undefined
      : { text: `<script${replaceAt(attributes, source, `src="${address}"`)}></script>`, isLate: false }
  }
  const others = [attributes.slice(0, source.at), attributes.slice(source.at + source.whole.length)]
    .map((part) => part.trim())
    .filter(Boolean)
    .join(' ')
  const isModule = findAttribute(attributes, 'type')?.value.trim().toLowerCase() === 'module'
  const withModules = await placeModules(script.text, path.dirname(script.file), work)
  const program = (await inlineProgram(withModules, folder, work)).replace(/<\/(?=script[\s/>])/gi, '<\\/')
  return {
    text: `<script${others && ` ${others}`}>\n${program}\n</script>`,
    isLate: !isModule && /(?:^|\s)(?:defer|async)(?=[\s=]|$)/i.test(others),
  }
}

async function inlineImage(tag: string, folder: string, work: Work, isInScript = false): Promise<string | undefined> {
  const source = findAttribute(tag, 'src')
  const address = source && (await place(folder, source.value, work, { isOffered: isInScript }))
  if (!address) return undefined
  // Inside a program, another kind of quote would end its text.
  const quote = isInScript ? source.quote : '"'
  const inlined = replaceAt(tag, source, `src=${quote}${address}${quote}`)
  // Browsers would take one of these instead, and none of them goes along.
  const others = findAttribute(inlined, 'srcset')
  return others && readLocalReference(others.value) ? replaceAt(inlined, others, '') : inlined
}

/** What else loads or offers files, by its attributes. */
const LOADING = new Map<string, readonly string[]>([
  ...['audio', 'embed', 'iframe', 'track'].map((name) => [name, ['src']] as const),
  ['source', ['src', 'srcset']],
  ['video', ['src', 'poster']],
  ['input', ['src']],
  ['object', ['data']],
  ['image', ['href']],
  ['use', ['href']],
  ['a', ['href']],
  ['area', ['href']],
  ...['body', 'table', 'td'].map((name) => [name, ['background']] as const),
])
const LOADER = new RegExp(`<(${[...LOADING.keys()].join('|')})\\b[^<>]*>`, 'gi')

async function placeLoaded(tag: string, name: string, folder: string, work: Work): Promise<string> {
  let placed = tag
  for (const attribute of LOADING.get(name)!) {
    const found = findAttribute(placed, attribute) ?? findAttribute(placed, `xlink:${attribute}`)
    // Of several sizes the first one serves for all.
    const reference = found && (attribute === 'srcset' ? found.value.trim().split(/\s|,\s/, 1)[0]! : found.value)
    const isOffered = name === 'a' || name === 'area'
    const address =
      reference && (await place(folder, reference, work, { isOwnFile: isOffered || name === 'use', isOffered }))
    if (address) placed = replaceAt(placed, found!, `${attribute}="${address}"`)
  }
  return placed
}

async function inlineStyleAttribute(css: string, folder: string, work: Work): Promise<string | undefined> {
  if (!/url\(/i.test(css)) return undefined
  const styled = await inlineStyleSheet(
    css.replaceAll('&quot;', '"').replaceAll('&#39;', "'").replaceAll('&amp;', '&'),
    folder,
    work,
  )
  return `style="${styled.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`
}

async function inlineMarkup(text: string, folder: string, work: Work): Promise<string> {
  const withPrograms = await replaceEach(text, HANDLER, ([program]) => inlineProgram(program, folder, work))
  const withImages = await replaceEach(withPrograms, IMAGE, ([tag]) => inlineImage(tag, folder, work))
  const withOthers = await replaceEach(withImages, LOADER, ([tag, name]) =>
    placeLoaded(tag, name!.toLowerCase(), folder, work),
  )
  return replaceEach(withOthers, STYLE_ATTRIBUTE, ([, double, single]) =>
    inlineStyleAttribute(double ?? single ?? '', folder, work),
  )
}

function insertAtEndOfBody(pieces: Piece[], late: string): void {
  const last = pieces.findLast(({ text, element }) => !element && /<\/body\s*>/i.test(text)) ?? pieces.at(-1)!
  const at = last.text.toLowerCase().lastIndexOf('</body')
  last.text = at === -1 ? last.text + late : last.text.slice(0, at) + late + last.text.slice(at)
}

const beginWork = (site: Site): Work => ({
  ...site,
  left: HTML_INLINE_MAX_TOTAL_BYTES,
  data: [],
  mark: `data:${randomBytes(8).toString('hex')}-`,
  lists: [],
})

async function inlineResources(html: string, folder: string, site: Site): Promise<string> {
  const work = beginWork(site)
  const pieces = splitAtPrograms(html)
  for (const piece of pieces)
    if (!piece.element) piece.text = await replaceEach(piece.text, LINK, ([tag]) => inlineLink(tag, folder, work))
  let late = ''
  for (const piece of pieces) {
    const { element } = piece
    if (element?.name === 'style')
      piece.text = `<style${element.attributes}>${await inlineStyleSheet(element.content, folder, work)}</style>`
    const inlined = element?.name === 'script' && (await inlineScript(element, folder, work))
    if (!inlined) continue
    piece.text = inlined.isLate ? '' : inlined.text
    if (inlined.isLate) late += `${inlined.text}\n`
  }
  if (late) insertAtEndOfBody(pieces, late)
  for (const piece of pieces) {
    piece.text = piece.element
      ? await replaceEach(piece.text, IMAGE, ([tag]) => inlineImage(tag, folder, work, true))
      : await inlineMarkup(piece.text, folder, work)
  }
  const page = pieces.map(({ text }) => text).join('')
  const files: Record<string, string> = {}
  for (const name of findComputedNames([page, ...work.lists].join('\n'), folder, site.root)) {
    // It is a file's real name: "精修#12.jpg" is no place in a file "精修".
    const isOwnFile = !/\.(?:csv|json)$/i.test(name)
    const address = await placeAsked(folder, encodeURIComponent(name), work, { isOwnFile })
    if (address) files[path.posix.normalize(name)] = address
  }
  // The only program may be `onchange="…"`.
  const first = page.search(/<script\b|<body\b|$/i)
  const guided = Object.keys(files).length > 0 ? page.slice(0, first) + drawGuide(files) + page.slice(first) : page
  return writeData(guided, work)
}

/**
 * A page, or a module that it takes in. Never fails: the page as it is, when it cannot be worked on; an empty text, when it cannot even
 * be read, or has to stay as it is.
 */
export async function inlineLocalDocument(file: string, site: Site): Promise<string> {
  let text = ''
  try {
    if ((await fs.promises.stat(file)).size > MOST_HTML_BYTES) return ''
    text = decodeWebText(await fs.promises.readFile(file))
    const folder = path.dirname(file)
    if (!MODULE.test(file)) return await inlineResources(text, folder, site)
    const work = beginWork(site)
    // All but other modules is named from where the page stands.
    const program = await inlineProgram(await placeModules(text, folder, work), site.root, work)
    return program === text ? '' : writeData(program, work)
  } catch {
    return text
  }
}
