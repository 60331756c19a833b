/** The boxes of a form that are drawn, and no signs of a font: so Writer and browsers print them. */
import type { PdfTextItem } from './pdfGaps.ts'
import { sortWords, type PlacedWord } from './pdfMarks.ts'
import { followDrawing, type Drawing, type Kinds, type Ruling } from './pdfRulings.ts'
import { meet, type Span } from './pdfSpans.ts'

/** In heights of the letters, like all below: how large a box is, and how high over the foot of its line it begins. */
const [SMALLEST, LARGEST] = [0.6, 1.3]
const [LOWEST, HIGHEST] = [-0.4, 0.15]
const WIDEST_GAP = 1
/** Of a box: how far its sides may differ, and how wide a tick is. */
const UNEVEN = 0.05
const WIDEST_TICK = 0.85
/** In points. The cells of a table touch each other. */
const SEAM = 0.25
/** Plans have more. */
const MOST_FIGURES = 20_000

interface Figure {
  across: Span
  upright: Span
  isFrame: boolean
  isFilled: boolean
  /** Browsers tell which figures belong to a field: the first of them. */
  field: number | undefined
}

/** A point to begin at, three lines, and the way back. */
const isFrame = (path: ArrayLike<number>) => path.length === 13 && path[12] === 4

function listFigures(drawing: Drawing, kinds: Kinds): Figure[] {
  const figures: Figure[] = []
  let field: number | undefined
  for (const { kind, values, matrix } of followDrawing(drawing, kinds)) {
    if (kind === kinds.beginMarkedContentProps) field = values[0] === 'Form' ? figures.length : undefined
    if (kind === kinds.endMarkedContent) field = undefined
    if (kind !== kinds.constructPath || values[0] === kinds.endPath || !values[2]) continue
    const [path] = values[1] as [ArrayLike<number>]
    const [left, low, right, high] = values[2] as [number, number, number, number]
    const [a, , , d, e, f] = matrix
    const span = (one: number, other: number): Span => ({ start: Math.min(one, other), end: Math.max(one, other) })
    figures.push({
      across: span(a * left + e, a * right + e),
      upright: span(d * low + f, d * high + f),
      isFrame: isFrame(path),
      isFilled: values[0] !== kinds.stroke,
      field,
    })
    if (figures.length > MOST_FIGURES) return []
  }
  return figures
}

const lengthOf = ({ start, end }: Span) => end - start
const touches = (one: Span, other: Span) => one.start < other.end + SEAM && one.end > other.start - SEAM
const isWithin = (inner: Span, outer: Span) => inner.start > outer.start - SEAM && inner.end < outer.end + SEAM
const isIn = (inner: Figure, outer: Figure) =>
  isWithin(inner.across, outer.across) && isWithin(inner.upright, outer.upright)

/** Told as the fields are that lie over a page. Where such a field is, its box is printed for those who fill it in by hand. */
export function findBoxes(
  items: readonly PdfTextItem[],
  drawing: Drawing,
  kinds: Kinds,
  rulings: readonly Ruling[],
  laidOver: readonly { subtype?: string; rect?: readonly number[] | null }[],
) {
  const findWords = sortWords(items)
  /** Marks in a chart may be as high as the words of the next column. */
  const isNear = ({ start, end, size }: PlacedWord, { across, upright }: Figure) =>
    Math.max(start - across.end, across.start - end) < WIDEST_GAP * size ||
    [upright.start, upright.end].every((edge) =>
      rulings.some(
        (line) =>
          Math.abs(line.height - edge) < WIDEST_GAP * size && line.start < across.start && line.end > across.end,
      ),
    )
  const isInLine = (box: Figure) => {
    const { across, upright, field } = box
    const words = findWords(upright.start).filter(({ foot, size }) =>
      meet({ start: foot, end: foot + size }, upright, size),
    )
    const isBeside = words.some((word) => {
      const [side, place] = [lengthOf(across) / word.size, (upright.start - word.foot) / word.size]
      const isAsHigh = side > SMALLEST && side < LARGEST && place > LOWEST && place < HIGHEST
      return isAsHigh && (field !== undefined || isNear(word, box))
    })
    return isBeside && words.every((word) => !meet(word, across, word.size))
  }
  const isLaidOver = ({ across, upright }: Figure) =>
    laidOver.some(({ subtype, rect }) => {
      const [left = 0, low = 0, right = 0, high = 0] = rect ?? []
      return (
        subtype === 'Widget' &&
        touches({ start: left, end: right }, across) &&
        touches({ start: low, end: high }, upright)
      )
    })

  const figures = listFigures(drawing, kinds)
  return figures.flatMap((box, at) => {
    const { across, upright, field } = box
    const side = lengthOf(across)
    const isBox = field === undefined ? box.isFrame && !box.isFilled : field === at
    if (!isBox || Math.abs(lengthOf(upright) - side) > UNEVEN * side || !isInLine(box) || isLaidOver(box)) return []
    const beside = figures.filter(
      (other) =>
        other !== box &&
        touches(other.across, across) &&
        touches(other.upright, upright) &&
        (isIn(other, box) || !isIn(box, other)),
    )
    // Cells have others beside them, keys of charts are filled, and small buttons hold a picture of their own.
    if (beside.some((other) => other.field !== field || (field === undefined && (other.isFilled || !isIn(other, box)))))
      return []
    const isTicked = beside.some((other) => field === undefined || lengthOf(other.across) < WIDEST_TICK * side)
    const rect = [across.start, upright.start, across.end, upright.end]
    return [{ subtype: 'Widget', rect, checkBox: true, exportValue: 'on', fieldValue: isTicked ? 'on' : '' }]
  })
}
