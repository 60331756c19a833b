import {
  AMOUNT,
  findHead,
  isGroupName,
  isGroupRow,
  listGroups,
  MOST_HEAD_LENGTH,
  ROWS_COMPARED,
  tellKeys,
} from '#shared/chat/passages.ts'

// Pages are read one by one, while a long table is one: what its rows stand under may be on a page before.

/** What only the places of its lines tell of a page. */
export interface TableEdges {
  /** Whether its first table has the columns of the last one before. */
  goesOn: boolean
  /** How many lines above its first table and below its last one are as close as their rows: a brand is, most headers aren't. */
  above: number
  below: number
}

export interface PdfPage extends TableEdges {
  text: string
}

interface JoinedPage {
  text: string
  /** Where it begins with a table from before, for each row the names of its columns, and its brand or family where that is sure. */
  heads: readonly string[]
}

const PAGE_NUMBER = /[第共]? ?\d+ ?页|\b(?:page|seite) ?\d+(?: ?(?:of|von|\/) ?\d+)?/gi
const ONLY_NUMBER = /^[^\p{L}\d]*\d{1,4}[^\p{L}\d]*$/u
const WORD = /[\p{L}\d]/u
export const isPageNumber = (text: string): boolean => WORD.test(text) && !WORD.test(text.replace(PAGE_NUMBER, ''))

const isTable = (row: string) => row.includes('\t')

function readPage({ text, ...edges }: PdfPage) {
  const blocks = text.split('\n\n').map((block) => block.split('\n'))
  const tables = blocks.filter((rows) => rows.some(isTable))
  const [first = [], last = []] = [tables[0], tables.at(-1)]
  const above = blocks.slice(0, Math.max(blocks.indexOf(first), 0)).flat()
  const below = blocks.slice(blocks.indexOf(last) + 1).flat()
  return {
    goesOn: edges.goesOn,
    first,
    last,
    hasOthers: tables.length > 1,
    behind: blocks.slice(blocks.indexOf(first) + 1),
    above,
    below,
    nearAbove: above.slice(above.length - edges.above),
    nearBelow: below.slice(0, edges.below),
  }
}

/** Another table may have as many columns. It has names where this one has figures, or amounts where this one has names. */
function isOtherTable(row: string, rows: readonly string[]): boolean {
  const before = rows.slice(-ROWS_COMPARED).map((other) => other.split('\t'))
  return row.split('\t').some((cell, at) => {
    const cells = before.flatMap((other) => other[at] || [])
    if (cell === '' || cells.length === 0 || cells.length < before.length / 2) return false
    return AMOUNT.test(cell)
      ? cells.every((other) => /\p{L}/u.test(other))
      : !/\d/.test(row) && cells.every((other) => /\d/.test(other))
  })
}

/** What stands between the rows of two pages: a header, the end of a cell, the next brand. The text between two tables is longer. */
const MOST_BETWEEN = 3
const SENTENCE = /。$/
const NUMBERED = /^(?:\d{1,3}[.、．](?!\d)|\d{1,2}(?:\.\d{1,2})+ |[一二三四五六七八九十]{1,3}、)/

/** "角阀" above an empty cell, or above itself, is a cell beside several rows rather than a group. Then none is sure. */
function dropUnsure(rows: readonly string[]): readonly string[] {
  const isBeside = (row: string, next = '') => isGroupRow(row) && ['', row].some((cell) => next.startsWith(`${cell}\t`))
  return rows.some((row, at) => isBeside(row, rows[at + 1])) ? rows.map((row) => (isGroupRow(row) ? '' : row)) : rows
}

/** A table that may go on. */
interface Table {
  /** What it begins with: the names of its columns, and headers that stand above them. */
  top: readonly string[]
  names: readonly string[]
  /** From all pages. */
  rows: string[]
}

/** Some pages hold the end of one table and the beginning of another. */
interface RowsOfPage {
  table: Table
  /** The first of its rows, and the one behind the last. */
  top: number
  end: number
}

function beginTable(rows: readonly string[]): Table {
  const { from = 0, to = -1 } = findHead(rows) ?? {}
  return { top: rows.slice(0, to + 1), names: rows.slice(from, to + 1), rows: rows.slice(to + 1) }
}

function listHeads({ names, rows }: Table): string[] {
  const written = names.map((name) => name.slice(0, MOST_HEAD_LENGTH))
  return listGroups(dropUnsure(rows)).map((groups) => [...written, ...groups].join('\n'))
}

export function joinTables(pages: readonly PdfPage[]): JoinedPage[] {
  const read = pages.map(readPage)
  const lastNumber = new RegExp(String.raw`\d+ ?/ ?${pages.length}$`)
  /** "价目表 第 2 页" is the header that "价目表 第 1 页" was, "2/9" the footer that "1/9" was, and "- 2 -" the one after "- 1 -". */
  const writeAlike = (line: string) =>
    line.replaceAll(/\t+/g, ' ').replace(PAGE_NUMBER, '').replace(lastNumber, '').replace(ONLY_NUMBER, '')
  function isAmong(lines: readonly string[]): (line: string) => boolean {
    const known = new Set(lines.map(writeAlike))
    return (line) => known.has(writeAlike(line))
  }
  /** Headers and footers of two or three parts look like rows. */
  function dropFooter(rows: readonly string[], at: number): readonly string[] {
    const isFooter = isAmong([read[at - 1], read[at + 1]].flatMap((page) => page?.last.slice(-MOST_BETWEEN) ?? []))
    return rows.slice(0, rows.findLastIndex((row) => !isTable(row) || !isFooter(row)) + 1)
  }
  const begun: (RowsOfPage | undefined)[] = read.map(() => undefined)
  function begin(at: number): Table {
    const rows = dropFooter(read[at]!.last, at)
    const next = read[at + 1]
    // Whether a row alone at the foot of a page names columns, only the rows overleaf tell.
    const named = rows.length === 1 && next?.goesOn ? beginTable([...rows, ...next.first]) : undefined
    const first = named?.top.length === 1 ? { ...named, rows: [] } : beginTable(rows)
    begun[at] = { table: first, top: 0, end: first.rows.length }
    return first
  }
  let table: Table = beginTable([])
  const parts = read.map((page, at) => {
    const before = read[at - 1]
    const { above: header = [], first = [] } = before ?? {}
    const isTop = isAmong([...table.top, ...header, ...first.slice(0, MOST_BETWEEN).filter(isTable)])
    const start = page.first.findIndex((row) => !isTop(row))
    const [top, own] = [page.first.slice(0, start), page.first.slice(start)]
    const isNamedAgain = table.names.length > 0 && table.names.every((name) => top.includes(name))
    const isHeader = isAmong(header)
    const above = page.above.filter((line) => !isHeader(line))
    const goesOn =
      before !== undefined &&
      table.names.length + table.rows.length > 0 &&
      start >= 0 &&
      above.length <= MOST_BETWEEN &&
      above.every((line) => isGroupName(line) && (page.nearAbove.includes(line) || !NUMBERED.test(line))) &&
      !page.above.some((line) => SENTENCE.test(line)) &&
      (isNamedAgain || (page.goesOn && !isOtherTable(own[0]!, table.rows)))
    if (!goesOn) {
      table = begin(at)
      return undefined
    }
    const isFooter = isAmong([...(read[at - 2]?.below ?? []), ...page.below])
    const below = before.below.filter((line) => !isFooter(line))
    const isSure =
      below.every((line) => before.nearBelow.includes(line)) && above.every((line) => page.nearAbove.includes(line))
    // The next brand may stand further from its rows, and so may a remark.
    if (isSure) table.rows.push(...below)
    else table = { ...table, rows: [] }
    const part = { table, start: table.rows.length, top: table.rows.length + above.length }
    table.rows.push(...(isSure ? above : above.map(() => '')), ...dropFooter(own, at))
    const end = table.rows.length
    if (page.hasOthers) table = begin(at)
    const running = [...page.above.filter(isHeader), ...top.filter((row) => !part.table.names.includes(row))]
    const text = [[...above, ...own], ...page.behind, running].map((lines) => lines.join('\n')).join('\n\n')
    return { ...part, text: text.trimEnd(), end }
  })
  const heads = new Map([...new Set(parts.map((part) => part?.table))].map((one) => [one, one ? listHeads(one) : []]))
  const held = Map.groupBy(
    [...begun, ...parts].filter((part) => part !== undefined),
    (part) => part.table,
  )
  const keyed = new Map(
    [...held].map(([one, own]) => [one, tellKeys(one.rows, new Set(own.map(({ top }) => top)))] as const),
  )
  const writeKeys = (text: string, part?: RowsOfPage) => {
    const write = (rows: readonly string[]) => rows.slice(part?.top, part?.end).join('\n')
    return part ? text.replace(write(part.table.rows), () => write(keyed.get(part.table)!)) : text
  }
  return parts.map((part, at) => ({
    text: writeKeys(writeKeys(part?.text ?? pages[at]!.text, part), begun[at]),
    heads: part ? heads.get(part.table)!.slice(part.start, part.end) : [],
  }))
}
