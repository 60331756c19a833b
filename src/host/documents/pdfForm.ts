import { measure, widthOf, type PdfTextItem } from './pdfGaps.ts'
import { meet, type Span } from './pdfSpans.ts'

/** What people filled into a PDF lies over its pages, and is no part of their text. */

/** As the PDF reader tells them; of each kind only some are there. */
interface Annotation {
  subtype?: string
  rect?: readonly number[]
  annotationFlags?: number
  fieldValue?: unknown
  checkBox?: boolean
  radioButton?: boolean
  exportValue?: string
  buttonValue?: string
  contentsObj?: { str?: string }
  options?: readonly { exportValue?: string; displayValue?: string }[]
}

const HIDDEN = 2
const BOX = /^[☐☒]$/
/** What is printed for those who fill in a form by hand. */
const ROOM = /[_＿]{2,}|[.…]{3,}|[□○☐]/g

/** In heights of the letters: how far the middle of words is above the foot of their line, and may be beyond an entry. */
const MIDDLE = 0.35
const MOST_SHIFT = 0.3
/** Of entries that stand in a line of their own. */
const USUAL_SIZE = 10

function readEntry(annotation: Annotation): string {
  const {
    subtype,
    annotationFlags = 0,
    fieldValue,
    checkBox,
    radioButton,
    exportValue,
    buttonValue,
    options = [],
  } = annotation
  if (annotationFlags & HIDDEN) return ''
  // Words that were typed onto a page without fields.
  if (subtype === 'FreeText') return annotation.contentsObj?.str?.trim() ?? ''
  if (subtype !== 'Widget') return ''
  if (checkBox) return fieldValue === exportValue ? '☒' : '☐'
  if (radioButton) return fieldValue === buttonValue ? '☒' : '☐'
  return [fieldValue]
    .flat()
    .filter((value) => typeof value === 'string')
    .map((value) => options.find((option) => option.exportValue === value)?.displayValue ?? value)
    .join('、')
    .trim()
}

/** Along the lines of a page, whose words may stand sideways, and down from line to line. */
interface Entry extends Span {
  text: string
  top: number
  bottom: number
}

interface Place {
  item: PdfTextItem
  /** The foot of its line. */
  base: number
  size: number
}

interface Piece extends Place, Span {
  isEntry?: boolean
}

const angleOf = ({ transform: [right = 1, up = 0] = [] }: PdfTextItem) => Math.atan2(up, right)

/** Of the words that stand one under the other, one is beside the entry. */
function findBeside(words: readonly Piece[], entry: Entry): Piece[] {
  const { text, top, bottom } = entry
  const wayTo = ({ base, size }: Piece) => Math.abs(base - MIDDLE * size - (top + bottom) / 2)
  const isInside = (word: Piece) => wayTo(word) < (bottom - top) / 2
  // An answer follows the last line of its question.
  const isCloser = (one: Piece, other: Piece) =>
    !BOX.test(text) && isInside(one) && isInside(other) ? one.base > other.base : wayTo(one) < wayTo(other)
  const isNear = (word: Piece) =>
    wayTo(word) < (bottom - top) / 2 + MOST_SHIFT * word.size && !meet(word, entry, word.size)
  const near = words.filter((word) => isInside(word) || isNear(word))
  return near.filter((word) => !near.some((other) => meet(word, other, word.size) && isCloser(other, word)))
}

/** Where in the piece there is printed room for the entry. */
function findRoom({ item: { str = '' }, start, end }: Piece, entry: Entry) {
  const scale = (end - start) / measure(str)
  const placeAt = (index: number) => start + scale * measure(str.slice(0, index))
  const wayTo = (room: Span) => Math.abs(room.start - entry.start)
  return [...str.matchAll(ROOM)]
    .map(({ 0: { length }, index }) => ({
      before: str.slice(0, index),
      behind: str.slice(index + length),
      start: placeAt(index),
      end: placeAt(index + length),
    }))
    .filter((room) => meet(room, entry, 0))
    .toSorted((one, other) => wayTo(one) - wayTo(other))[0]
}

/** Puts each entry into the line that it stands beside, before or behind its words as on the page, else into one of its own. */
export function writeOutForm(items: readonly PdfTextItem[], annotations: readonly Annotation[]): PdfTextItem[] {
  // Whole pages may be turned, and drafts have a word across them.
  const angles = items
    .flatMap((item) => (item.str?.trim() ? [angleOf(item)] : []))
    .toSorted((one, other) => one - other)
  const angle = angles[angles.length >> 1] ?? 0
  const [right, up] = [Math.cos(angle), Math.sin(angle)]
  const place = (x = 0, y = 0) => ({ along: x * right + y * up, down: x * up - y * right })

  const entries = annotations
    .flatMap((annotation): Entry[] => {
      const text = readEntry(annotation)
      const [x1, y1, x2, y2] = annotation.rect ?? []
      const [one, other] = [place(x1, y1), place(x2, y2)]
      const [start, end] = [Math.min(one.along, other.along), Math.max(one.along, other.along)]
      const [top, bottom] = [Math.min(one.down, other.down), Math.max(one.down, other.down)]
      return text ? [{ text, start, end, top, bottom }] : []
    })
    .toSorted((one, other) => one.top + one.bottom - other.top - other.bottom || one.start - other.start)
  if (entries.length === 0) return [...items]

  const lines: Piece[][] = [[]]
  for (const item of items) {
    const [x1 = 0, y1 = 0, , , x, y] = item.transform ?? []
    const { along: start, down: base } = place(x, y)
    lines.at(-1)!.push({ item, start, end: start + widthOf(item), base, size: Math.hypot(x1, y1) })
    if (item.hasEOL) lines.push([])
  }
  const listWords = () => lines.flat().filter(({ item }) => item.str?.trim() && Math.abs(angleOf(item) - angle) < 0.01)
  function write(str: string, start: number, end: number, { item, base, size }: Place): Piece {
    const transform = [
      right * size,
      up * size,
      -up * size,
      right * size,
      start * right + base * up,
      start * up - base * right,
    ]
    return { item: { str, width: end - start, fontName: item.fontName, transform }, start, end, base, size }
  }
  function replace(piece: Piece, ...pieces: readonly Piece[]): void {
    const line = lines.find((others) => others.includes(piece))!
    line.splice(line.indexOf(piece), 1, ...pieces)
  }

  for (const entry of entries) {
    const { text, start, end, top, bottom } = entry
    const isBox = BOX.test(text)
    for (const word of findBeside(listWords(), entry)) {
      const room = findRoom(word, entry)
      if (room)
        replace(word, write(room.before, word.start, room.start, word), write(room.behind, room.end, word.end, word))
    }
    const words = listWords()
    const beside = findBeside(words, entry)
    const [before] = beside.filter((word) => word.start <= start).toSorted((one, other) => other.end - one.end)
    const [behind] = beside.filter((word) => word.start > start).toSorted((one, other) => one.start - other.start)
    const wayBefore = before ? start - before.end : Infinity
    const wayBehind = behind ? behind.start - end : Infinity
    // Half of this colon is a blank, too: "类别：☐ 个人".
    const blank = before && /[：\s]$/.test(before.item.str!) ? before.size / 2 : 0
    const isNext = !before || (isBox && wayBehind < wayBefore + blank)
    const neighbour = isNext ? behind : before
    const own: Place = { item: {}, base: (top + bottom) / 2 + MIDDLE * USUAL_SIZE, size: USUAL_SIZE }
    const { item, size } = neighbour ?? own
    const written = {
      ...write(text, start, Math.min(end, start + measure(text) * size), neighbour ?? own),
      isEntry: true,
    }
    if (!neighbour) {
      const [above] = words.filter(({ base }) => base < own.base).toSorted((one, other) => other.base - one.base)
      lines.splice(lines.findIndex((line) => line.includes(above!)) + 1, 0, [written])
    } else if ((isNext ? wayBehind : wayBefore) < size && !neighbour.isEntry) {
      // So they are one cell of a table.
      const joined = isNext
        ? write(`${text} ${item.str!.trimStart()}`, start, neighbour.end, neighbour)
        : { ...neighbour, item: { ...item, str: `${item.str!.trimEnd()} ${text}` } }
      replace(neighbour, joined)
    } else {
      const gap = write(' ', start, start, neighbour)
      replace(neighbour, ...(isNext ? [written, gap, neighbour] : [neighbour, gap, written]))
    }
  }
  return lines.flatMap((line, at) =>
    line.map(({ item }, index) => ({ ...item, hasEOL: index === line.length - 1 && at < lines.length - 1 })),
  )
}
