import { joinFormulas } from '#shared/formulaSigns.ts'
import { raiseSigns } from '#shared/raisedSigns.ts'
import { divide } from './wordEquations.ts'
import { writeOutExponents } from './pdfExponents.ts'
import { endOf, heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import { sortWords, type PlacedWord } from './pdfMarks.ts'
import { NARROWEST_GAP } from './pdfRows.ts'
import type { Ruling, Rulings } from './pdfRulings.ts'
import { coverAll, meet, type Span } from './pdfSpans.ts'

/** In heights of the letters of its line, like all below: how far over the line of a fraction its upper half stands. */
const HIGHEST = 0.6
/** Its lower half reaches up to the line. Small letters may stand closer; the next line of a text is further away. */
const CLOSEST = -0.3
const LOWEST = 0.28
/** Of figures and most letters, of Chinese characters, which stand closer to an underline than to the line of a fraction, and of gaps. */
const REACH = { start: 0, end: 0.7 }
const CHINESE_REACH = { start: -0.15, end: 0.85 }
const GAP_REACH = { start: 0, end: 0.3 }
const THICKEST = 0.15
const MARGIN = 0.15
const MOST_BEYOND = 0.4
const MOST_ASIDE = 0.2
/** How high over the foot of its line the fraction's own line lies. */
const MIDDLE = 0.3
const HIGHEST_MIDDLE = 0.5
const WIDEST_BESIDE = 1.5
/** Exponents and their letters stand side by side by no more. */
const LEAST_SHARED = 0.5
/** Between a root and its line. */
const SEAM = 0.06
/** Smaller letters are exponents. */
const SMALLEST = 0.9
const BLANK = 0.2
/** Within a fraction, slanted letters keep away from those beside them. */
const INNER_BLANK = 0.24

/** Brackets are as high as Chinese characters. */
const HIGH = /[\p{Script=Han}()（）]/u
const GAP = /^[_\s]+$/
/** So begins the last line of a sum in columns, whose result stands below. */
const ADDS = /^\s*[+×]/
/** "2 3/5" is not "23/5", nor "1/2 x" the same as "1/2x". */
const GOES_ON = /(?!\p{Script=Han})[\p{L}\p{N})]$/u
const GOES_ON_BEHIND = /^(?!\p{Script=Han})[\p{L}\p{N}(]/u

interface Piece extends PdfTextItem {
  /** Of a fraction: from the foot of its lower half to the top of the upper one. */
  reach?: Span
}
interface Fraction {
  item: Piece
  parts: readonly Piece[]
}

const isWord = ({ str }: PdfTextItem) => Boolean(str?.trim())
const middleOf = ({ start, end }: Span) => (start + end) / 2

function writeHalf(words: readonly PlacedWord[]): string {
  const pieces = writeOutExponents(words.map(({ item }) => ({ ...item, str: item.str!.trim() })))
  return pieces.reduce((before, { str = '' }, at) => {
    const isApart =
      at > 0 && words[at]!.start - words[at - 1]!.end > INNER_BLANK * Math.max(words[at]!.size, words[at - 1]!.size)
    return before + (isApart ? ' ' : '') + str
  }, '')
}

/** What stands under the line that a root has, and the small figure over the root itself: "³√(8)". */
function findRoot(bar: Ruling, near: readonly PlacedWord[], across: readonly Ruling[]): Fraction | undefined {
  const isLineOf = ({ start, height }: Ruling, { end, foot, size }: PlacedWord) =>
    Math.abs(start - end) < SEAM * size && height > foot + HIGHEST_MIDDLE * size
  const root = near.find((word) => word.item.str!.trim() === '√' && isLineOf(bar, word))
  // A fraction in the line above may begin at the same place.
  if (!root || across.some((other) => other.height < bar.height - 1 && isLineOf(other, root))) return undefined
  const degree = near.find(
    ({ start, end, foot, size }) =>
      size < SMALLEST * root.size && start > root.start - 1 && end < root.end && foot > root.foot && foot < bar.height,
  )
  const inside = near.filter(
    ({ start, end, foot, size }) =>
      start > bar.start - MARGIN * size &&
      end < bar.end + MARGIN * size &&
      foot < bar.height &&
      foot > root.foot - HIGHEST_MIDDLE * size,
  )
  const size = Math.max(...inside.map((word) => word.size))
  const bases = inside.filter((word) => word.size > SMALLEST * size)
  if (bases.length === 0 || bases.some(({ foot }) => Math.abs(foot - bases[0]!.foot) > MARGIN * size)) return undefined
  return {
    item: {
      ...bases[0]!.item,
      str: `${raiseSigns(degree?.item.str!.trim() ?? '')}√(${writeHalf(inside)})`,
      width: bar.end - root.start,
      transform: bases[0]!.item.transform!.with(4, root.start),
      reach: { start: Math.min(root.foot, bases[0]!.foot), end: bar.height },
    },
    parts: [...(degree ? [degree] : []), root, ...inside].map((word) => word.item),
  }
}

function findFraction(bar: Ruling, near: readonly PlacedWord[], upright: readonly Ruling[]): Fraction | undefined {
  const inside = near
    .filter(({ start, size }) => start > bar.start - MARGIN * size && start < bar.end)
    .map((word) => {
      const { str = '', reach }: Piece = word.item
      const end = word.start + (widthOf(word.item) * measure(str.trimEnd())) / measure(str)
      const own = GAP.test(str) ? GAP_REACH : HIGH.test(str) ? CHINESE_REACH : REACH
      const [low, high] = [word.foot + own.start * word.size, word.foot + own.end * word.size]
      return { ...word, end, reach: reach ?? { start: low, end: high } }
    })
    .filter(({ end, size }) => end < bar.end + MARGIN * size)
  if (inside.length < 2) return undefined
  const beside = near.find(
    ({ start, end, foot, size }) =>
      bar.height > foot &&
      bar.height < foot + HIGHEST_MIDDLE * size &&
      (end < bar.start + MARGIN * size || start > bar.end - MARGIN * size) &&
      start - bar.end < WIDEST_BESIDE * size &&
      bar.start - end < WIDEST_BESIDE * size,
  )
  const size = Math.max(beside?.size ?? 0, ...inside.map((word) => word.size))
  /** With its exponents. */
  const take = (isNearest: (reach: Span) => boolean) => {
    const nearest = inside.filter(({ reach }) => isNearest(reach))
    const addBeside = (words: typeof inside) => {
      const whole = coverAll(words.map(({ reach }) => reach))
      return inside.filter((word) => meet(word.reach, whole, LEAST_SHARED * word.size))
    }
    return addBeside(addBeside(nearest))
  }
  const over = take(({ start }) => start > bar.height && start < bar.height + HIGHEST * size)
  const under = take(({ end }) => bar.height - end > CLOSEST * size && bar.height - end < LOWEST * size)
  if (over.length === 0 || under.length === 0 || over.some((word) => under.includes(word))) return undefined
  const areApart = (word: PlacedWord, at: number, half: readonly PlacedWord[]) =>
    at > 0 &&
    word.start - half[at - 1]!.end > NARROWEST_GAP * size &&
    !(/[(（]$/.test(half[at - 1]!.item.str!) && /^[)）]/.test(word.item.str!))
  const isEdge = (side: Ruling) =>
    side.height > bar.start - 1 && side.height < bar.end + 1 && side.start < bar.height + 1 && side.end > bar.height - 1
  // The rows of a table have lines between them, too.
  if (ADDS.test(over[0]!.item.str!) || over.some(areApart) || under.some(areApart) || upright.some(isEdge))
    return undefined
  const halves = [coverAll(over), coverAll(under)]
  const whole = coverAll(halves)
  if (
    bar.depth > THICKEST * size ||
    bar.end - bar.start - (whole.end - whole.start) > MOST_BEYOND * size ||
    halves.some((half) => Math.abs(middleOf(half) - middleOf(bar)) > MOST_ASIDE * size)
  )
    return undefined
  const { item } = over[0]!
  return {
    item: {
      ...item,
      str: joinFormulas([divide(writeHalf(over), writeHalf(under))])[0]!,
      width: bar.end - bar.start,
      transform: (beside?.item ?? item)
        .transform!.with(4, bar.start)
        .with(5, beside?.foot ?? bar.height - MIDDLE * heightOf(item)),
      reach: coverAll([...over, ...under].map(({ reach }) => reach)),
    },
    parts: [...over, ...under].map((word) => word.item),
  }
}

/** The reader saw a new line at each half. */
function joinSeam(last: PdfTextItem, next: PdfTextItem): PdfTextItem[] {
  const size = heightOf(next)
  const gap = startOf(next) - endOf(last)
  const isSameLine = Math.abs(last.transform![5]! - next.transform![5]!) < size && gap > -size / 2
  if (!isSameLine) return [{ ...last, hasEOL: true }]
  const isApart = gap > BLANK * size || (GOES_ON.test(last.str!) && GOES_ON_BEHIND.test(next.str!))
  const blank = { ...next, str: ' ', width: Math.max(gap, 0), transform: next.transform!.with(4, endOf(last)) }
  return [{ ...last, hasEOL: false }, ...(isApart ? [{ ...blank, hasEOL: false }] : [])]
}

/** "6÷(3/4)" is 8, and 6÷3/4 would be a half. */
function encloseDivisors(items: readonly Piece[]): readonly Piece[] {
  let before = ''
  return items.map((item) => {
    const isDivisor = item.reach && /÷\s*$/.test(before) && item.str!.includes('/')
    if (isWord(item) || item.hasEOL) before = item.hasEOL ? '' : item.str!
    return isDivisor ? { ...item, str: `(${item.str})` } : item
  })
}

/** Fractions as people type them: "3/4" in place of a 3 in one line and a 4 in the next. */
export function writeOutFractions(
  items: readonly Piece[],
  rulings: Rulings,
): { items: readonly Piece[]; rulings: Rulings } {
  const findWords = sortWords(items)
  const fractions = new Map<Piece, Piece>()
  const isInFraction = ({ start, end, height }: Ruling) =>
    [...new Set(fractions.values())].some(
      (item) =>
        start > startOf(item) - 1 && end < endOf(item) + 1 && height > item.reach!.start && height < item.reach!.end,
    )
  // A fraction within another has the shorter line.
  for (const bar of rulings.across.toSorted((one, other) => one.end - one.start - other.end + other.start)) {
    const near = findWords(bar.height)
    const found = findRoot(bar, near, rulings.across) ?? findFraction(bar, near, rulings.upright)
    if (found?.parts.some((part) => fractions.has(part))) continue
    for (const part of found?.parts ?? []) fractions.set(part, found!.item)
  }
  if (fractions.size === 0) return { items: encloseDivisors(items), rulings }

  const written: Piece[] = []
  const known = new Set<Piece>()
  let last: Piece | undefined
  let between: Piece[] = []
  for (const piece of items) {
    const item = fractions.get(piece) ?? piece
    if (!isWord(item)) between.push(item)
    else if (item !== last && !known.has(item)) {
      known.add(item)
      if (last) written.push(...(last.reach || item.reach ? joinSeam(last, item) : [last, ...between]))
      else written.push(...between)
      last = item
      between = []
    }
  }
  return writeOutFractions([...written, last!, ...between], {
    ...rulings,
    across: rulings.across.filter((ruling) => !isInFraction(ruling)),
  })
}
