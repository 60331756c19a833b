import { endOf, heightOf, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'

/** What the PDF reader tells of the fonts of a page. */
export type PdfStyles = Readonly<Partial<Record<string, { fontFamily?: string }>>>

/** Where code begins on its page, and how wide its letters are. */
interface Margin {
  left: number
  step: number
}

/** Kept from page to page: a function that goes on overleaf began further to the left than anything there. */
export interface CodeBefore {
  margin?: Margin | undefined
}

interface Line {
  /** Its places among the lines of the page. */
  places: readonly number[]
  pieces: readonly PdfTextItem[]
  size: number
  /** None without letters or figures: Chinese looks the same in all fonts. */
  step: number | undefined
}

const MOST_BLANKS = 40
/** On a page of tables drawn with "|", the gaps would take the room of the words. */
const MOST_GAPS = 800
/** In heights of the letters: further apart are paragraphs. */
const WIDEST_SPACING = 1.7

const CHINESE = /[\u2E80-\uFFFF]/
const isAlike = (one: number, other: number) => Math.abs(one - other) <= 0.03 * other
const leftOf = ({ pieces }: Line) => startOf(pieces[0]!)
const baseOf = ({ pieces }: Line) => pieces[0]!.transform![5]!

export const joinPieces = (pieces: readonly PdfTextItem[]): string =>
  pieces
    .map(({ str = '' }) => str)
    .join('')
    .trim()

/**
 * With the room that a letter takes, in heights: in lecture notes, letters often stand further apart than they are wide. Many
 * Chinese fonts say that they are fixed, though only their Chinese characters are.
 */
function findFixedFonts(items: readonly PdfTextItem[], styles: PdfStyles): Map<string, number> {
  const fonts = Map.groupBy(
    items.filter((item) => /^[!-~](?:[ -~]*[!-~])?$/.test(item.str ?? '') && heightOf(item) > 0),
    ({ fontName = '' }) => fontName,
  )
  const fixed = new Map<string, number>()
  for (const [name, pieces] of fonts) {
    if (styles[name]?.fontFamily !== 'monospace') continue
    const words = pieces
      .map((item) => ({ length: item.str!.length, width: widthOf(item) / heightOf(item) }))
      .toSorted((one, other) => one.length - other.length)
    const [short, long] = [words[0]!, words.at(-1)!]
    const step =
      short.length === long.length
        ? long.width / long.length
        : (long.width - short.width) / (long.length - short.length)
    const fitting = words.filter(({ length, width }) => isAlike(width, long.width - (long.length - length) * step))
    if (step > 0 && fitting.length >= 0.9 * words.length) fixed.set(name, step)
  }
  return fixed
}

/** Undefined where there are letters of other fonts. The number of a line may be small. */
function readLine(items: readonly PdfTextItem[], place: number, fonts: ReadonlyMap<string, number>): Line | undefined {
  const pieces = items.filter(({ str }) => str?.trim())
  const stepOf = ({ fontName = '' }: PdfTextItem) => fonts.get(fontName)
  const isNumber = /^\s*\d{1,4}\s*$/.test(pieces[0]!.str!) && !stepOf(pieces[0]!)
  const latin = pieces.slice(Number(isNumber)).filter(({ str }) => /[!-~]/.test(str!))
  if (!latin.every(stepOf) || pieces.some(({ transform }) => transform?.[1] !== 0)) return undefined
  const [first] = latin
  const size = heightOf(first ?? pieces[0]!)
  return { places: [place], pieces, size, step: first && stepOf(first)! * size }
}

/** A comment in slanted letters comes as a line of its own, though it stands behind its "#". */
function joinRows(lines: readonly (Line | undefined)[]): (Line | undefined)[] {
  const rows: (Line | undefined)[] = []
  for (const line of lines) {
    const last = rows.at(-1)
    const isBehind = line && last && baseOf(line) === baseOf(last) && leftOf(line) >= endOf(last.pieces.at(-1)!) - 0.5
    if (!isBehind) rows.push(line)
    else {
      const places = [...last.places, ...line.places]
      const { size, step } = last.step ? last : line
      rows[rows.length - 1] = { places, pieces: [...last.pieces, ...line.pieces], size, step }
    }
  }
  return rows
}

/** Between the nodes of a tree. */
const isDrawn = ({ pieces }: Line) => pieces.every(({ str }) => /^[\s/\\|_+-]+$/.test(str!))

/** Chinese is a comment where it begins below the code, or a node of a tree; else it may be what stands between two examples. */
const belongsTo = (line: Line, beside: Line) =>
  Math.abs(baseOf(line) - baseOf(beside)) <= WIDEST_SPACING * beside.size &&
  (isDrawn(beside) || Math.abs(leftOf(line) - leftOf(beside)) < 1)

function findBlocks(lines: readonly (Line | undefined)[]): Line[][] {
  const blocks: Line[][] = []
  let step: number | undefined
  let last: Line | undefined
  for (const line of lines) {
    const block = blocks.at(-1)
    const isBelow = line && last && baseOf(line) < baseOf(last)
    if (!line || !isBelow) step = undefined
    if (line?.step) {
      const isRoot = isBelow && !last!.step && last !== block?.at(-1) && isDrawn(line) && belongsTo(last!, line)
      const added = isRoot ? [last!, line] : [line]
      if (step && isAlike(line.step, step) && isAlike(line.size, block![0]!.size)) block!.push(...added)
      else blocks.push(added)
      step = line.step
    } else if (line && step && last === block!.at(-1) && belongsTo(line, last!)) block!.push(line)
    last = line
  }
  return blocks
}

/** Each piece in its column: the reader makes one blank of every gap, and none of that before a line. */
function writeLine({ pieces }: Line, { left, step }: Margin): string {
  let text = ''
  let end = left
  // Chinese characters are as wide as one letter and a half, or two.
  let isEven = true
  for (const piece of pieces) {
    const [str, start] = [piece.str!, startOf(piece)]
    const gap = Math.round((start - end) / step)
    const column = Math.round((start - left) / step)
    const blanks = Math.max(isEven ? column - text.length : gap, Math.min(gap, 1), 0)
    text += ' '.repeat(Math.min(blanks, MOST_BLANKS)) + str
    end = Math.max(end, endOf(piece))
    isEven &&= blanks <= MOST_BLANKS && !CHINESE.test(str)
  }
  return text.trimEnd()
}

/** Within a line. */
const GAP = /(?<=\S) {2,}/g
/** None of it stands in a form: "Name:", "[ ]", "No. #12", "=====". */
const CODE =
  /[{}\\|\u2500-\u257F]|[^=]=[^=]|<\/?\w+[ >]|[a-z\d][[(_][a-z\d]|\(\)|^ *(?:#|(?:return|break)\b|(?:if|else|elif|for|while|def|class|try|case)\b.*:$)/i
const PROSE = /\b(?:[a-z]+[,.;]? +){5}[a-z]/i
/** Old contracts and e-mails are typed in such fonts, too: blanks would part "agree-" from the "ment" below, and take the room of words. */
function isCode(lines: readonly string[]): boolean {
  const text = lines.join('').replaceAll(' ', '')
  const chinese = text.match(/[\u2E80-\uFFFF]/g) ?? []
  const code = lines.filter((line) => CODE.test(line)).length
  const prose = lines.filter((line) => PROSE.test(line)).length
  return chinese.length < text.length / 2 && code >= lines.length / 4 && code > prose
}

/**
 * The lines of code of a page, by their place among its lines. How far they are indented is told by their place on the page alone:
 * without it, nobody knows whether "s -= 1" belongs to the loop above.
 */
export function writeOutCode(
  lines: readonly (readonly PdfTextItem[])[],
  styles: PdfStyles,
  before: CodeBefore,
): Map<number, string> {
  const fonts = findFixedFonts(lines.flat(), styles)
  const written = lines.flatMap((items, place) => (joinPieces(items) ? [readLine(items, place, fonts)] : []))
  const texts = new Map<number, string>()
  let overleaf = before.margin
  before.margin = undefined
  for (const block of findBlocks(joinRows(written))) {
    const step = block.find((line) => line.step)!.step!
    const own = Math.min(...block.map(leftOf))
    const goesOn = overleaf && isAlike(overleaf.step, step) && own - overleaf.left < MOST_BLANKS * step
    const margin = { left: goesOn ? Math.min(own, overleaf!.left) : own, step }
    const rows = block.map((line) => ({ line, text: writeLine(line, margin) }))
    if (!isCode(rows.flatMap(({ line, text }) => (line.step ? [text] : [])))) continue
    const gaps = rows.flatMap(({ text }) => text.match(GAP) ?? [])
    const isTable = gaps.join('').length > MOST_GAPS
    for (const { line, text } of rows)
      for (const place of line.places)
        texts.set(place, place !== line.places[0] ? '' : isTable ? text.replace(GAP, ' ') : text)
    overleaf = undefined
    before.margin = margin
  }
  return texts
}
