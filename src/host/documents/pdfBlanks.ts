import { cutLines, endOf, heightOf, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import { sortWords } from './pdfMarks.ts'
import type { Ruling } from './pdfRulings.ts'
import type { Span } from './pdfSpans.ts'
import { placeLetters, type LetterWidths } from './pdfWidths.ts'

/** In heights of the letters, like all below: how high over the foot of its words a line lies that has room for others. */
const LOWEST = -0.4
const HIGHEST = 0.05
const THICKEST = 0.15
const SHORTEST = 0.4
/** Wider gaps come as pieces of their own, narrower ones as a blank in theirs. */
const WIDEST_INNER = 0.65
/** The words of a cell stand nearer above its edge than those of the line before. What lies higher goes through words. */
const NEXT_LINE = 0.95
const MIDDLE = 0.6
/** Further away are the lines of another column, but those of a form stand one below the other. */
const WIDEST_BLANK = 0.8
const WIDEST_IN_FORM = 5
const SEAM = 0.12
const HALF_EMPTY = /[，。、；：！？）》”]\s*$/

interface Gap extends Span {
  /** A word of its line. */
  beside: PdfTextItem
}

/** Browsers draw the next word into the empty half of such a sign. */
const endOfWords = (item: PdfTextItem) => endOf(item) - (HALF_EMPTY.test(item.str!) ? heightOf(item) / 2 : 0)
const meet = (one: Span, other: Span) => one.start < other.end - 0.5 && one.end > other.start + 0.5

/** Lines beside words, with nothing over them. */
function findGaps(items: readonly PdfTextItem[], rulings: readonly Ruling[]): Gap[] {
  const findWords = sortWords(items)
  return rulings.flatMap((ruling): Gap[] => {
    const { start, end, height, depth } = ruling
    const near = findWords(height)
      .filter(({ foot, size }) => height - foot > -NEXT_LINE * size && height - foot < MIDDLE * size)
      .map((word) => ({ ...word, end: endOfWords(word.item) }))
    const beside = near.find((word) => {
      const { foot, size } = word
      const widestBefore = /[:：]\s*$/.test(word.item.str!) ? WIDEST_IN_FORM : WIDEST_BLANK
      return (
        height - foot > LOWEST * size &&
        height - foot < HIGHEST * size &&
        depth < THICKEST * size &&
        end - start > SHORTEST * size &&
        start - word.end < widestBefore * size &&
        word.start - end < WIDEST_BLANK * size
      )
    })
    const isFree = near.every(
      (word) =>
        !meet(word, ruling) ||
        (end - start < WIDEST_INNER * word.size &&
          word.start < start &&
          word.end > end &&
          word.item.str!.includes(' ')),
    )
    return beside && isFree ? [{ start, end, beside: beside.item }] : []
  })
}

const measureBlank = (item: PdfTextItem, widths: LetterWidths) =>
  ((widths.get(item.fontName ?? '')?.get(' ') || 500) / 1000) * heightOf(item)

/** As many as there are blanks. */
const writeGap = ({ start, end, beside }: Gap, widths: LetterWidths) =>
  '_'.repeat(Math.max(2, Math.round((end - start) / measureBlank(beside, widths))))

/** Its narrow gaps are wider than the blanks that it has for them. */
function fillPiece(piece: PdfTextItem, gaps: readonly Gap[], widths: LetterWidths): PdfTextItem {
  const { str = '' } = piece
  const blank = measureBlank(piece, widths)
  const spared = gaps.reduce((sum, { start, end }) => sum + end - start - blank, 0)
  const letters = placeLetters({ ...piece, width: widthOf(piece) - spared }, widths)
  let [text, from, shift] = ['', 0, startOf(piece)]
  for (const gap of gaps) {
    const place = gap.start - shift
    const found = letters.find(
      ({ first, start }) => first >= from && str[first] === ' ' && Math.abs(start - place) < SEAM * heightOf(piece),
    )
    if (!found) continue
    text += str.slice(from, found.first) + writeGap(gap, widths)
    from = found.last
    shift += gap.end - gap.start - blank
  }
  return { ...piece, str: text + str.slice(from) }
}

function fillLine(line: readonly PdfTextItem[], gaps: readonly Gap[], widths: LetterWidths): PdfTextItem[] {
  const isWord = ({ str }: PdfTextItem) => Boolean(str?.trim())
  const spanOf = (piece: PdfTextItem) => ({ start: startOf(piece), end: endOfWords(piece) })
  const pieces = line.flatMap((piece) => {
    const own = gaps.filter((gap) => meet(spanOf(piece), gap))
    if (own.length === 0) return [piece]
    return isWord(piece) ? [fillPiece(piece, own, widths)] : []
  })
  for (const gap of gaps) {
    const { start, end, beside } = gap
    if (pieces.some((piece) => meet(spanOf(piece), gap))) continue
    const write = (str: string, left: number, right: number): PdfTextItem => ({
      str,
      width: right - left,
      fontName: beside.fontName,
      transform: beside.transform!.with(4, left),
    })
    const at = pieces.findLastIndex((piece) => isWord(piece) && startOf(piece) < start) + 1
    const [before, behind] = [pieces[at - 1], pieces.slice(at).find(isWord)]
    const isApart = (left = start, right = end) => right - left > SEAM * heightOf(beside)
    pieces.splice(
      at,
      0,
      ...(before && isApart(endOf(before), start) ? [write(' ', endOf(before), start)] : []),
      write(writeGap(gap, widths), start, end),
      ...(behind && isApart(end, startOf(behind)) ? [write(' ', end, startOf(behind))] : []),
    )
  }
  const hasEnd = line.at(-1)!.hasEOL === true
  return pieces.map((piece, at) => ({ ...piece, hasEOL: hasEnd && at === pieces.length - 1 }))
}

/** Where pupils are to write, many worksheets have nothing but a line. It is told as in a Word document. */
export function drawGaps(
  items: readonly PdfTextItem[],
  rulings: readonly Ruling[],
  widths: LetterWidths,
): PdfTextItem[] {
  const gaps = findGaps(items, rulings).toSorted((one, other) => one.start - other.start)
  return cutLines(items).flatMap((line) => {
    const own = gaps.filter(({ beside }) => line.includes(beside))
    return own.length > 0 ? fillLine(line, own, widths) : line
  })
}
