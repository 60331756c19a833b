/** The parts of a Word document, as trees. Texts and attributes stay as they are written, so that they come out unaltered. */
import { DomUtils, parseDocument } from 'htmlparser2'

export type XmlTree = ReturnType<typeof parseDocument>
export type XmlNode = XmlTree['children'][number]
export type XmlElement = Extract<XmlNode, { attribs: unknown }>

export const isElement = (node: XmlNode): node is XmlElement => 'attribs' in node

const PLAIN = { xmlMode: true, decodeEntities: false }
export const parseXml = (text: string): XmlTree => parseDocument(text, PLAIN)
export const writeXml = (tree: XmlTree): string => DomUtils.getOuterHTML(tree, { ...PLAIN, encodeEntities: false })

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}
export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!)

export const listElements = (parent: XmlTree | XmlElement | undefined, name?: string): XmlElement[] =>
  (parent?.children ?? []).filter(
    (node): node is XmlElement => isElement(node) && (name === undefined || node.name === name),
  )

/** Those of this name that lie in no other one. */
export const listNearest = (parent: XmlTree | XmlElement, name: string): XmlElement[] =>
  listElements(parent).flatMap((element) => (element.name === name ? [element] : listNearest(element, name)))

/** What a text says, with its entities read. */
export const readPlain = (text: string): string =>
  text.includes('&') ? DomUtils.textContent(parseDocument(`<t>${text}</t>`, { xmlMode: true })) : text

/** Follows the names downwards, always by the first element that has one. */
export const findElement = (parent: XmlTree | XmlElement | undefined, ...names: string[]): XmlElement | undefined =>
  names.reduce<XmlTree | XmlElement | undefined>((found, name) => listElements(found, name)[0], parent) as
    | XmlElement
    | undefined

/** What most of Word's settings are: an element with one value. */
export const readSetting = (parent: XmlElement | undefined, ...names: string[]): string | undefined =>
  findElement(parent, ...names)?.attribs['w:val']

/** What is on or off. Without a value, it says yes. */
export const isOn = (setting: XmlElement | undefined): boolean =>
  setting !== undefined && !/^(?:0|false|off)$/.test(setting.attribs['w:val'] ?? '')

/** What was crossed out is told as "[划去：8,460]": it would run into the new figure. */
export const STRUCK = '划去'
export const UNDERLINED = '画线'
/** With one line or two. */
export const isStruck = (run: XmlElement): boolean =>
  ['w:strike', 'w:dstrike'].some((line) => isOn(findElement(run, 'w:rPr', line)))

/** What no longer stands in a line. */
export const GONE: ReadonlySet<string> = new Set(['w:del', 'w:moveFrom'])
/** And what stands in it twice. */
export const ASIDE: ReadonlySet<string> = new Set([...GONE, 'mc:AlternateContent'])

export const readWhole = (value: string | undefined): number | undefined =>
  value !== undefined && /^\d{1,9}$/.test(value) ? Number(value) : undefined

export const readTexts = (element: XmlElement): string =>
  element.children.map((node) => ('data' in node ? node.data : '')).join('')

/** The words of all runs. */
export const readWritten = (nodes: readonly XmlNode[]): string =>
  nodes
    .map((node) => (isElement(node) ? (node.name === 'w:t' ? readTexts(node) : readWritten(node.children)) : ''))
    .join('')

export const hasWords = (run: XmlElement): boolean => listElements(run, 'w:t').some((text) => readTexts(text).trim())
export const isEmptyRun = (run: XmlElement): boolean =>
  run.children.every((node) => isElement(node) && (node.name === 'w:rPr' || (node.name === 'w:t' && !readTexts(node))))

/** `text` comes from the document itself, with its entities. */
export const makeText = (text: string): XmlElement[] =>
  parseXml(`<w:t xml:space="preserve">${text}</w:t>`).children as XmlElement[]
export const makeRun = (text: string): XmlElement[] =>
  text ? (parseXml(`<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`).children as XmlElement[]) : []
export function makeParagraph(children: XmlNode[]): XmlElement {
  const [paragraph] = parseXml('<w:p/>').children as [XmlElement]
  paragraph.children = children
  return paragraph
}

/** What contracts are ticked with. Readers write some of them in signs that few fonts have, and "□否" would look as chosen as "☑是". */
const TICKS: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  wingdings: { 0x6f: '☐', 0x71: '☐', 0x72: '☐', 0xa8: '☐', 0xfb: '✗', 0xfc: '✓', 0xfd: '☒', 0xfe: '☑' },
  'wingdings 2': { 0x4f: '✗', 0x50: '✓', 0x51: '☒', 0x52: '☑', 0x53: '☒', 0x54: '☒', 0xa3: '☐' },
}
export const readTick = (font: string, sign: number): string | undefined => TICKS[font.toLowerCase()]?.[sign]

/** Letters of these fonts are other signs; figures are the same. */
export const SIGN_FONT = /^(?:symbol|webdings|wingdings)/i
/** Some programs write such a sign among the words, as "þ" or "q", and nobody knows it without its font. */
export const FONT_SIGN = /[!-~¡-ÿ\uf020-\uf0ff]/
