import { cutText } from '#shared/values.ts'
import { STRUCK, UNDERLINED } from './wordXml.ts'
import { widthOf, type PdfTextItem } from './pdfGaps.ts'
import type { Span } from './pdfSpans.ts'
import { placeLetters, type LetterWidths } from './pdfWidths.ts'

/** What readers of a PDF noted on its pages and struck out lies over them, and is no part of their text. */

/** As the PDF reader tells them; of each kind only some are there. */
export interface Annotation {
  subtype?: string
  rect?: readonly number[] | null
  annotationFlags?: number
  contentsObj?: { str?: string }
  titleObj?: { str?: string }
  /** "Accepted", "Completed": said of another note. */
  state?: string | null
  /** Eight numbers for each line of the marked text: its corners, from the upper left to the lower right. */
  quadPoints?: ArrayLike<number> | null
  overlaidText?: string
}
export type Box = readonly [left: number, bottom: number, right: number, top: number]

const UNSEEN = 2 | 32
/** These have their notes from others, tell where they lead, or are entries of a form. */
const OTHERS = /^(?:Popup|Link|Widget|FreeText)$/
const MOST_NOTES = 1000
/** Of one mark. */
const MOST_LINES = 200
const MOST_TEXT = 2000
const MOST_NAME = 100
/** Some programs write the day behind the name: "沈砚秋, 26年12月29日, ". */
const DAY = /(?:,[^,]*\d[^,]*)?[,\s]*$/

/** In heights of the letters: how far the middle of words is above the foot of their line. */
const MIDDLE = 0.35
const MOST_SHIFT = 0.3

const tidy = (text = '') => text.trim().replace(/\s+/g, ' ')
const close = (text = '') => text.replace(/\s/g, '')

/** As in a Word document. */
function writeNote({ contentsObj, titleObj, overlaidText }: Annotation): string {
  const text = tidy(contentsObj?.str)
  const note = text.length > MOST_TEXT ? `${cutText(text, MOST_TEXT - 1)}…` : text
  // Some programs copy the marked words.
  if (!note || close(overlaidText).includes(close(note))) return ''
  const author = cutText(tidy(titleObj?.str), MOST_NAME).replace(DAY, '')
  return `（${`${author} 批注：`.trimStart()}${note}）`
}

export function listBoxes(quads: ArrayLike<number>): Box[] {
  return Array.from({ length: Math.min(quads.length >> 3, MOST_LINES) }, (_, at) => {
    const [left, top, right, , , bottom] = Array.from({ length: 8 }, (_number, index) => quads[at * 8 + index]!)
    return [left!, bottom!, right!, top!]
  })
}

/** Along the line of the piece, from its beginning, and above its foot; the line may stand sideways. */
function placeFrom({ transform: [right = 1, up = 0, , , left = 0, foot = 0] = [] }: PdfTextItem, x: number, y: number) {
  const size = Math.hypot(right, up) || 1
  const [aside, above] = [x - left, y - foot]
  return { along: (aside * right + above * up) / size, above: (above * right - aside * up) / size, size }
}

/** The part of its line that is marked. */
export function findMarked(item: PdfTextItem, [left, bottom, right, top]: Box): Span[] {
  const [one, other] = [placeFrom(item, left, bottom), placeFrom(item, right, top)]
  const middle = MIDDLE * one.size
  if (Math.min(one.above, other.above) > middle || Math.max(one.above, other.above) < middle) return []
  const [start, end] = [Math.min(one.along, other.along), Math.max(one.along, other.along)]
  return start < widthOf(item) && end > 0 ? [{ start, end }] : []
}

/** What is told of the words under a mark. */
const MARKS: Partial<Record<string, string>> = { StrikeOut: STRUCK, Underlined: UNDERLINED }

interface Piece {
  item: PdfTextItem
  mark: string
  before: string
  behind: string
}

const hasWords = ({ item }: Piece) => Boolean(item.str?.trim())

/** Parts the piece where the marked text begins and ends. */
function cutMarked(piece: Piece, boxes: readonly Box[], widths: LetterWidths): { parts: Piece[]; inside?: Piece } {
  const { item, before, behind } = piece
  const { str = '', transform: [right = 1, up = 0, , , x = 0, y = 0] = [], hasEOL = false } = item
  const marked = hasWords(piece) ? boxes.flatMap((box) => findMarked(item, box)) : []
  if (marked.length === 0) return { parts: [piece] }
  const letters = placeLetters(item, widths)
  const isMarked = ({ first: at, start, end }: (typeof letters)[number]) =>
    str[at] !== ' ' && marked.some((span) => span.start < (start + end) / 2 && span.end > (start + end) / 2)
  // Some programs mark word by word.
  const [first, last] = [letters.find(isMarked), letters.findLast(isMarked)]
  if (!first || !last) return { parts: [piece] }
  const size = Math.hypot(right, up) || 1
  const cut = (from: number, to: number, { start, end }: Span): Piece => ({
    item: {
      ...item,
      str: str.slice(from, to),
      width: end - start,
      transform: item.transform?.with(4, x + (start * right) / size).with(5, y + (start * up) / size),
      hasEOL: hasEOL && to === str.length,
    },
    mark: piece.mark,
    before: from === 0 ? before : '',
    behind: to === str.length ? behind : '',
  })
  const inside = cut(first.first, last.last, { start: first.start, end: last.end })
  const above = cut(0, first.first, { start: 0, end: first.start })
  const below = cut(last.last, str.length, { start: last.end, end: widthOf(item) })
  return { parts: [above, inside, below].filter((part) => part === inside || part.item.str), inside }
}

/** Notes stand beside the words, or in a margin. */
function putBeside(pieces: readonly Piece[], [left, bottom, , top]: Box, note: string): boolean {
  const near = pieces.filter(hasWords).map((piece) => {
    const { along, above, size } = placeFrom(piece.item, left, (bottom + top) / 2)
    const aside = Math.max(-along, along - widthOf(piece.item), 0)
    return { piece, size, aside, isBefore: along < -size / 2, way: Math.abs(above - MIDDLE * size) }
  })
  const least = near.reduce((way, one) => Math.min(way, one.way), Infinity)
  const [nearest] = near
    .filter(({ way, size }) => way <= least + MOST_SHIFT * size)
    .toSorted((one, other) => one.aside - other.aside)
  if (!nearest) return false
  const { piece, isBefore } = nearest
  if (isBefore) piece.before += note
  else piece.behind += note
  return true
}

/** Puts notes behind the words that they were written at, and tells which words were struck out. */
export function writeOutNotes(
  items: readonly PdfTextItem[],
  annotations: readonly Annotation[],
  widths: LetterWidths,
): PdfTextItem[] {
  const marks = annotations
    .filter(
      ({ subtype = '', annotationFlags = 0, state }) => !OTHERS.test(subtype) && !(annotationFlags & UNSEEN) && !state,
    )
    .map((annotation) => ({ ...annotation, mark: MARKS[annotation.subtype ?? ''] ?? '', note: writeNote(annotation) }))
    .filter(({ mark, note }) => mark || note)
    .slice(0, MOST_NOTES)
  if (marks.length === 0) return [...items]

  let pieces = items.map((item): Piece => ({ item, mark: '', before: '', behind: '' }))
  const alone: PdfTextItem[] = []
  for (const { rect, quadPoints, mark, note } of marks) {
    let last: Piece | undefined
    const boxes = listBoxes(quadPoints ?? [])
    if (boxes.length > 0)
      pieces = pieces.flatMap((piece) => {
        const { parts, inside } = cutMarked(piece, boxes, widths)
        if (inside) last = inside
        if (inside && mark) inside.mark = mark
        return parts
      })
    if (last) last.behind += note
    else if (note && !(rect && putBeside(pieces, rect as unknown as Box, note)))
      alone.push({ str: note, width: 0, transform: [10, 0, 0, 10, 0, 0], hasEOL: true })
  }

  const areOne = (one?: Piece, other?: Piece) =>
    one?.mark && one.mark === other?.mark && !one.item.hasEOL && !one.behind && !other.before
  // Blanks between marked words are pieces, too.
  for (const [at, piece] of pieces.entries())
    if (!hasWords(piece) && !piece.item.hasEOL && pieces[at - 1]?.mark === pieces[at + 1]?.mark)
      piece.mark = pieces[at + 1]?.mark ?? ''
  const written = pieces.map((piece, at) => {
    const { item, mark, before, behind } = piece
    const opening = mark && !areOne(pieces[at - 1], piece) ? `[${mark}：` : ''
    const closing = mark && !areOne(piece, pieces[at + 1]) ? ']' : ''
    return { ...item, str: before + opening + (item.str ?? '') + closing + behind }
  })
  return [...written, ...alone]
}
