/** The rows and paragraphs of a document, and how much of a question each holds. */
import { listGroups } from './passages.ts'
import type { DocumentChunk } from './record.ts'
import { isClause, readWords, sum, weighLength } from './searchTerms.ts'

/** "8月", and what is too short for a word: "6号楼". */
const SHORT_FIGURE = /(?<!\d)(?:(?:1[0-2]|0?[1-9]) ?月|\d(?!\d))/g

/** A figure with what stands beside it: of "客户65" and "17号楼", a table of sums holds 65 and 17 in many rows. */
const NAMED_FIGURES = [/\p{Script=Han}\d{2,}/gu, /\d{2,}\p{Script=Han}/gu]

/** Of a list that somebody pasted, the first ones do. */
const MOST_FIGURES = 100

/** "8月" is found in "2026-08-15", "jigsaws" in "jigsaw", "Urlaubstage" in "Jahresurlaub", but no 23 in 1234. */
function createFinder(term: string): (text: string) => boolean {
  if (/^\d+ ?月$/.test(term)) {
    const month = Number.parseInt(term, 10)
    const written = new RegExp(`(?:19|20)\\d\\d[-/.年]0?${month}(?!\\d)|(?<!\\d)0?${month} ?月`)
    return (text) => written.test(text)
  }
  if (/^\D?\d+\D?$/.test(term)) {
    const whole = new RegExp(`(?<!\\d)${term}(?!\\d)`)
    return (text) => whole.test(text)
  }
  const stem = /^[a-z]{8,}$/.test(term) ? term.slice(0, 6) : term.replace(/(?<=^[a-z]{2,}[^s])s$/, '')
  return (text) => text.includes(stem)
}

export interface Row {
  text: string
  /** The brand or family that it stands under. */
  above: readonly string[]
}
export interface ScoredRow extends Row {
  score: number
}
export const findBest = (rows: readonly ScoredRow[]) => Math.max(...rows.map(({ score }) => score))

/** The rows and paragraphs of each passage. Rows that begin empty go on with the one before. */
export function listRows(chunks: readonly DocumentChunk[]): Row[][] {
  // The names of columns come with every passage.
  const heads = new Set(chunks.flatMap(({ head }) => head?.split('\n') ?? []))
  const texts = chunks.map(({ text }) => text.split('\n'))
  if (heads.size === 0 && !chunks.some(({ text }) => text.includes('\t')))
    return texts.map((lines) => lines.map((text) => ({ text, above: [] })))
  const shown = texts.flatMap((lines) => lines.filter((line) => heads.has(line)))
  /** What stands over the only names of columns is the title of all rows, and says nothing of the first ones. */
  const countTitles = (lines: readonly string[]) =>
    lines.findIndex((line) => heads.has(line) && shown.indexOf(line) === shown.lastIndexOf(line))
  return chunks.map(({ head = '', text }, place) => {
    const above = head.split('\n')
    const lines = [...above, ...texts[place]!]
    const groups = text.includes('\t') ? listGroups(lines, 1) : []
    const titles = lines.slice(0, Math.max(0, countTitles(lines)))
    const isGroup = (name: string) => !titles.some((title) => title.startsWith(name))
    const rows: Row[] = []
    for (const [at, line] of lines.entries()) {
      if (heads.has(line) || at < above.length) continue
      if (line.startsWith('\t') && rows.length > 0) rows.at(-1)!.text += `\n${line}`
      else rows.push({ text: line, above: (groups[at] ?? []).filter(isGroup) })
    }
    return rows
  })
}
export const readRow = ({ text, above }: Row) => (above.length > 0 ? [...above, text].join('\n') : text)

/**
 * How much of the question each row or paragraph holds by itself. Of "东方宾馆买的打印机", hundreds of passages have both, and few
 * in one row.
 */
export function scoreRows(
  rows: readonly Row[][],
  passages: readonly string[],
  terms: readonly string[],
  query: string,
): ScoredRow[][] {
  const figures = [SHORT_FIGURE, ...NAMED_FIGURES].flatMap((kind) => query.match(kind) ?? [])
  const wanted = [...terms.filter((term) => !isClause(term)), ...[...new Set(figures)].slice(0, MOST_FIGURES)]
  const finders = wanted.map((term) => ({ term, isIn: createFinder(term), rows: 0 }))
  const found = rows.map((passage, at) => {
    // Most passages have few of the words, and need not be asked for the others row by row.
    const known = finders.filter(({ isIn }) => isIn(passages[at]!))
    if (known.length === 0) return passage.map((row) => ({ row, held: [] }))
    return passage.map((row) => {
      const words = readWords(readRow(row))
      const held = known.filter(({ isIn }) => isIn(words))
      for (const finder of held) finder.rows += 1
      return { row, held }
    })
  })
  const count = sum(rows.map(({ length }) => length))
  const weigh = (finder: (typeof finders)[number]) =>
    weighLength(finder.term) * Math.log((count + 1) / (finder.rows + 0.5))
  return found.map((passage) => passage.map(({ row, held }) => ({ ...row, score: sum(held.map(weigh)) })))
}
