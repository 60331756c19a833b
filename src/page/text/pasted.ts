/** What a paste brings besides its text. */
import { writePlacedTexts } from '#shared/raisedSigns.ts'
import { ASKS_FOR_LINES } from '#shared/underlined.ts'
import { isLoopbackHostname } from '#shared/url.ts'
import { listen } from '../look/listen.ts'
import { findPictures, joinLines, readFormulas } from './pastedFormulas.ts'
import { keepGaps, UNDERLINED } from './pastedGaps.ts'
import { findListNumbers } from './pastedLists.ts'
import { addNotes } from './pastedNotes.ts'
import { ENDS_LINE, keepRows } from './pastedRows.ts'
import { listPlacedTexts } from './placedTexts.ts'
import { extractPlainTextFromRichText } from './richText.ts'

/** Browsers call every picture so that is no file. */
export const NAMELESS = 'image.png'

/** The files of a paste. Office programs put a picture of what was copied beside its words, and nobody means that. */
export function readPastedFiles(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])]
  const offered =
    files.length > 0
      ? files
      : [...(clipboard?.items ?? [])].map((item) => item.getAsFile()).filter((file) => file !== null)
  const isText =
    offered.some(({ name }) => name === NAMELESS) &&
    extractPlainTextFromRichText(clipboard?.getData('text/html')) !== ''
  return isText ? offered.filter(({ name }) => name !== NAMELESS) : offered
}

/** Of a picture that is dragged within the client, browsers tell the address alone, and nobody else can read one of this machine. */
export function readOwnPicture(dragged: DataTransfer): string | undefined {
  const { body } = new DOMParser().parseFromString(dragged.getData('text/html'), 'text/html')
  const [picture, ...others] = body.querySelectorAll('img')
  if (!picture || others.length > 0 || body.textContent.trim()) return undefined
  const { protocol, hostname } = URL.parse(picture.src) ?? {}
  return protocol === 'data:' || protocol === 'blob:' || isLoopbackHostname(hostname ?? '') ? picture.src : undefined
}

/** So much before and behind tells one "108" of a text from the others. Numbers of lists stand in one of the two texts alone. */
const AROUND = [
  [8, 8],
  [8, 0],
  [1, 4],
  [2, 0],
] as const

/** Signs of a text by their places in it. */
type Signs = Map<number, string>

const STRUCK = 's, del, strike, [style*="line-through"]'
/** Sheets name the looks of their cells. */
const STRUCK_CLASS = /\.([\w-]+)\s*\{[^{}]*line-through/g
/**
 * "截止1月5日1月8日": nobody could tell which of them was taken out. Programs cut it into several texts, so each has the line that it stands
 * in. The client's own words have the signs for it, and whoever copies nothing else wants the words.
 */
function findStruck(texts: readonly { node: Text }[], text: string, html: string): (Element | null | undefined)[] {
  const places = [STRUCK, ...[...html.matchAll(STRUCK_CLASS)].map(([, name]) => `.${name}`)].join()
  const marks = texts.map(({ node }) => node.parentElement?.closest(places))
  const plain = text.replace(/\s/g, '')
  const isWritten = (mark: Element) => plain.includes(`~~${mark.textContent.replace(/\s/g, '')}~~`)
  if (marks.every(Boolean) || (plain.includes('~~') && marks.some((mark) => mark && isWritten(mark)))) return []
  return marks.map((mark, at) => mark && texts[at]!.node.parentElement!.closest(`${ENDS_LINE}, td, th, body`))
}

/** "选出画线部分发音不同的：A. l[画线：i]ke": told as in a document, and only where a question is about it. Links are underlined, too. */
function findUnderlined(texts: readonly { node: Text }[], text: string): (Element | null | undefined)[] {
  if (!ASKS_FOR_LINES.test(text)) return []
  return texts.map(({ node: { data, parentElement } }) => {
    const isMeant = parentElement!.closest(UNDERLINED) && !parentElement!.closest('a') && /[^\s_]/.test(data)
    return isMeant ? parentElement!.closest(`${ENDS_LINE}, td, th, body`) : undefined
  })
}

/**
 * Programs forget in the plain text what stands over the line, and under it: of "3×10⁸" it has 3×108. How a character is spoken would run
 * into the text.
 */
function findPlacedSigns(text: string, html: string): Signs {
  const signs: Signs = new Map()
  if (!/<su[bp]|align: ?su|<math|<(?:s|del|strike|rt|img)\b|line-through/i.test(html) && !ASKS_FOR_LINES.test(text))
    return signs
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const style of body.querySelectorAll('style, script, rp')) style.remove()
  const formulas = readFormulas(body)
  const texts = listPlacedTexts(body)
  const told = writePlacedTexts(texts)
  const struck = findStruck(texts, text, html)
  const underlined = findUnderlined(texts, text)
  const pictures = findPictures(body, texts, html)
  const readings = texts.map(({ node }) => node.parentElement?.closest('rt'))
  const placed: { start: number; words: string; plainly: string[] }[] = []
  let written = ''
  for (const [at, piece] of texts.entries()) {
    const words = piece.text.replace(/\s/g, '')
    const start = written.length
    const signs = told[at]!.replace(/\s/g, '')
    const formula = formulas.get(piece.node) ?? (signs.length === words.length ? undefined : told[at]!.trim())
    const plainly = formula === undefined ? signs.split('') : [formula]
    for (const [marks, open, close] of [
      [struck, '~~', '~~'],
      [underlined, '[画线：', ']'],
      [readings, '（', '）'],
    ] as const) {
      if (marks[at] && marks[at] !== marks[at - 1]) plainly[0] = open + plainly[0]
      if (marks[at] && marks[at] !== marks[at + 1]) plainly.push(plainly.pop() + close)
    }
    if (pictures.before.has(at)) plainly[0] = pictures.before.get(at)! + plainly[0]
    if (pictures.behind.has(at)) plainly.push(plainly.pop()! + pictures.behind.get(at)!)
    if (!told[at]) placed.at(-1)!.words += words
    else if (plainly.join('') !== words || piece.place) placed.push({ start, words, plainly })
    written += words
  }
  // Blanks and the ends of lines differ between the two.
  const places = [...text.matchAll(/\S/g)].map(({ index }) => index)
  const plain = text.replace(/\s/g, '')
  let from = 0
  for (const { start, words, plainly } of placed) {
    const found = AROUND.map(([most, behind]) => {
      const before = Math.min(most, start)
      const place = plain.indexOf(written.slice(start - before, start + words.length + behind), from)
      return place < 0 ? place : place + before
    }).find((place) => place >= 0)
    if (found === undefined) continue
    from = found
    const end = places[from + words.length - 1]!
    if (plainly.length === 1) for (let place = places[from]!; place < end; place++) signs.set(place, '')
    for (let at = 0; at < words.length; at++) signs.set(places[from + at]!, plainly[at] ?? '')
  }
  return signs
}

/** What only the looks of the copied words tell. */
function keepLooks(text: string, html: string): string {
  const signs = findPlacedSigns(text, html)
  for (const [place, number] of findListNumbers(text, html))
    signs.set(place, number + (signs.get(place) ?? text[place]!))
  if (signs.size === 0) return text
  const words = Array.from(text.split(''), (sign, place) => signs.get(place) ?? sign).join('')
  return joinLines(words)
}

/** Word writes a line break within a paragraph as a vertical tab, a Mac's programs as a separator that shows as a blank. */
export const breakLines = (text: string): string => text.replace(/[\v\u2028\u2029]/g, '\n')

/**
 * The plain text of a paste. A Mac's desktop puts the names of copied files beside them, and nobody means those. Fields of one line, such as
 * those for a search, have no place for notes.
 */
export function readPastedWords(clipboard: DataTransfer, isLine = false): string {
  const text = breakLines(clipboard.getData('text/plain'))
  const names = [...clipboard.files].map(({ name }) => name.normalize('NFC'))
  const isName = (line: string) => names.some((name) => name === line || name.startsWith(`${line}.`))
  const html = clipboard.getData('text/html')
  const lines = text.normalize('NFC').split(/[\r\n]+/)
  if (names.length > 0 && lines.filter(Boolean).every(isName)) return ''
  const [words, formatted] = keepRows(...keepGaps(text, html))
  return keepLooks(isLine ? words : addNotes(words, formatted), formatted)
}

/** Every plain field takes those words, as if they were typed: Ctrl+Z takes them back. */
export const keepPastedWords = () =>
  listen(document, 'paste', (event) => {
    const { target, clipboardData, defaultPrevented } = event
    const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
    if (!isField || !clipboardData || defaultPrevented) return
    const words = readPastedWords(clipboardData, target instanceof HTMLInputElement)
    if (!words || words === clipboardData.getData('text/plain')) return
    event.preventDefault()
    document.execCommand('insertText', false, words)
  })

/** For `v-on` of a form with attachments: files that are pasted or let go anywhere in it count as chosen. */
export const takeBroughtFiles = (add: (files: File[]) => unknown) => {
  const take = (event: Event, files: File[]) => {
    // A field in it may take them itself.
    if (files.length === 0 || event.defaultPrevented) return
    event.preventDefault()
    add(files)
  }
  return {
    paste: (event: ClipboardEvent) => take(event, readPastedFiles(event.clipboardData)),
    drop: (event: DragEvent) => take(event, [...(event.dataTransfer?.files ?? [])]),
    dragover: (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault()
    },
  }
}
