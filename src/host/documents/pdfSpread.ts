import { cutLines, endOf, heightOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import { NARROWEST_GAP } from './pdfRows.ts'
import { measureLetters, type LetterWidths } from './pdfWidths.ts'

/** In heights of the letters: narrower is no blank that people type. */
const NARROWEST_BLANK = 0.2
/** Between so many of its characters the reader sees blanks at least. */
const FEWEST = 0.3
/** How many lines above and below show where a column ends. */
const NEAR = 3

const CHINESE = String.raw`[\u2E80-\uFFEF“”‘’…—]`
const PAIR = new RegExp(`(?<=${CHINESE}) ?(?=${CHINESE})`, 'g')
const GAP = new RegExp(`(?<=${CHINESE}) (?=${CHINESE})`, 'g')
const ENDS_CHINESE = new RegExp(`${CHINESE}$`)
const BEGINS_CHINESE = new RegExp(`^${CHINESE}`)
/** Nobody types a blank there. */
const BEFORE_COMMA = new RegExp(`${CHINESE} [，。、；：！？]`)

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

function hasNarrowBlanks(item: PdfTextItem, widths: LetterWidths): boolean {
  const { str = '' } = item
  const gaps = count(str, GAP)
  if (gaps === 0 || gaps < FEWEST * count(str, PAIR)) return false
  return (widthOf(item) - measureLetters(item, widths)) / count(str, / /g) < NARROWEST_BLANK * heightOf(item)
}

/**
 * To make a line as long as the others, programs move its Chinese characters apart. The reader takes that for blanks, and nobody
 * would find a name or term: "张 婷 应 于 签 订 之 日".
 */
export function closeSpread(items: readonly PdfTextItem[], widths: LetterWidths): PdfTextItem[] {
  const lines = cutLines(items).map((pieces) => {
    const text = pieces.map(({ str }) => str).join('')
    const [gaps, pairs] = [count(text, GAP), count(text, PAIR)]
    const isApart = gaps > 0 && gaps === pairs
    const isSpread =
      pieces.some((piece) => hasNarrowBlanks(piece, widths)) || (gaps > FEWEST * pairs && BEFORE_COMMA.test(text))
    return { pieces, isApart, isSpread, isProse: isSpread || gaps < pairs / 2, end: Math.max(...pieces.map(endOf)) }
  })
  return lines.flatMap(({ pieces, isApart, isSpread, end }, at) => {
    const isAsLong = () =>
      lines.slice(Math.max(0, at - NEAR), at + NEAR + 1).some((line) => line.isProse && Math.abs(line.end - end) < 0.5)
    if (!isSpread && !(isApart && isAsLong())) return pieces
    return pieces.map((piece, index) => {
      const [before, next] = [pieces[index - 1], pieces[index + 1]]
      const isInside =
        piece.str === ' ' &&
        ENDS_CHINESE.test(before?.str ?? '') &&
        BEGINS_CHINESE.test(next?.str ?? '') &&
        !next!.beginsCell &&
        widthOf(piece) < NARROWEST_GAP * heightOf(piece)
      return { ...piece, str: isInside ? '' : piece.str?.replace(GAP, '') }
    })
  })
}
