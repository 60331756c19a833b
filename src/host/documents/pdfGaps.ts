export type PdfTextItem = {
  str?: string
  hasEOL?: boolean
  /** Its first two numbers tell where its line leads, the last two where it begins. */
  transform?: readonly number[]
  width?: number
  fontName?: string
  /** However near it is to what stands before it. */
  beginsCell?: boolean
}

/** Wider gaps come as pieces of their own, narrower ones as a blank in theirs; in heights of the letters, like all below. */
const WIDEST_INNER_GAP = 0.6
const SMALL_SIGN = 0.4
const BLANK = 0.25

export const startOf = ({ transform }: PdfTextItem) => transform?.[4] ?? 0
export const widthOf = ({ width = 0 }: PdfTextItem) => width
export const endOf = (item: PdfTextItem) => startOf(item) + widthOf(item)
export const heightOf = ({ transform }: PdfTextItem) => transform?.[0] ?? 0
/** An accent and its letter lie over each other, too, but come from one font. */
const isOn = (piece: PdfTextItem, sign: PdfTextItem) =>
  piece.fontName !== sign.fontName &&
  piece.transform?.[5] === sign.transform?.[5] &&
  startOf(piece) <= startOf(sign) + 0.5 &&
  endOf(sign) <= endOf(piece) + 0.5

const part = ({ fontName, transform }: PdfTextItem, str: string, start: number, end: number): PdfTextItem => ({
  str,
  fontName,
  width: end - start,
  transform: transform?.with(4, start),
})

const NARROW = /[\s.,:;'|/()[\]fijltI¹²³°′]/
/** The first half of signs that stand for links until the text is found. No font has them, and they take no room. */
export const LINK_SIGNS = '\uDBFF'
const widthOfSign = (sign: string) =>
  sign >= '\u2E80' ? Number(!sign.startsWith(LINK_SIGNS)) : NARROW.test(sign) ? 0.29 : 0.5
/** About as wide as the text is in most fonts. */
export const measure = (text: string) => [...text].reduce((sum, sign) => sum + widthOfSign(sign), 0)

/** Where in its piece each letter stands. */
type PlaceLetters = (item: PdfTextItem) => readonly { first: number; last: number; start: number }[]

/** What stands before the first of the signs, this sign, and what follows; undefined where the piece has no gap for it. */
function putInto(
  piece: PdfTextItem,
  [sign, ...more]: readonly [PdfTextItem, ...PdfTextItem[]],
  placeLetters: PlaceLetters,
): PdfTextItem[] | undefined {
  const { str = '' } = piece
  const isGap = str === ' '
  // The reader makes some blanks longer than they are.
  if (isGap && startOf(sign) > startOf(piece) + 0.1 * heightOf(piece)) return undefined
  if (widthOf(sign) > (isGap ? widthOf(piece) : WIDEST_INNER_GAP * heightOf(piece)) + 0.5) return undefined
  // Their gaps are wider than the blanks that the piece has for them.
  const spared = [sign, ...more].reduce((sum, one) => sum + widthOf(one) - BLANK * heightOf(one), 0)
  const distance = ({ start }: { start: number }) => Math.abs(startOf(piece) + start - startOf(sign))
  const [gap] = placeLetters({ ...piece, width: widthOf(piece) - spared })
    .filter(({ first }) => str[first] === ' ')
    .toSorted((one, other) => distance(one) - distance(other))
  if (!gap) return undefined
  const after = str.slice(gap.last)
  // A blank behind the sign has become one with its gap.
  const hasBlank = isGap ? endOf(piece) - endOf(sign) > 1 : /^(?!\p{Script=Han})\p{L}/u.test(after)
  return [
    part(piece, str.slice(0, gap.first), startOf(piece), startOf(sign)),
    sign,
    part(piece, (hasBlank ? ' ' : '') + after, endOf(sign), endOf(piece)),
  ]
}

/** Between such signs, the reader sees blanks, too. */
function cutSigns(item: PdfTextItem): PdfTextItem[] {
  const signs = item.str!.trim().split(' ')
  if (signs.length === 1 || signs.some(({ length }) => length > 2)) return [{ ...item, hasEOL: false }]
  const width = SMALL_SIGN * heightOf(item)
  const step = (widthOf(item) - width) / (signs.length - 1)
  return signs.map((sign, at) => part(item, sign, startOf(item) + at * step, startOf(item) + at * step + width))
}

/**
 * Signs that a font lacks are drawn by some programs behind their whole line, with another font: "陈 与我同事" and then "𬀩",
 * "10 N/mm²" and then "⁵". They go back into the gaps that were left for them.
 */
function fillGaps(items: readonly PdfTextItem[], placeLetters: PlaceLetters): PdfTextItem[] {
  const filled: PdfTextItem[] = []
  let lineStart = 0
  let lineEnd = -Infinity
  let isBack = false

  function putBack(sign: PdfTextItem, next: number): boolean {
    const at = filled.findIndex((piece, index) => index >= lineStart && isOn(piece, sign))
    const piece = filled[at]
    if (!piece) return false
    const more: PdfTextItem[] = []
    for (let place = next; place < items.length && !items[place - 1]!.hasEOL; place++)
      if (items[place]!.str?.trim() && isOn(piece, items[place]!)) more.push(...cutSigns(items[place]!))
    const parts = putInto(piece, [sign, ...more], placeLetters)
    if (parts) filled.splice(at, 1, ...parts)
    return parts !== undefined
  }

  for (const [at, item] of items.entries()) {
    const isOverOthers = Boolean(item.str) && startOf(item) + 0.5 < lineEnd
    // What leads from one such sign to the next is no blank of the text.
    const isWayBack: boolean = isBack && isOverOthers && item.str === ' '
    const signs = isOverOthers && item.str !== ' ' ? cutSigns(item) : []
    const left = signs.filter((sign) => !putBack(sign, at + 1))
    const hasMoved = left.length < signs.length
    isBack = isWayBack || (hasMoved && left.length === 0)
    filled.push(isWayBack || hasMoved ? { ...item, str: left.map(({ str }) => str).join(' ') } : item)
    lineEnd = Math.max(lineEnd, endOf(item))
    if (item.hasEOL) [lineStart, lineEnd, isBack] = [filled.length, -Infinity, false]
  }
  return filled
}

const FROM_RIGHT = /[\u0590-\u08FF]/

/** Signs of another font may also come before the rest of their line: "≥ ≤" and then "利润 零时计税，亏损 零时不计". */
function orderLine(pieces: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const words = pieces.filter(({ str }) => str?.trim())
  const isInOrder = words.every((piece, at) => at === 0 || startOf(piece) > startOf(words[at - 1]!) - 0.5)
  const isUpright = words.every(({ str, transform }) => transform?.[1] === 0 && !FROM_RIGHT.test(str!))
  if (isInOrder || !isUpright) return pieces
  // The way from one sign to the next lies over what comes between them.
  const isGap = (blank: PdfTextItem) =>
    !words.some((word) => startOf(word) < endOf(blank) - 0.5 && endOf(word) > startOf(blank) + 0.5)
  return pieces
    .filter((piece) => piece.str && (words.includes(piece) || isGap(piece)))
    .toSorted((one, other) => startOf(one) - startOf(other))
}

/** The quotation marks of a line, or of its part behind "42", may all come first, and then its text with gaps for them. */
function putTextFirst(line: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const isWord = ({ str }: PdfTextItem) => Boolean(str?.trim())
  let furthest = -Infinity
  const at = line.findIndex((piece) => {
    if (!isWord(piece)) return false
    if (startOf(piece) + 0.5 < furthest) return true
    furthest = Math.max(furthest, startOf(piece))
    return false
  })
  if (at < 0) return line
  // A fraction ends a little before the text, and the blank that leads from it to the first of the signs begins there.
  const from = line.findIndex(
    (piece) => (isWord(piece) ? startOf(piece) + 0.5 : endOf(piece) - 0.5) > startOf(line[at]!),
  )
  const [overText, text] = [line.slice(from, at), line.slice(at)]
  // A blank before the first one only leads there.
  const signs = overText.slice(overText.findIndex(isWord))
  const measureWords = (pieces: readonly PdfTextItem[]) =>
    pieces.filter(isWord).reduce((sum, word) => sum + widthOf(word), 0)
  // Where the text came first, it would lie over the blanks between its signs.
  const haveGaps =
    measureWords(signs) < measureWords(text) &&
    signs.some((sign) => isWord(sign) && text.some((piece) => isOn(piece, sign)))
  return haveGaps ? [...line.slice(0, from), ...putTextFirst(text), ...signs].filter(({ str }) => str) : line
}

export function cutLines(items: readonly PdfTextItem[]): PdfTextItem[][] {
  const lines: PdfTextItem[][] = [[]]
  for (const item of items) {
    lines.at(-1)!.push(item)
    if (item.hasEOL) lines.push([])
  }
  return lines
}

function changeLines(
  items: readonly PdfTextItem[],
  change: (line: readonly PdfTextItem[]) => readonly PdfTextItem[],
): PdfTextItem[] {
  return cutLines(items.filter(({ str, hasEOL }) => str || hasEOL)).flatMap((line) => {
    const hasEnd = line.at(-1)?.hasEOL === true
    return change(line).map((piece, at, { length }) => ({ ...piece, hasEOL: hasEnd && at === length - 1 }))
  })
}

/** Each line as it is read, in whatever order it was drawn. */
export const orderLines = (items: readonly PdfTextItem[], placeLetters: PlaceLetters): PdfTextItem[] =>
  changeLines(fillGaps(changeLines(items, putTextFirst), placeLetters), orderLine)
