import { coverAll, type Span } from './pdfSpans.ts'

/** A line that is drawn from the left to the right, such as the edge of a cell. */
export interface Ruling extends Span {
  height: number
  /** From the top of the figure that it is a side of to its bottom. */
  depth: number
  /** It is a side of a coloured area alone, and none is drawn there. */
  isBare?: boolean
}

/** What is drawn on a page, as the PDF reader tells it: the kinds of steps, and what each works with. */
export interface Drawing {
  fnArray: readonly number[]
  argsArray: readonly unknown[]
}
/** How the reader numbers the steps that matter here. */
export type Kinds = Readonly<
  Record<
    | 'save'
    | 'restore'
    | 'transform'
    | 'clip'
    | 'eoClip'
    | 'constructPath'
    | 'paintFormXObjectBegin'
    | 'paintFormXObjectEnd'
    | 'endPath'
    | 'fill'
    | 'eoFill'
    | 'stroke'
    | 'beginMarkedContentProps'
    | 'endMarkedContent'
    | 'beginText'
    | 'setTextMatrix'
    | 'moveText'
    | 'showText',
    number
  >
>
type Matrix = readonly [number, number, number, number, number, number]
type Point = readonly [x: number, y: number]
/** Only what is within shows. */
export interface Clip {
  across: Span
  upright: Span
}
/** Where words begin, and what shows of them. */
export type Start = readonly [...Point, clip?: Clip]

const THICKEST = 2
/** The line through a single figure. */
const SHORTEST = 2
const MOST_RULINGS = 20_000
/** How many numbers follow each kind of step of a path: a point to begin at, a line, two kinds of curves, the way back. */
const LENGTHS = [2, 2, 6, 4, 0]

const multiply = ([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix => [
  a * g + c * h,
  b * g + d * h,
  a * i + c * j,
  b * i + d * j,
  a * k + c * l + e,
  b * k + d * l + f,
]

/** The corners of each figure of a path. */
function readFigures(path: ArrayLike<number>): Point[][] {
  const figures: Point[][] = []
  for (let at = 0; at < path.length;) {
    const kind = path[at]!
    const length = LENGTHS[kind]
    if (length === undefined) break
    if (kind === 0) figures.push([])
    if (length > 0) figures.at(-1)?.push([path[at + length - 1]!, path[at + length]!])
    at += length + 1
  }
  return figures
}

/** Those that lead from the left to the right. */
function listSides(corners: readonly Point[]): Ruling[] {
  const top = corners.reduce((highest, [, height]) => Math.max(highest, height), -Infinity)
  const depth = top - corners.reduce((lowest, [, height]) => Math.min(lowest, height), Infinity)
  return corners.flatMap(([x, height], at) => {
    const [nextX, nextHeight] = corners[(at + 1) % corners.length]!
    const isSide = Math.abs(nextHeight - height) < THICKEST && Math.abs(nextX - x) > SHORTEST
    return isSide ? [{ start: Math.min(x, nextX), end: Math.max(x, nextX), height, depth }] : []
  })
}

/** One line is often drawn in pieces: for each word, or each cell of a table. */
function joinRulings(rulings: readonly Ruling[]): Ruling[] {
  const joined: Ruling[] = []
  const byHeight = Map.groupBy(rulings, ({ height }) => Math.round(height))
  for (const [, row] of [...byHeight].toSorted(([one], [other]) => one - other))
    for (const ruling of row.toSorted((one, other) => one.start - other.start)) {
      const last = joined.at(-1)
      const goesOn = last && Math.abs(last.height - ruling.height) < 1 && ruling.start - last.end < SHORTEST
      if (goesOn && ruling.start >= last.start)
        joined[joined.length - 1] = {
          ...last,
          end: Math.max(last.end, ruling.end),
          depth: Math.min(last.depth, ruling.depth),
          isBare: Boolean(last.isBare && ruling.isBare),
        }
      else joined.push(ruling)
    }
  return joined
}

/** Those from the left to the right, and those from the bottom up, whose place on the line is their height. */
export interface Rulings {
  across: readonly Ruling[]
  upright: readonly Ruling[]
}
export const NO_RULINGS: Rulings = { across: [], upright: [] }

const meetOf = (one: Span, other: Span): Span => ({
  start: Math.max(one.start, other.start),
  end: Math.min(one.end, other.end),
})

/** What is left of a clip by another one, whose corners are given in places of its own. */
function narrow(clip: Clip | undefined, box: ArrayLike<number> | null | undefined, [a, b, c, d, e, f]: Matrix) {
  if (!box) return clip
  const corners = [0, 2].flatMap((x) => [1, 3].map((y) => [box[x]!, box[y]!] as const))
  const across = coverAll(corners.map(([x, y]) => a * x + c * y + e).map((x) => ({ start: x, end: x })))
  const upright = coverAll(corners.map(([x, y]) => b * x + d * y + f).map((y) => ({ start: y, end: y })))
  return clip ? { across: meetOf(clip.across, across), upright: meetOf(clip.upright, upright) } : { across, upright }
}

/** All steps, each with what leads from its own places to those of the page, and what shows of it. */
export function* followDrawing({ fnArray, argsArray }: Drawing, kinds: Kinds) {
  const kept: { matrix: Matrix; clip: Clip | undefined }[] = []
  let matrix: Matrix = [1, 0, 0, 1, 0, 0]
  let clip: Clip | undefined
  let isClip = false
  for (const [at, kind] of fnArray.entries()) {
    const values = argsArray[at] as unknown[]
    if (kind === kinds.save || kind === kinds.paintFormXObjectBegin) kept.push({ matrix, clip })
    if (kind === kinds.restore || kind === kinds.paintFormXObjectEnd)
      ({ matrix, clip } = kept.pop() ?? { matrix, clip })
    if (kind === kinds.transform) matrix = multiply(matrix, values as unknown as Matrix)
    if (kind === kinds.paintFormXObjectBegin && values[0]) matrix = multiply(matrix, values[0] as Matrix)
    // The path of a clip comes behind it.
    if (kind === kinds.constructPath && isClip) clip = narrow(clip, values[2] as ArrayLike<number> | null, matrix)
    isClip = kind === kinds.clip || kind === kinds.eoClip
    yield { kind, values, matrix, clip }
  }
}

/** The edges of cells are drawn as lines, as thin areas, or as frames. Whichever it is, its sides count. */
export function listRulings(drawing: Drawing, kinds: Kinds): Rulings {
  const across: Ruling[] = []
  const upright: Ruling[] = []
  for (const { kind, values, matrix } of followDrawing(drawing, kinds)) {
    if (kind !== kinds.constructPath || values[0] === kinds.endPath) continue
    const [a, b, c, d, e, f] = matrix
    const figures = readFigures((values[1] as (ArrayLike<number> | null)[])[0] ?? [])
    // A frame is an area with another one inside.
    const isFilled = figures.length === 1 && (values[0] === kinds.fill || values[0] === kinds.eoFill)
    const list = (corners: readonly Point[]) =>
      listSides(corners).map((side) => ({ ...side, isBare: isFilled && side.depth > THICKEST }))
    for (const figure of figures) {
      const corners = figure.map(([x, y]): Point => [a * x + c * y + e, b * x + d * y + f])
      across.push(...list(corners))
      upright.push(...list(corners.map(([x, y]): Point => [y, x])))
    }
    if (Math.max(across.length, upright.length) > MOST_RULINGS) return NO_RULINGS
  }
  return { across: joinRulings(across), upright: joinRulings(upright) }
}

/** Where words begin that were put there by themselves: a cell does, and what stands in two of them may come as one piece. */
export function listStarts(drawing: Drawing, kinds: Kinds): Start[] {
  const starts: Start[] = []
  let line: Matrix = [1, 0, 0, 1, 0, 0]
  let isPut = false
  for (const { kind, values, matrix, clip } of followDrawing(drawing, kinds)) {
    if (kind === kinds.beginText) line = [1, 0, 0, 1, 0, 0]
    if (kind === kinds.setTextMatrix) line = [...(values[0] as Matrix)]
    if (kind === kinds.moveText) line = multiply(line, [1, 0, 0, 1, ...(values as [number, number])])
    if (kind === kinds.showText && isPut) {
      const [, , , , x, y] = multiply(matrix, line)
      starts.push([x, y, clip])
    }
    isPut = kind !== kinds.showText && (isPut || kind === kinds.setTextMatrix || kind === kinds.moveText)
  }
  return starts
}
