/** The gaps of copied worksheets. */

export const UNDERLINED = 'u, [style*="underline"]'
const LINE = 'p, div, li, td, th, h1, h2, h3, h4, h5, h6'
const GAP = /^(?:\s{2,}|\t|\u3000)$/
/** "w nd rf l": what stands beside the gap of one letter is no word. Other single blanks are underlined by mistake. */
const LETTER_GAP = /(?<![\p{L}\d])[b-df-hj-np-tv-xz]+\0|\0[b-df-hj-np-tv-xz]+(?![\p{L}\d])/u
const WIDE: Readonly<Record<string, string>> = { '\t': '________', '\u3000': '__' }

interface Piece {
  nodes: Text[]
  text: string
  isLined: boolean
}

/** As many blanks as the plain text has: sources are broken into lines at any of them, and Word fills the width of a tab. */
function readLined({ data, parentElement }: Text): string {
  const tabs = /mso-tab-count: ?(\d+)/.exec(parentElement!.getAttribute('style') ?? '')
  return tabs ? '\t'.repeat(Number(tabs[1])) : data.replace(/\r?\n\t*/g, ' ')
}

const LINE_END: Piece = { nodes: [], text: '\v', isLined: false }

/** Programs cut underlined words into several texts. What stands between paragraphs belongs to the source alone. */
function listPieces(body: Element): Piece[] {
  const pieces = [LINE_END]
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  let line: Element | null = null
  while (walker.nextNode()) {
    const node = walker.currentNode as Element | Text
    if (!(node instanceof Text)) {
      if (node.localName === 'br') pieces.push(LINE_END)
      continue
    }
    const parent = node.parentElement!
    if (parent.matches('style, script')) continue
    const own = parent.closest(LINE)
    if (own !== line) pieces.push(LINE_END)
    line = own
    const isLined = parent.closest(UNDERLINED) !== null && !parent.querySelector(LINE)
    const last = pieces.at(-1)!
    if (isLined && last.isLined) {
      last.nodes.push(node)
      last.text += readLined(node)
    } else pieces.push({ nodes: [node], text: isLined ? readLined(node) : node.data, isLined })
  }
  return [...pieces, LINE_END]
}

const toBlanks = (words: string) => words.replace(/[^\S\n]/g, ' ')
const toPattern = (words: string) => words.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** Beside a gap, blanks, exponents and formulas may be written in another way, and some programs write a tab as blanks. */
function findGap(plain: string, from: number, before: string, length: number, behind: string): RegExpExecArray | null {
  const exact = [`(?<=${toPattern(before)})`, `(?=${toPattern(behind)})`]
  const [left, right] = exact.map((words) => words.replace(/ +/g, ({ length }) => ` {1,${length + 2}}`))
  const patterns = [
    exact.join(` {${length}}`),
    ...(before.trim() ? [`${left} +${right}`, `${left} {${length}}`] : []),
    ...(behind.trim() ? [` {${length}}${right}`] : []),
  ]
  for (const source of patterns) {
    const pattern = new RegExp(source, 'g')
    pattern.lastIndex = from
    const found = pattern.exec(plain)
    if (found) return found
  }
  return null
}

/**
 * Where words are to be written in, many worksheets have nothing but underlined blanks. What stands beside them in their line tells where
 * they are: numbers of lists stand in the plain text alone. Gives the formatted text, too, with the same gaps.
 */
export function keepGaps(text: string, html: string): [text: string, html: string] {
  if (!/<u\b|underline/i.test(html)) return [text, html]
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html')
  const pieces = listPieces(body)
  const isGap = ({ isLined, text }: Piece, at: number) =>
    isLined &&
    !text.trim() &&
    (GAP.test(text) || (text.length === 1 && LETTER_GAP.test(`${pieces[at - 1]!.text}\0${pieces[at + 1]!.text}`)))
  const gaps = new Set(pieces.filter(isGap))
  const parts = pieces
    .map((piece) => (gaps.has(piece) ? '\0' : piece.text))
    .join('')
    .replace(/[ \t\r]*\n[ \t\r\n]*/g, ' ')
    .replace(/ *\v[ \v]*/g, '\n')
    .split('\0')
  const lengths = Array.from(gaps, (gap) => gap.text.length)
  const written = parts.map((part, at) => toBlanks(part) + ' '.repeat(lengths[at] ?? 0)).join('')
  const plain = `${toBlanks(text.replaceAll('\r', '\n'))}\n`
  let [words, told, end] = ['', 0, 0]
  for (const [at, { nodes }] of [...gaps].entries()) {
    const start = end + parts[at]!.length
    end = start + lengths[at]!
    const before = /.{0,8} *$/.exec(written.slice(written.lastIndexOf('\n', start - 1) + 1, start))![0]
    const behind = /^ *[^]{0,8}/.exec(written.slice(end, written.indexOf('\n', end) + 1))![0]
    const found = findGap(plain, told, before, end - start, behind)
    if (!found) continue
    const next = found.index + found[0].length
    const gap = Array.from(text.slice(found.index, next), (blank) => WIDE[blank] ?? '_').join('')
    for (const [index, node] of nodes.entries()) node.data = index === 0 ? gap : ''
    words += text.slice(told, found.index) + gap
    told = next
  }
  return told > 0 ? [words + text.slice(told), documentElement.outerHTML] : [text, html]
}
