/** What stands among the words and is none: boxes of forms, signs, pictures, charts. */
import { cutText } from '#shared/values.ts'
import {
  escapeHtml,
  findElement,
  isElement,
  isOn,
  listElements,
  listNearest,
  makeParagraph,
  makeRun,
  makeText,
  readPlain,
  readSetting,
  readTexts,
  readTick,
  readWhole,
  SIGN_FONT,
  type XmlElement,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

/** A box of an older form. */
export function writeTick(box: XmlElement | undefined): XmlNode[] {
  const isTicked = isOn(findElement(box, 'w:checked') ?? findElement(box, 'w:default'))
  return box ? makeText(isTicked ? '☒' : '☐') : []
}

/** What was chosen from a list of an older form stands nowhere else. */
export function writeChoice(list: XmlElement | undefined): XmlNode[] {
  const place = readWhole(readSetting(list, 'w:result') ?? readSetting(list, 'w:default')) ?? 0
  return makeText(listElements(list, 'w:listEntry')[place]?.attribs['w:val'] ?? '')
}

/** Readers know the fonts that draw pictures in place of letters, and leave out the signs of all others. */
export function writeSymbol({
  attribs: { 'w:font': font = '', 'w:char': code = '' },
}: XmlElement): XmlNode[] | undefined {
  const sign = Number.parseInt(code.replace(/^f0/i, '00'), 16)
  const tick = readTick(font, sign)
  if (tick) return makeText(tick)
  const isText = !SIGN_FONT.test(font) && /[\p{L}\p{N}\p{P}\p{S}]/u.test(String.fromCharCode(sign))
  return isText ? makeText(`&#${sign};`) : undefined
}

/** Papers have their circuits as pictures, and many of their formulas. Whoever reads "当时" must know that something stood between. */
export function writePicture(element: XmlElement): XmlNode[] | undefined {
  if (listNearest(element, 'w:txbxContent').length > 0) return undefined
  const [object] = listNearest(element, 'o:OLEObject')
  if (object?.attribs.ProgID?.startsWith('Equation')) return makeText('[公式图]')
  return ['pic:pic', 'v:imagedata'].some((name) => listNearest(element, name).length > 0) ? makeText('[图]') : undefined
}

const MOST_CHART_TEXT = 2000
const readChartTexts = (nodes: readonly XmlNode[]): string[] =>
  nodes.filter(isElement).flatMap((node) => {
    const texts = node.name === 'c:v' || node.name === 'a:t' ? [readTexts(node)] : readChartTexts(node.children)
    return node.name === 'a:p' ? [texts.join('')] : texts
  })

/** "[图：销售额，1月，2月，12，15]" */
export function writeChart(chart: XmlTree): XmlNode[] {
  const text = readPlain(
    readChartTexts(chart.children)
      .filter((part) => part.trim())
      .join('，'),
  )
  return makeText(text ? `[图：${escapeHtml(cutText(text, MOST_CHART_TEXT))}]` : '[图]')
}

/** Everything in it stands there twice, and would count twice. Some programs give only a picture of a text box for older readers. */
export function chooseContent(element: XmlElement): XmlNode[] {
  const older = findElement(element, 'mc:Fallback')
  const hasText = older && listNearest(older, 'w:txbxContent').length > 0
  const newer = findElement(element, 'mc:Choice')
  return [...(older?.children ?? []), ...(newer && !hasText ? listNearest(newer, 'w:txbxContent') : [])]
}

/** Titles that were drawn, and what lies across each page of a draft. */
export const writeArt = ({ attribs: { string = '' } }: XmlElement): XmlNode[] =>
  string ? [makeParagraph(makeRun(string))] : []
