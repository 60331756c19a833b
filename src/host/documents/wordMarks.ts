/** What only marks tell of words: lines and dots, their place over the line, the font of a sign. */
import { writePlacedTexts, writeTwoLines, type PlacedText } from '#shared/raisedSigns.ts'
import {
  ASIDE,
  findElement,
  FONT_SIGN,
  hasWords,
  isElement,
  isOn,
  isStruck,
  listElements,
  listNearest,
  makeRun,
  makeText,
  parseXml,
  readPlain,
  readSetting,
  readTexts,
  SIGN_FONT,
  STRUCK,
  UNDERLINED,
  type XmlElement,
  type XmlNode,
} from './wordXml.ts'

/** The style of dotted characters in a preview. */
export const DOTTED = 'Dotted'

/** Where pupils are to write, many worksheets have nothing but underlined blanks, which no text shows. */
export function drawGaps(run: XmlElement): void {
  if ((readSetting(run, 'w:rPr', 'w:u') ?? 'none') === 'none') return
  run.children = run.children.flatMap((node): XmlNode[] => {
    if (!isElement(node)) return [node]
    if (node.name === 'w:tab') return makeText('________')
    const [text] = node.name === 'w:t' ? node.children : []
    const isGap = text !== undefined && 'data' in text && /^[ \u00a0\u3000]{2,}$/.test(text.data)
    return isGap ? makeText(text.data.replaceAll('\u3000', '__').replace(/[^_]/g, '_')) : [node]
  })
}

/** For a preview: readers draw one line through words, and pass over two. Dots below characters they don't know. */
export function drawMarks(run: XmlElement): void {
  const properties = findElement(run, 'w:rPr')
  const draw = (setting: string) => properties!.children.unshift(...parseXml(setting).children)
  if (isOn(findElement(properties, 'w:dstrike'))) draw('<w:strike/>')
  if ((readSetting(properties, 'w:em') ?? 'none') !== 'none') draw(`<w:rStyle w:val="${DOTTED}"/>`)
}

export function markSymbols(run: XmlElement): void {
  const font = findElement(run, 'w:rPr', 'w:rFonts')?.attribs['w:ascii'] ?? ''
  if (!SIGN_FONT.test(font)) return
  run.children = run.children.flatMap((node) =>
    isElement(node) && node.name === 'w:t'
      ? (readTexts(node).match(/&[^;]+;|./gsu) ?? []).flatMap((part) => {
          const sign = readPlain(part)
          // The reader knows "F06D", as Word writes it, and no "f06d".
          const code = sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')
          return FONT_SIGN.test(sign) ? parseXml(`<w:sym w:font="${font}" w:char="${code}"/>`).children : makeText(part)
        })
      : [node],
  )
}

const PLACES = { superscript: 'over', subscript: 'under' } as const

/** The texts of a paragraph, one behind the other. */
export const listTexts = (nodes: readonly XmlNode[]): (PlacedText & { node: { data: string } })[] =>
  nodes.flatMap((node) => {
    if (!isElement(node) || ASIDE.has(node.name)) return []
    if (node.name !== 'w:r') return listTexts(node.children)
    const texts = listElements(node, 'w:t').flatMap(({ children }) => children.filter((text) => 'data' in text))
    const fonts = findElement(node, 'w:rPr', 'w:rFonts')?.attribs ?? {}
    const isPlain = texts.every(({ data }) => /^[\d\s.,+()/-]*$/.test(data))
    const isOther = SIGN_FONT.test(fonts['w:ascii'] ?? '') && !isPlain
    const place = isOther ? undefined : PLACES[readSetting(node, 'w:rPr', 'w:vertAlign') as keyof typeof PLACES]
    if (place) delete fonts['w:ascii']
    return texts.map((text) => ({ node: text, text: text.data, place }))
  })

/** "10⁸", "Ø20(+0.021/0)". */
export function writePlacedSigns(nodes: readonly XmlNode[]): void {
  const texts = listTexts(nodes)
  for (const [at, text] of writePlacedTexts(texts).entries()) texts[at]!.node.data = text
}

/** Small words in two lines within one: "Ø12(0/-0.018)". Word cuts them into many runs. */
export function joinLines(paragraph: XmlElement): void {
  const groups: { data: string }[][] = [[]]
  for (const run of listNearest(paragraph, 'w:r')) {
    const { 'w:combine': combine = '' } = findElement(run, 'w:rPr', 'w:eastAsianLayout')?.attribs ?? {}
    if (/^(?:1|true|on)$/.test(combine)) groups.at(-1)!.push(...listTexts([run]).map(({ node }) => node))
    else groups.push([])
  }
  for (const texts of groups) {
    const written = writeTwoLines(texts.map(({ data }) => data).join(''))
    for (const [at, text] of texts.entries()) text.data = at === 0 ? written : ''
  }
}

function readMark(run: XmlElement, asksForLines: boolean, open: string): string {
  const isSet = (name: string) => (readSetting(run, 'w:rPr', name) ?? 'none') !== 'none'
  const isWorded = hasWords(run)
  if (isStruck(run) && (isWorded || open === STRUCK)) return STRUCK
  if (!isWorded) return ''
  if (isSet('w:em')) return '加点'
  if (!asksForLines || !isSet('w:u')) return ''
  return readSetting(run, 'w:rPr', 'w:u') === 'wave' ? '波浪线' : UNDERLINED
}

/**
 * What a question points at is told by dots and lines alone: "[加点：诣]太守". A weight that was crossed out would run into the new
 * one: "[划去：8,460]8,640". Word cuts one word into many runs, and puts some of them into links and revisions.
 */
export function tellMarks(nodes: readonly XmlNode[], asksForLines: boolean): XmlNode[] {
  let open = ''
  const tell = (node: XmlNode): XmlNode[] => {
    if (!isElement(node) || ASIDE.has(node.name)) return [node]
    if (node.name !== 'w:r') {
      node.children = node.children.flatMap(tell)
      return [node]
    }
    const before = open
    open = readMark(node, asksForLines, before)
    return before === open ? [node] : [...makeRun((before && ']') + (open && `[${open}：`)), node]
  }
  const told = nodes.flatMap(tell)
  return open ? [...told, ...makeRun(']')] : told
}
