/** Where a question names a client, an article or the like, all rows with that name are wanted, as far as there is room. */
import { findBest, listRows, type Row, type ScoredRow } from './documentRows.ts'
import { findHead, PASSAGE_LENGTH } from './passages.ts'
import { sumLengths, writePassage } from './passageText.ts'
import type { ChatAttachment, DocumentChunk } from './record.ts'
import { readWords, sum } from './searchTerms.ts'

/** What `tellLeftOut` takes at most of the room for a document. */
export const measureCounts = (room: number) => Math.min(120, room / 10)

/** "Ava" is asked for in "Ava's marks", and not in "available". */
function createNameFinder(question: string): (cell: string) => boolean {
  const words = readWords(question)
  return (cell) => {
    if (cell.length < 2 || cell.length > words.length || !/\p{L}/u.test(cell)) return false
    const name = readWords(cell)
    const at = words.indexOf(name)
    const isCut = (one = '', other = '') => /[a-z\d]{2}/.test(one + other)
    return at >= 0 && !isCut(words[at - 1], name[0]) && !isCut(name.at(-1), words[at + name.length])
  }
}

const listCells = (row: string) => row.split(/[\t\n]/)

/** The cells that the question names. */
function findNames(rows: readonly string[], question: string): string[] {
  const isNamed = createNameFinder(question)
  return [...new Set(rows.filter((row) => row.includes('\t')).flatMap(listCells))].filter(isNamed)
}

/** Somebody may paste thousands of names. */
function countCells(names: readonly string[], rows: readonly string[]): Map<string, number> {
  const counts = new Map(names.map((name) => [name, 0]))
  for (const row of rows)
    for (const cell of new Set(listCells(row))) if (counts.has(cell)) counts.set(cell, counts.get(cell)! + 1)
  return counts
}

/** How many of all rows have each name. "已发货" is one, too, but says little beside a client: it stands in a third of them. */
function countNames(names: readonly string[], rows: readonly string[], all: number): Map<string, number> {
  const counts = countCells(names, rows)
  const weigh = (count: number) => Math.log(all / count)
  const most = Math.max(...[...counts.values()].map(weigh))
  return new Map([...counts].filter(([, count]) => weigh(count) >= most / 2))
}

/** Other words of the question may stand in some of them by chance. */
const NEARLY_BEST = 0.8

/** Each brand stands above its rows again. */
function writeRows(rows: readonly ScoredRow[], head = ''): string {
  let shown: readonly string[] = head.split('\n')
  return rows
    .flatMap(({ text, above }) => {
      const names = above.every((name) => shown.includes(name)) ? [] : above
      if (names.length > 0) shown = above
      return [...names, text]
    })
    .join('\n')
}

/** Of others, the names of their columns or the text around would get lost. Below an empty line begins another table. */
function holdsRowsAlone({ head, text }: DocumentChunk): boolean {
  const lines = text.split('\n')
  return Boolean(head && !lines.includes('')) || (lines.every((line) => line.includes('\t')) && !findHead(lines))
}

/** The passages of a sheet tell their rows. */
const SHEET_ROWS = /^(.* 第 )(\d+)–(\d+) 行$/

/** What few rows of each passage have room together below one head. */
function joinRows(one: DocumentChunk, other: DocumentChunk): DocumentChunk | undefined {
  const [, sheet, first] = SHEET_ROWS.exec(one.label) ?? []
  const [, otherSheet, , last] = SHEET_ROWS.exec(other.label) ?? []
  const isFull = one.text.length + other.text.length >= PASSAGE_LENGTH
  if (!sheet || sheet !== otherSheet || one.head !== other.head || isFull) return undefined
  return { ...one, label: `${sheet}${first}–${last} 行`, text: `${one.text}\n${other.text}` }
}

/** "别和城东店混了", "除了王丽", but not "分别统计王丽" or "扣除王丽的罚款" */
const ASKS_FOR_OTHERS = /(?:(?<![分特区类级性个差])别|(?<![要是含])不[要是含]|(?<![扣删])除)[^，。；,;]*$/
const LONGEST_WARNING = 60

/**
 * Each name gets as many rows as the others: the one that the question says most words of would take all room. Those that it only warns
 * of come last.
 */
function takeTurns(rows: readonly ScoredRow[], names: Iterable<string>, question: string): ScoredRow[] {
  const words = readWords(question)
  const isOther = (name: string) => {
    const at = words.indexOf(readWords(name))
    return ASKS_FOR_OTHERS.test(words.slice(Math.max(0, at - LONGEST_WARNING), at))
  }
  const taken = new Map(['', ...names].map((name) => [name, isOther(name) ? rows.length : 0]))
  return rows
    .toSorted((one, other) => other.score - one.score)
    .map((row) => {
      const name = listCells(row.text).find((cell) => cell && taken.has(cell)) ?? ''
      const turn = taken.get(name)!
      taken.set(name, turn + 1)
      return { row, turn }
    })
    .toSorted((one, other) => one.turn - other.turn)
    .map(({ row }) => row)
}

type Passages = ReadonlyMap<number, DocumentChunk>

/** The passages with some of their rows alone, at the place of the first one that they have rows of. */
function writeAlone(chunks: Passages, rows: readonly ScoredRow[][], kept: ReadonlySet<Row>): Passages {
  const written = new Map<number, DocumentChunk>()
  let last = -1
  for (const [at, chunk] of chunks) {
    const own = rows[at]!.filter((row) => kept.has(row))
    if (own.length === 0) continue
    const alone = { ...chunk, text: writeRows(own, chunk.head) }
    const open = written.get(last)
    const joined = open && joinRows(open, alone)
    if (!joined) last = at
    written.set(last, joined ?? alone)
  }
  return new Map([...written].map(([at, chunk]) => [at, { ...chunk, label: `${chunk.label}（部分行）` }]))
}

interface Choice {
  /** Those whose rows went to another one are gone. */
  chunks: readonly (DocumentChunk | undefined)[]
  /** The places of those that come first. */
  wanted: ReadonlySet<number>
}

/** "华联超市一共买了多少": where the passages with such rows have no room, these rows alone may have it, the best ones first. */
export function keepBestRows(
  chunks: readonly DocumentChunk[],
  rows: readonly ScoredRow[][],
  room: number,
  question: string,
  isNameNeeded: boolean,
): Choice {
  const best = Math.max(...rows.map(findBest))
  // Rows with a name have words of the question.
  const held = rows.flatMap((each) => each.flatMap(({ text, score }) => (score > 0 ? text : [])))
  const names = countNames(findNames(held, question), held, sum(rows.map(({ length }) => length)))
  if (best <= 0 || (isNameNeeded && names.size === 0)) return { chunks, wanted: new Set() }
  const isWanted = ({ text, score }: ScoredRow) =>
    text.includes('\t') && (score >= best * NEARLY_BEST || listCells(text).some((cell) => names.has(cell)))
  const holders = new Map([...chunks.entries()].filter(([at]) => rows[at]!.some(isWanted)))
  const measure = (passages: Passages) => sumLengths([...passages.values()].map(writePassage))
  if (measure(holders) <= room) return { chunks, wanted: new Set(names.size > 0 ? holders.keys() : []) }
  const apart = new Map([...holders].filter(([, chunk]) => holdsRowsAlone(chunk)))
  // The first rows of a table come with its title and the names of its columns.
  const whole = new Map([...holders].filter(([at]) => !apart.has(at) && findBest(rows[at]!) >= best * NEARLY_BEST))
  const most = Math.max(room - measure(whole), room / 2)
  const wanted = [...apart.keys()].flatMap((at) => rows[at]!.filter(isWanted))
  const ranking = takeTurns(wanted, names.keys(), question)
  let alone: Passages
  let kept: ReadonlySet<Row>
  let left = most
  do {
    let length = 0
    const end = ranking.findIndex(({ text }) => (length += text.length + 1) > left)
    // Where even the first one has no room, its beginning has.
    kept = new Set(end < 0 ? ranking : ranking.slice(0, Math.max(1, end)))
    alone = writeAlone(apart, rows, kept)
    // Their labels and the names of their columns take room, too.
    left -= measure(alone) - most
  } while (kept.size > 1 && measure(alone) > most)
  return {
    chunks: chunks.map((chunk, at) => alone.get(at) ?? (apart.has(at) ? undefined : chunk)),
    wanted: new Set([...whole.keys(), ...alone.keys()]),
  }
}

/** The rows with a cell that stands in a text: of a glossary those for the clause that is to be translated. */
export function keepMentionedRows(chunks: readonly DocumentChunk[], text: string): DocumentChunk[] {
  const rows = listRows(chunks).map((each) => each.map((row) => ({ ...row, score: 0 })))
  const all = rows.flat()
  const lines = all.map((row) => row.text)
  const names = countNames(findNames(lines, text), lines, lines.length)
  const kept = new Set(all.filter((row) => listCells(row.text).some((cell) => names.has(cell))))
  return [...writeAlone(new Map(chunks.entries()), rows, kept).values()]
}

/** "“王丽”共 40 行，这里有 31 行": of the names in the question those that some rows are left out of. */
export function tellLeftOut(
  { documentChunks = [], unreadLength }: ChatAttachment,
  chosen: readonly DocumentChunk[],
  question: string,
  most: number,
): string {
  // The names of columns come with several passages.
  const heads = new Set(documentChunks.flatMap(({ head }) => head?.split('\n') ?? []))
  const listLines = (chunks: readonly DocumentChunk[]) =>
    chunks.flatMap(({ text }) => text.split('\n')).filter((line) => !heads.has(line))
  const shown = listLines(chosen)
  const names = findNames(shown, question)
  if (names.length === 0) return ''
  const lines = listLines(documentChunks)
  const parts = countCells(names, shown)
  const counts = [...countNames(names, lines, lines.length)].flatMap(([name, count]) => {
    const part = parts.get(name)!
    return part < count ? [`“${name}”${unreadLength ? '至少' : '共'} ${count} 行，这里有 ${part} 行`] : []
  })
  while (sumLengths(counts) > most) counts.pop()
  return counts.join('；')
}
