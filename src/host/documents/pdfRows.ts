import { endOf, heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import { findRuledRows } from './pdfGrid.ts'
import type { Ruling } from './pdfRulings.ts'
import { coverAll, LEAST_OVERLAP, meet, type Span } from './pdfSpans.ts'

/** Words with no wide gap between them. They may belong to several columns all the same: "苏州机械有限公司 88,000.00". */
export interface Cell {
  line: number
  /** A question or clause with its number, and no cell of a table. */
  isItem?: boolean
}

export interface Word extends Span {
  text: string
  base: number
  size: number
  cell: Cell
}
export type Row = readonly Word[]

/** In heights of the letters, like all below. */
export const NARROWEST_GAP = 0.6
/** Closer together are the pieces of a sentence. */
const SEAM = 0.03
export const HIGHEST_LINE = 1.9
/** How much the blanks of a justified line differ at most. */
const EVEN = 0.06
/** How many lines above and below show where the columns of a table are. */
const NEAR = 3
/** The fewest that a table has. */
export const LEAST_COLUMNS = 3
const LEAST_NAMES = 3

const CHINESE = /^[\u2E80-\uFFFF]/
export const FIGURE = /^[-+(]?[¥￥$€]?\d[\d.,:/%–‒-]*\)?$/
/** Unlike amounts, the numbers of accounts and articles stand on the left. */
const CODE = /^\d{8,}$/
/** Two of them never stand in one cell, however near they are. */
const AMOUNT = /^[-+(]?[¥￥$€]?[\d,]+\.\d\d\)?$/

/** Before the items of a list. */
const BULLET = /^[•▪◦‣●■◆❖➢➤⚫◼⮚]$/
/** "3.", "(a)", which can also be the first cell of a row. */
const NUMBER = new RegExp(String.raw`${BULLET.source}|^[(（]?(?:\d{1,2}|\p{L})[.．、)）]$`, 'u')

const placeOf = ({ start }: Pick<Span, 'start'>) => Math.round(start)

export function readRow(
  pieces: readonly PdfTextItem[],
  line: number,
  starts: readonly number[] = [],
  point = BULLET,
): Row {
  const words: Word[] = []
  let isApart = true
  for (const piece of pieces) {
    const { str = '', transform } = piece
    if (str && transform?.[1] !== 0) return []
    const size = heightOf(piece)
    const scale = widthOf(piece) / measure(str)
    for (const { 0: text, index } of str.matchAll(/[^ \n]+/g)) {
      const start = startOf(piece) + scale * measure(str.slice(0, index))
      const end = start + scale * measure(text)
      const last = words.at(-1)
      const isBehindPoint = last && words.length === 1 && point.test(last.text)
      if (isBehindPoint && point === NUMBER) last.cell.isItem = true
      const areAmounts = last && AMOUNT.test(last.text) && AMOUNT.test(text)
      // "（    ）" is to be filled in.
      const isNear =
        last &&
        !areAmounts &&
        !(index === 0 && piece.beginsCell) &&
        (isBehindPoint ||
          (!(index === 0 && starts.includes(Math.round(start)) && Math.abs(start - last.end) > SEAM * size) &&
            (index > 0 || start - last.end < NARROWEST_GAP * size || /[（(]$/.test(last.text))))
      if (isNear && index === 0 && !isApart) Object.assign(last, { text: last.text + text, end })
      else words.push({ text, start, end, base: transform![5]!, size, cell: isNear ? last.cell : { line } })
      isApart = false
    }
    if (str) isApart = str.endsWith(' ')
  }
  return words
}

/**
 * Some programs make a line as long as the others by blanks as wide as those between cells. These are all equal, a sentence goes on
 * behind them, and the lines around have nothing that begins or ends at the same places.
 */
function joinJustified(rows: readonly Row[]): Row[] {
  const cells = rows.map((row) => [...Map.groupBy(row, ({ cell }) => cell).values()])
  const spans = cells.map((row) => row.map(coverAll))
  const isSame = (one: number, other: number) => Math.abs(one - other) < 0.5
  return rows.map((row, at) => {
    const [first, ...next] = spans[at]!
    if (next.length < 2 || !cells[at]!.some(([word], index) => index > 0 && /^\p{Ll}/u.test(word!.text))) return row
    const gaps = next.map(({ start }, index) => start - (next[index - 1] ?? first!).end)
    const around = [...spans.slice(Math.max(0, at - NEAR), at), ...spans.slice(at + 1, at + 1 + NEAR)].flat()
    // The last one ends where its column or the page does.
    const inner = next.slice(0, -1)
    const alone = inner.filter(
      ({ start, end }) => !around.some((span) => isSame(span.start, start) || isSame(span.end, end)),
    )
    const isJustified = Math.max(...gaps) - Math.min(...gaps) < EVEN * row[0]!.size && alone.length >= inner.length / 2
    return isJustified ? row.map((word) => ({ ...word, cell: row[0]!.cell })) : row
  })
}

/** The questions of an exam would pass for rows: most of them have nothing beside them but their number. */
function findPoint(rows: readonly Row[]): RegExp {
  const numbered = rows.filter(([first, second]) => second && NUMBER.test(first!.text) && first!.cell !== second.cell)
  const alone = numbered.filter((row) => {
    const [, text] = row
    const isBeside = (other: Row) => other !== row && Math.abs((other[0]?.base ?? Infinity) - text!.base) < 1
    return row.every(({ cell }, at) => at === 0 || cell === text!.cell) && !rows.some(isBeside)
  })
  return alone.length > numbered.length / 2 ? NUMBER : BULLET
}

/** The lines of a page. Where several names begin at exactly the same place, a column does, even if a long name before touches it. */
export function readRows(lines: readonly (readonly PdfTextItem[])[]): Row[] {
  const point = findPoint(lines.map((line, at) => readRow(line, at)))
  const words = lines.map((line, at) => readRow(line, at, [], point))
  const first = new Set(words.flatMap((row) => row.filter(({ cell }, at) => cell !== row[at - 1]?.cell).map(placeOf)))
  const pieces = lines.flatMap((line) => {
    const row = line.filter(({ str }) => str?.trim())
    return row.map((piece, at) => {
      const [text, start, size] = [piece.str!, startOf(piece), heightOf(piece)]
      const isOverLast = at > 0 && endOf(row[at - 1]!) - start > LEAST_OVERLAP * size
      if (isOverLast || CODE.test(text)) first.add(placeOf({ start }))
      return { text, start, end: endOf(piece), size }
    })
  })
  const names = Map.groupBy(
    pieces.filter(({ text }) => !FIGURE.test(text) || CODE.test(text)),
    placeOf,
  )
  const starts = [...names].flatMap(([place, { length }]) => {
    if (!first.has(place) || length < LEAST_NAMES) return []
    const across = pieces.filter(({ start, end, size }) => start < place - 1 && end > place + size)
    return length > across.length ? [place] : []
  })
  const rows = lines.map((line, at) => {
    let isInColumn = false
    return readRow(line, at, starts, point).map((word, index, row) => {
      if (word.cell !== row[index - 1]?.cell) isInColumn = starts.includes(placeOf(word))
      const beside = row[index + 1]
      const next = isInColumn ? starts.filter((place) => place > word.start + word.size / 2) : []
      if (beside && beside.cell !== word.cell) next.push(beside.start)
      return { ...word, end: Math.min(word.end, ...next) }
    })
  })
  return joinJustified(rows)
}

/** A line of a cell. */
interface Part extends Span {
  place: number
  words: Row
  /** More than one for a title above them. */
  columns: readonly number[]
  base: number
  size: number
  /** Whether the next line was drawn right behind it: programs draw all lines of a cell before the next one. */
  isLast: boolean
}

/** How cells stand in their rows, by the first and the last of their lines. */
export const ALIGNMENTS: readonly ((first: number, last: number) => number)[] = [
  (first) => first,
  (first, last) => (first + last) / 2,
  (_first, last) => last,
]
const MOST_PARTS = 200
/** Letters of different fonts stand on slightly different lines. */
export const MOST_SHIFT = 0.3
/** The letters of titles are larger by more than this. */
const LARGEST = 1.5
export const WIDEST_SHORT = 4
const BLANK = 0.25
const MOST_BLUR = 0.05
/** A title between the rows leaves all other cells empty. */
const MOST_EMPTY = 4
/**
 * A row is the cheaper, the fewer of its cells are empty (`empty`), have several lines (`line`), or go on in a line whose words
 * would have had room above (`room`). Far from the cheapest are rows that cost more than `most` by their lines.
 */
const COSTS = { empty: 0.1, line: 0.03, room: 0.5, most: 3 }

/** "2026-12-01", "1,200.00", but "9:15–" goes on */
const VALUE = /^[^\d±×]?\d+(?:[.,:/-]\d+)+[^\d–—~～至±×-]?$/

/** An answer to choose from. */
const CHOICE = /^(?:[A-H][.、．]|\p{L}{1,6}[:：])/u

/** Whether the words would have had room in the line above, so that they begin a new cell. */
export function hadRoom(above: CellLine & Partial<Part>, part: CellLine, widest: number): boolean {
  const { text, start, end } = part.words[0]!
  // A title stands over the first column, which may be narrower.
  if (above.columns?.[0] === 0 && above.end - above.start > widest + LEAST_OVERLAP * above.size) return true
  if (CHOICE.test(text) || (VALUE.test(text) && VALUE.test(above.words.at(-1)!.text))) return true
  const room = widest - (above.end - above.start)
  // No line begins with a comma.
  const first = CHINESE.test(text)
    ? part.size * /^.[，。、；：！？）》”]*/u.exec(text)![0].length
    : end - start + BLANK * part.size
  // Chinese characters are all equally wide.
  return first < room + (CHINESE.test(text) ? MOST_BLUR : -LEAST_OVERLAP) * part.size
}

/** Where all words are short, none of them tells how wide the column is. */
function measureColumn(parts: readonly Part[], { start }: Span, columns: readonly Span[]): number {
  const widest = Math.max(0, ...parts.map((part) => part.end - part.start))
  const size = parts[0]?.size ?? 0
  if (widest > WIDEST_SHORT * size) return widest
  const next = Math.min(...columns.filter((column) => column.start > start).map((column) => column.start))
  return next === Infinity ? widest : Math.max(widest, next - start - size)
}

/** What it costs to take a line for the next one of the cell above. */
function rateJoins(column: readonly Part[], widest: number, rulings: readonly Ruling[]): (readonly [Part, number])[] {
  const own = rulings.filter((ruling) => column.some((part) => meet(ruling, part, 0)))
  /** What is as long as the words only underlines them. */
  const areParted = (above: Part, part: Part) =>
    own.some(
      ({ start, end, height }) =>
        height < above.base && height > part.base && start < above.start - 0.5 && end > above.end + 0.5,
    )
  /** The last line of a paragraph above the table may be a short one. */
  const endsText = (part: Part, above: Part | undefined) =>
    above !== undefined &&
    above.columns.length > 1 &&
    above.base - part.base < HIGHEST_LINE * part.size &&
    Math.abs(above.start - part.start) < 1
  return column.flatMap((part, at) => {
    const above = column[at - 1]
    if (!above) return []
    if (endsText(above, column[at - 2])) return [[part, Infinity]]
    const drop = (above.base - part.base) / part.size
    const isFar = drop < 0.5 || drop > HIGHEST_LINE || above.columns.length > 1 || part.columns.length > 1
    const isTitle = Math.max(above.size, part.size) > LARGEST * Math.min(above.size, part.size)
    if (isFar || isTitle || areParted(above, part)) return [[part, Infinity]]
    return [[part, COSTS.line * drop + (hadRoom(above, part, widest) || !above.isLast ? COSTS.room : 0)]]
  })
}

/** Parts the lines of a table so that the cells of each row stand at one height. */
function findBands(
  lines: readonly Part[],
  widths: readonly number[],
  columnCount: number,
  rulings: readonly Ruling[],
): Part[][] {
  const parts = lines.toSorted((one, other) => other.base - one.base)
  const joins = widths.map((width, at) => {
    const own = parts.filter((part) => part.columns.includes(at))
    return new Map(rateJoins(own, width, rulings))
  })
  const ways = ALIGNMENTS.map((align) => {
    const best: { cost: number; from: number }[] = [{ cost: 0, from: 0 }]
    for (let end = 1; end <= parts.length; end++) {
      let found = { cost: Infinity, from: end - 1 }
      let joined = 0
      const cells = new Map<number, { first: Part; last: Part }>()
      for (let from = end - 1; from >= Math.max(0, end - MOST_PARTS); from--) {
        const part = parts[from]!
        for (const at of part.columns) {
          const cell = cells.get(at)
          if (cell) joined += joins[at]!.get(cell.first)!
          cells.set(at, { first: part, last: cell?.last ?? part })
        }
        if (joined > COSTS.most) break
        let [low, high] = [Infinity, -Infinity]
        for (const { first, last } of cells.values()) {
          const height = align(first.base, last.base)
          low = Math.min(low, height)
          high = Math.max(high, height)
        }
        const shift = Math.max(0, (high - low) / part.size - MOST_SHIFT)
        const cost =
          best[from]!.cost + joined + shift + COSTS.empty * Math.min(MOST_EMPTY, Math.max(0, columnCount - cells.size))
        if (cost < found.cost) found = { cost, from }
      }
      best.push(found)
    }
    return best
  })
  const best = ways.reduce((one, other) => (other.at(-1)!.cost < one.at(-1)!.cost ? other : one))
  const bands: Part[][] = []
  for (let end = parts.length; end > 0; end = best[end]!.from) bands.unshift(parts.slice(best[end]!.from, end))
  return bands
}

/** The rows below the line at `head`, where each cell was drawn by itself, with all its lines. */
function readBands(parts: readonly Part[], head: number): Part[][] {
  const bands: Part[][] = []
  for (const part of parts) {
    const last = bands.at(-1)?.at(-1)
    const [column, other] = part.columns
    const goesOn =
      last &&
      last.place >= head &&
      last.columns.length === 1 &&
      other === undefined &&
      (column === last.columns[0]
        ? part.base < last.base && last.base - part.base < HIGHEST_LINE * part.size
        : column! > last.columns[0]!)
    if (goesOn) bands.at(-1)!.push(part)
    else bands.push([part])
  }
  return bands
}

/** What stands side by side is a row, whenever it was drawn: some programs draw long cells after all others. */
export function joinLines(
  rows: readonly Row[],
  places: readonly number[],
  columns: readonly Span[],
  rulings: readonly Ruling[],
  height: Span,
  head?: number,
) {
  const all: Span[] = [...columns]
  const found = places.flatMap((place) =>
    [...Map.groupBy(rows[place]!, ({ cell }) => cell).values()].map((words) => {
      const { base, size } = words[0]!
      const span = coverAll(words)
      if (!all.some((column) => meet(column, span, size))) all.push(span)
      return { ...span, place, words, base, size, isLast: words.at(-1) === rows[place]!.at(-1) }
    }),
  )
  const parts = found.map((part): Part => {
    const touched = all.flatMap((column, at) => (meet(column, part, part.size) ? [at] : []))
    return { ...part, columns: touched }
  })
  // The text around a table is as wide as the page.
  const inside = parts.filter(({ base, columns: own }) => own.length === 1 && base >= height.start && base < height.end)
  const widths = all.map((column, at) =>
    measureColumn(
      inside.filter((part) => part.columns[0] === at),
      column,
      all,
    ),
  )
  const areFigures = (...two: Part[]) => two.every(({ words: [first] }) => FIGURE.test(first!.text))
  const beginsCell = (above: Part, part: Part) =>
    areFigures(above, part) || hadRoom(above, part, widths[part.columns[0]!]!)
  const ruled = head === undefined ? findRuledRows(parts, rulings, beginsCell) : []
  const known = new Set(ruled.flat())
  const others = parts.filter((part) => !known.has(part))
  const read = head === undefined ? findBands(others, widths, columns.length, rulings) : readBands(others, head)
  return [...read, ...ruled]
    .map((lines) => ({
      lines,
      height: coverAll(lines.map(({ base, size }) => ({ start: base, end: base + size }))),
    }))
    .toSorted((one, other) => other.height.end - one.height.end)
    .map(({ lines, height }, line) => ({
      places: [...new Set(lines.map(({ place }) => place))],
      height,
      row: [...Map.groupBy(lines, (part) => part.columns[0]).values()]
        .map((cell) => joinWords(cell, { line }))
        .toSorted(([one], [other]) => one!.start - other!.start)
        .flat(),
    }))
}

/** The number of an account goes on in the next line, while "37" and "120" are two. */
export const CUT_CODE = /^\d{8,}$/

/** Somebody counts: what stands before it has ended. */
export const POINT = /^\d{1,2}[.、](?!\d)/

interface CellLine extends Span {
  words: Row
  size: number
}

/** So end and begin the parts of a number that is longer than its cell: "10.6" and "32", "2026" and "-12-28". */
const CUT_NUMBER = { end: /\d[^\p{L}\s]*$/u, start: /^[^\p{L}\s]/u }
/** No word ends or begins with these. */
const GOES_ON = { end: /[\u2E80-\uFFFF±×°′/-]$/, start: /^[\u2E80-\uFFFF±×°′″%]/ }
/** Columns that are made as wide as their numbers cut none of them. */
const EXACT = 0.07

/** Whether a number was cut: `space` is what the line above left free, where not even the next sign had room. */
function isCutNumber(text: string, space: number, { words, size }: CellLine, lines: readonly CellLine[]): boolean {
  const { text: next, start, end } = words[0]!
  const isFull = space < ((end - start) * measure(next[0]!)) / measure(next)
  if (!isFull || !CUT_NUMBER.end.test(text) || !CUT_NUMBER.start.test(next)) return false
  const [before, after] = [text.split(' ').at(-1)!, next].map((part) => part.replace(/\d+/g, ''))
  if (before !== after) return true
  // The numbers of a list are alike, too, while the last part of one is shorter than the others.
  const lengths = lines.map((line) => line.words[0]!.text.length)
  const last = lengths.pop()!
  return space > EXACT * size && lengths.every((length) => length === lengths[0] && length > last)
}

/**
 * "machao_we | sternchef", "li@1 | 63.com": in a narrow cell, an address is cut where no further letter has room. "user_name" and
 * "user_code" are two.
 */
const CUT_ADDRESS = /^(?:[\w.+-]*[_@][\w.+-]* [a-z\d.+-]+|(?:https?:\/\/|www\.)[!-~]+ [!-~]+)$/i
/** With the number of a mobile behind it, one would be longer. */
const IBAN = /^[A-Z]{2}\d{2}[\dA-Z]{11,27}$/

/** `widest` is the longest line that had room there, and `room` what the edges of the cell leave for one. */
export function joinLinesOfCell(lines: readonly CellLine[], widest: number, room = Infinity): string {
  let text = ''
  for (const [at, line] of lines.entries()) {
    const next = line.words.map((word) => word.text).join(' ')
    const above = lines[at - 1]
    const isCut = above && !hadRoom(above, line, widest)
    const space = above ? room - (above.end - above.start) : 0
    const { start, end } = line.words[0]!
    // A column that is made as wide as its longest line cuts none.
    const isFull =
      space > EXACT * line.size && space < ((end - start) * measure(next[0]!)) / measure(line.words[0]!.text)
    // A mobile number stands above a shorter one of the same person, too.
    const isCode = CUT_CODE.test(text) && /^\d+x?$/i.test(next) && next.length < text.length
    const isAlone = above?.words.length === 1
    const isNumber = isAlone && ((isCode && (isFull || room === Infinity)) || isCutNumber(text, space, line, lines))
    const last = text.split(' ').at(-1)!
    const isAddress =
      isAlone && isFull && ((!CUT_CODE.test(next) && CUT_ADDRESS.test(`${last} ${next}`)) || IBAN.test(last + next))
    const goesOn = GOES_ON.end.test(text) || GOES_ON.start.test(next) || isNumber
    const isWord = isCut && (isAddress || (goesOn && !POINT.test(next)))
    text += (text && !isWord ? ' ' : '') + next
  }
  return text
}

/** A cell of several lines becomes one word. */
function joinWords(lines: readonly Part[], cell: Cell): Row {
  const [first] = lines
  if (lines.length === 1) return first!.words.map((word) => ({ ...word, cell }))
  const widest = Math.max(...lines.map(({ start, end }) => end - start))
  return [{ ...first!.words[0]!, ...coverAll(lines), text: joinLinesOfCell(lines, widest), cell }]
}
