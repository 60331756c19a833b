/** Formulas of web pages and office programs. Their copied text has each sign in a line of its own, most of them twice, no roots, and no pictures. */
import { crownSigns, joinFormulas, writeFraction } from '#shared/formulaSigns.ts'
import { lowerSigns, raiseSigns } from '#shared/raisedSigns.ts'
import { ENDS_LINE } from './pastedRows.ts'

/** A blank behind it has only "sin", whose angle follows. */
const enclose = (text: string) => ([...text].length > 1 && !text.endsWith(' ') ? `(${text})` : text.trim())
const raise = (text: string) => {
  const raised = raiseSigns(text.replace('∘', '°'))
  return raised !== text || /^[′″‴]$/.test(text) ? raised : `^${enclose(text)}`
}
const lower = (text: string) => (lowerSigns(text) === text ? `_${enclose(text)}` : lowerSigns(text))

/** With the texts of its parts, and the same where several signs of one stand in brackets. */
const SHAPES: Readonly<Record<string, (texts: readonly string[], enclosed: readonly string[]) => string>> = {
  annotation: () => '',
  mfrac: (_texts, [over = '', under = '']) => writeFraction(over, under),
  msup: ([, over = ''], [base]) => base + raise(over),
  msub: ([, under = ''], [base]) => base + lower(under),
  msubsup: ([, under = '', over = ''], [base]) => base + lower(under) + raise(over),
  mover: ([base = '', over = '']) => crownSigns(base, over) ?? base + raise(over),
  munder: ([base, under = '']) => base + lower(under),
  munderover: ([base, under = '', over = '']) => base + lower(under) + raise(over),
  msqrt: (texts) => `√(${texts.join('')})`,
  mroot: ([base, degree = '']) => `${raiseSigns(degree)}√(${base})`,
  mtr: (texts) => texts.join(' ').trim(),
  mtable: (texts) => texts.join('; '),
}

/** As one would type it: (a+b)/2, x², √(y). */
function writeFormula(element: Element): string {
  const parts = [...element.children]
  // "sin" and its angle have a sign between them that nobody sees.
  if (parts.length === 0 && element.localName !== 'annotation')
    return element.textContent.replaceAll('\u2061', ' ').replace(/[\u200B\u2062-\u2064]/g, '')
  const texts = parts.map(writeFormula)
  const enclosed = texts.map((text, at) => (parts[at]!.children.length > 0 ? enclose(text) : text))
  return SHAPES[element.localName]?.(texts, enclosed) ?? texts.join('')
}

const DISPLAYED = '.katex-display, [display="true"], [display="block"]'
/** Stands where a formula goes on with its line, which browsers break there. */
const JOINT = '\uE000'
export const joinLines = (text: string): string => text.replace(/(?<!\n)\n\uE000|\uE000\n(?!\n)|\uE000/g, '')

/** Makes each formula one text, and tells what is to stand there. */
export function readFormulas(page: Element): Map<Node, string> {
  const formulas = new Map<Node, string>()
  for (const math of page.querySelectorAll('math')) {
    const frame = math.closest('.katex, .MathJax, mjx-container') ?? math
    const [before, after] = [frame.previousSibling, frame.nextSibling].map((beside) =>
      beside?.textContent?.trim() && !frame.closest(DISPLAYED) ? JOINT : '',
    )
    const text = document.createTextNode(frame.textContent)
    formulas.set(text, before + joinFormulas([writeFormula(math)]).join('') + after)
    frame.replaceWith(text)
  }
  return formulas
}

const OFFICE = /name="?generator"? content="?(?:Microsoft|LibreOffice)/i
/**
 * Formulas are often pictures, which the plain text lacks: "当[公式图]时" would read as a whole sentence without them. Answers the texts
 * that they stand before, and behind.
 */
export function findPictures(body: HTMLElement, texts: readonly { node: Text }[], html: string) {
  const before = new Map<number, string>()
  const behind = new Map<number, string>()
  const mark = /ProgID="?Equation/i.test(html) ? '[公式图]' : '[图]'
  // The points of a list can be pictures, too, which say "*".
  for (const picture of OFFICE.test(html) ? body.querySelectorAll('img:not([alt="*"])') : []) {
    const line = picture.closest(ENDS_LINE)
    const next = texts.findIndex(({ node }) => picture.compareDocumentPosition(node) & Node.DOCUMENT_POSITION_FOLLOWING)
    const last = next < 0 ? texts.length - 1 : next - 1
    if (line?.contains(texts[next]?.node ?? null)) before.set(next, (before.get(next) ?? '') + mark)
    else if (line?.contains(texts[last]?.node ?? null)) behind.set(last, (behind.get(last) ?? '') + mark)
  }
  return { before, behind }
}
