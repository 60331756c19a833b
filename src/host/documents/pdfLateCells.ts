/*
 * Finds the last place where the drawing jumps back up the page, and merges the lines from there
 * on into the rows of the block before, matched by height. Lines are split into cells only to test
 * both blocks; if a check fails, the given items come back unchanged.
 */
import { cutLines, endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import { meet } from './pdfSpans.ts'

type Line = readonly PdfTextItem[]

/** In heights of the letters: narrower are the blanks of a sentence. */
const NARROWEST_GAP = 0.6
const BLANK = 0.15

const MIXED = /\p{Script=Han}.*[\dA-Za-z]|[\dA-Za-z].*\p{Script=Han}/u

const listWords = (line: Line) => line.filter(({ str }) => str?.trim())
const baseOf = (line: Line) => listWords(line)[0]?.transform?.[5] ?? 0
const spanOf = (word: PdfTextItem) => ({ start: startOf(word), end: endOf(word) })

function readCells(line: Line): string[] {
  const cells: string[] = []
  let end = -Infinity
  for (const word of listWords(line)) {
    // The first word begins a cell, as end is still -Infinity, so pop never meets an empty list.
    // At height 10, a gap of 5 continues the cell, one of 7 begins another.
    const isNext = startOf(word) - end > NARROWEST_GAP * heightOf(word)
    cells.push((isNext ? '' : cells.pop()!) + word.str)
    end = endOf(word)
  }
  return cells
}

function joinRow(lines: readonly Line[]): Line {
  if (lines.length === 1) return lines[0]!
  // Old blanks are dropped and made anew from the gaps, since a late word may now stand within
  // one.
  const words = lines.flatMap(listWords).toSorted((one, other) => startOf(one) - startOf(other))
  return words.flatMap((word, at) => {
    const start = at > 0 ? endOf(words[at - 1]!) : Infinity
    const width = startOf(word) - start
    return width > BLANK * heightOf(word)
      ? [{ ...word, str: ' ', width, transform: word.transform!.with(4, start) }, word]
      : [word]
  })
}

/** Spreadsheets draw the cells that mix Chinese with figures or Latin letters ("8元") after all others, and so without their rows. */
export function putLateCellsBack(items: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const written = cutLines(items).filter((line) => listWords(line).length > 0)
  const isHigher = (line: Line, at: number) => at > 0 && baseOf(line) > baseOf(written[at - 1]!) + 0.5
  const lateFrom = written.findLastIndex(isHigher)
  if (lateFrom < 0) return items
  // Earlier jumps bound the early block; with none, -1 becomes 0 and it begins at the first line.
  const from = Math.max(0, written.slice(0, lateFrom).findLastIndex(isHigher))
  const [early, late] = [written.slice(from, lateFrom), written.slice(lateFrom)]
  const isMixed = (cell: string) => MIXED.test(cell)
  if (!late.flatMap(readCells).every(isMixed) || early.flatMap(readCells).some(isMixed)) return items

  const rows: Line[][] = []
  for (const line of [...early, ...late].toSorted((one, other) => baseOf(other) - baseOf(one))) {
    const last = rows.at(-1)
    // Measured from the row's highest line, so that small differences cannot add up.
    if (last && baseOf(last[0]!) - baseOf(line) < 0.5) last.push(line)
    else rows.push([line])
  }
  const overlap = (row: readonly Line[]) =>
    row
      .flatMap(listWords)
      .some((word, at, words) => words.slice(at + 1).some((other) => meet(spanOf(word), spanOf(other), heightOf(word))))
  if (rows.some(overlap)) return items
  // Line ends are set anew, or a merged row would keep those of its former lines inside it.
  return [...written.slice(0, from), ...rows.map(joinRow)].flatMap((line) =>
    line.map((piece, at) => ({ ...piece, hasEOL: at === line.length - 1 })),
  )
}
