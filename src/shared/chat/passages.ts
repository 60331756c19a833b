/** Long texts are cut where a reader would pause, so that the agent can get the parts that a question is about. */
import { dropMergedMarks } from '../mergedCells.ts'
import { cutAroundLinks, dropLinks } from './documentLinks.ts'
import type { DocumentChunk } from './record.ts'
import { repeatKeys } from './rowKeys.ts'
import { normalizeDocumentText } from './text.ts'

export interface Passage {
  /** Where it stands in the document. */
  label: string
  text: string
  /** For rows from further down in a table: the names of its columns, then the brand or family that the rows stand under. */
  head?: string
}

/** What is not longer stays in one piece. */
export const MOST_PASSAGE_LENGTH = 1400
/** A clause with its neighbours. Ten of them fit into a message. */
export const PASSAGE_LENGTH = 1000
/** Among these rows of a table are a title, at most, and the names of its columns. */
const ROWS_WITH_HEAD = 10
export const MOST_HEAD_LENGTH = 400

/** The number of a clause or chapter, which many people indent: "第三条 …", "§ 3 Kaution", "Article 3", "ARTICLE IV", but no "Section 3 applies." */
export const CLAUSE_HEADING =
  /^\s*(?:第\s?[\d０-９零〇○一二两三四五六七八九十百千]{1,9}\s?[编篇章节条]|(?:§|Arti(?:cle|kel)|Section|Clause) ?(?:\d{1,3}|(?=[ivxl])(?:xl|l?x{0,3})(?:ix|iv|v?i{0,3})\b)(?!\.?\d)(?=.{0,60}$)(?!.*[.;,]$))/i

/** Between a heading and those below it, in the label of a passage. */
export const BELOW = ' › '

/** The blank cells that a first row begins with keep its others below their names, and a line of code its place in the loop. */
export const tidyRows = (text: string): string =>
  (/^(?:\t+| +)(?=\S)/.exec(text)?.[0] ?? '') + normalizeDocumentText(text)

/** What its author wrote into a row: rows are compared by it, and passages measured. */
const readOwn = (row: string) => dropMergedMarks(dropLinks(row))

interface Line {
  text: string
  /** Its place in the text. A very long line comes in several pieces. */
  index: number
  head: string
}

const countCells = (row: readonly string[]) => row.filter(Boolean).length

/** "编码 | 库存 |" above "编码 | 数量 | 单价" */
const isParted = (names: readonly string[], below: readonly string[] = []) =>
  below.some((name, at) => name && name === names[at]) && below.some((name, at) => name && !names[at])

/** "数量 | 金额 | 数量 | 金额": which month each belongs to stands above. */
const isRepeated = (names: readonly string[]) => new Set(names.filter(Boolean)).size < countCells(names)

/** "线上 | | | | 线下" above "商品 | 销量 | | | 门店 | 客流": two tables beside each other, each below its own name. */
function areBeside(names: readonly string[], above: readonly string[]): boolean {
  const starts = [...names.keys()].filter((at) => names[at] && !names[at - 1])
  const isWider = countCells(names) > starts.length
  return isWider && starts.length > 1 && starts.length === countCells(above) && starts.every((at) => above[at])
}

export const AMOUNT = /^-?[\d,]+\.\d\d$/

/** "36 | 37 | 38" and "15 | 20 | 25 | 32 | 40" are sizes, "3 | 215 | 645" is a price. */
function areSizes(figures: readonly number[]): boolean {
  const steps = figures.slice(1).map((figure, at) => figure - figures[at]!)
  if (!figures.every(Number.isInteger)) return false
  if (steps.length > 3) return steps.every((step) => step > 0)
  return new Set(steps).size === 1 && (steps.length > 1 || Math.abs(steps[0]!) === 1)
}

/** Enough to see what the columns hold. */
export const ROWS_COMPARED = 50
const YEAR = /^(?:19|20)\d\d$/
/** "DN40" is written like "DN50", and "3.8" like "1,200". */
const writeShape = (cell: string) => cell.replace(/\d[\d.,]*/g, '0')
const areMostly = (cells: readonly string[], kind: RegExp) =>
  cells.filter((cell) => kind.test(cell)).length > cells.length / 2

/**
 * Names differ from what stands below them. A row like the next ones is one of them, and would be counted again with each
 * passage that it stands above. So would "李明 | 经理": where nothing tells, a list goes without names.
 */
function areNames(row: readonly string[], below: readonly string[]): boolean {
  const rows = below.slice(0, ROWS_COMPARED).map((other) => other.split('\t'))
  const columns = row.flatMap((cell, at) => {
    const cells = rows.flatMap((other) => (other.length > 1 && other[at]) || [])
    if (cell === '' || cells.length === 0) return []
    // 2026 may name a column of prices.
    const isAlike = YEAR.test(cell) ? areMostly(cells, YEAR) : cells.map(writeShape).includes(writeShape(cell))
    return [{ cell, cells, isAlike }]
  })
  const alike = columns.filter(({ isAlike }) => isAlike)
  const figures = alike.filter(({ cell }) => /\d/.test(cell))
  if (figures.length > 0) return areSizes(figures.map(({ cell }) => Number(cell)))
  // "11月" stands above sums. Above other addresses, "人民路8号" is one.
  const isApart = (cell: string, cells: readonly string[]) => areMostly(cells, /\d/.test(cell) ? /^[^\p{L}]+$/u : /\d/)
  if (columns.some(({ cell, cells, isAlike }) => !isAlike && isApart(cell, cells))) return true
  if (alike.length > 0) return false
  // "早 | 晚 | 休" stands again and again below "周一 | 周二 | 周三", and names are shorter than the text of a plan.
  const isRepeating = (cells: readonly string[]) =>
    cells.every((cell, at) => cells.indexOf(cell) !== at || cells.includes(cell, at + 1))
  const lengths = rows.map((other) => other.join('').length).toSorted((one, other) => one - other)
  return (
    columns.filter(({ cells }) => isRepeating(cells)).length > 1 ||
    row.join('').length < lengths[lengths.length >> 1]! / 2
  )
}

/** In "姓名：梁冰" what tells the kind of detail, and of "46岁" what another one has as well. */
const readLabel = (cell = '') => writeShape(cell.replace(/(?<=^[^\d：:]+)[：:].*/, ''))
const readFirstLabel = (row: string) => readLabel(row.split('\t').find(Boolean))

/** "姓名 | 梁冰 | 年龄 | 46岁", also where a value is missing, or "姓名：梁冰 | 年龄：46岁". */
function mayBeDetails(row: readonly string[]): boolean {
  const cells = row.filter(Boolean)
  if (cells.length > 1 && cells.every((cell) => /^[^\d：:]+[：:]./.test(cell))) return true
  return (
    cells.length > 3 && !/\d/.test(cells[0]!) && (cells.length % 2 === 0 || /\d/.test(row.join('')) || row.includes(''))
  )
}

/** Details may go as far across as the names below them. Those hold no figures, stand above some, and never come again as a cell. */
function areNamesBelowDetails(rows: readonly string[], at: number): boolean {
  const [above = '', row = ''] = [rows[at - 1], rows[at]]
  const [details, names] = [above.split('\t'), row.split('\t')]
  // "一班 | | | 班主任：王芳" parts the rows below their names.
  if (
    names.length < 2 ||
    countCells(names) <= names.length / 2 ||
    !names[0] ||
    /\d/.test(row) ||
    !mayBeDetails(details) ||
    isParted(details, names)
  )
    return false
  const below = rows
    .slice(at + 1, at + 1 + ROWS_COMPARED)
    .filter((other) => other.includes('\t') && other !== row && readFirstLabel(other) !== readFirstLabel(above))
    .map((other) => other.split('\t'))
  const columns = names.map((_, column) => below.flatMap((other) => other[column] || []))
  return (
    columns.some((cells) => areMostly(cells, /\d/)) && !columns.some((cells, column) => cells.includes(names[column]!))
  )
}

/** What is said of a whole row of a sheet stands behind its cells, below no name. */
export const HIDDEN_ROW = '（隐藏行）'
const ROW_MARK = new RegExp(`\t+${HIDDEN_ROW}$`)

/** The first row that goes all the way across, as a title above it has fewer cells, and those that name its columns with it. */
function findNames(rows: readonly string[]): { from: number; to: number } | undefined {
  const first = rows.slice(0, ROWS_WITH_HEAD).map((row) => row.split('\t'))
  const widest = Math.max(...first.map((row) => row.length))
  const across = first.findIndex((row) => row.length === widest && countCells(row) >= widest / 2)
  if (across < 0) return undefined
  const names = first.findIndex((_, at) => areNamesBelowDetails(rows, at) && !areNamesBelowDetails(rows, at + 1))
  const at = names < 0 ? across : names
  const head = { from: at, to: at }
  // A year may stand above its months, and those above "计划 | 实际".
  const isNamedAbove = (row: readonly string[], above: readonly string[] = []) =>
    countCells(above) > 1 && (isRepeated(row) || isParted(above, row) || areBeside(row, above))
  while (isNamedAbove(first[head.from]!, first[head.from - 1])) head.from -= 1
  while (isParted(first[head.to]!, first[head.to + 1])) head.to += 1
  // Each brand may have them again.
  const below = rows.slice(head.to + 1).filter((row) => row !== rows[at])
  return areNames(first[at]!, below) ? head : undefined
}

/** The rows of a table that name its columns. "已离职" may be typed beside some of the others, in a column without a name. */
export function findHead(linked: readonly string[]): { from: number; to: number } | undefined {
  const rows = linked.map((row) => readOwn(row).replace(ROW_MARK, ''))
  const head = findNames(rows)
  if (head) return head
  const cells = rows.map((row) => row.split('\t'))
  const widest = Math.max(...cells.slice(0, ROWS_WITH_HEAD).map((row) => row.length))
  const named = findNames(
    cells.map((row) =>
      row
        .slice(0, widest - 1)
        .join('\t')
        .trimEnd(),
    ),
  )
  return named && cells[named.to]!.length < widest ? named : undefined
}

/** "一 | 客厅" stands above "1 | 地砖 | 20", and so does a name beside an empty cell. */
const GROUP_NUMBER = /^(?:[（(]?[一二三四五六七八九十]{1,3}[）)]?[、.．]?)?\t/
/** A brand, family or room alone in its row, above the rows that belong to it. */
export const isGroupRow = (row: string): boolean => row !== '' && !row.replace(GROUP_NUMBER, '').includes('\t')
/** "以上含税，不含运费" or "小计" may stand alone, too, and end no brand. */
const REMARK = /[，。；！？,;!?]|[：:](?=.)|^(?:[小合总共]计|以上)/
/** Between the cells of a line that tells whose rows follow. */
const DETAILS = ' | '
export const isGroupName = (row: string): boolean =>
  isGroupRow(row) && (row.includes(DETAILS) || !REMARK.test(dropLinks(row)))
const MOST_GROUP_LENGTH = 60
const MOST_GROUPS = 3
const dropFigures = (text: string) => text.replace(/\d/g, '')

/**
 * For each row those that it stands under. A brand may stand right above its first family: the next family takes the place of that
 * one alone. `leastNested` tells how often this must be seen, as a brand that is sold out has no rows either.
 */
export function listGroups(linked: readonly string[], leastNested = 2): string[][] {
  const rows = linked.map(readOwn)
  const articles = new Set(rows.filter((row) => !isGroupRow(row)).map((row) => dropFigures(row.split('\t', 1)[0]!)))
  // "角阀DN50" without a price is no brand where "角阀DN40" has one. Of a client's details, the first line has the name.
  const goesOn = (row: string, at: number) => row.includes(DETAILS) && rows[at - 1]?.includes(DETAILS)
  const areNames = rows.map((row, at) => isGroupName(row) && !articles.has(dropFigures(row)) && !goesOn(row, at))
  const isFirst = (at: number) => areNames[at]! && !areNames[at - 1]
  const isNested = rows.filter((_, at) => isFirst(at) && areNames[at + 1]).length >= leastNested
  let open: string[] = []
  let remark: string[] = []
  return rows.map((row, at) => {
    if (isFirst(at)) {
      const depth = areNames.slice(at, at + MOST_GROUPS).indexOf(false)
      open = isNested && depth > 0 ? open.slice(0, -depth) : []
    }
    if (areNames[at]) remark = []
    const above = [...open, ...remark]
    if (areNames[at]) open = [...open, row.slice(0, MOST_GROUP_LENGTH)].slice(-MOST_GROUPS)
    else if (isGroupRow(row)) remark = [row.slice(0, MOST_GROUP_LENGTH)]
    return above
  })
}

/** Two lines of details begin with "姓名", or both hold an age where the rows of the table have another kind of cell. */
function areBothDetails(line: string, known: string, row = ''): boolean {
  const label = readFirstLabel(line)
  if (/\p{L}/u.test(label) && label === readFirstLabel(known)) return label !== readFirstLabel(row)
  const [cells, others, below] = [line.split('\t'), known.split('\t'), row.split('\t')]
  return (
    cells.some((cell, at) => /\p{L}/u.test(cell) && readLabel(cell) === readLabel(others[at])) &&
    cells.some((cell, at) => cell && below[at] && /\d/.test(cell) !== /\d/.test(below[at]))
  )
}

/**
 * Where the names of the columns come again for each client, so do lines of details, some with one more. Each is written into one
 * cell, as the name of a brand stands above its rows.
 */
function joinDetails(rows: readonly string[], { from, to }: { from: number; to: number }): readonly string[] {
  const names = rows[to]!.split('\t')
  // "日期 | 体成分 | | 体围" stands above "日期 | 体重 | 体脂率 | 腰".
  const known = rows.slice(0, from).filter((row) => !isGroupRow(row) && !isParted(row.split('\t'), names))
  const isDetails = (line: string) =>
    !isGroupRow(line) && line !== rows[to] && known.some((first) => areBothDetails(line, first, rows[to + 1]))
  const isNear = (at: number) => rows.slice(at + 1 + to - from, at + 2 + to).includes(rows[to]!)
  return rows.map((row, at) => (isNear(at) && isDetails(row) ? row.split('\t').filter(Boolean).join(DETAILS) : row))
}

/** Addresses come on top: a row has as many neighbours as it would without. */
export const measureText = (text: string): number => readOwn(text).length

/** At the end of a sentence, where there is one. */
const splitLine = (line: string) =>
  cutAroundLinks(line, (words) =>
    words.length > MOST_PASSAGE_LENGTH ? (words.match(/.{1,999}[。！？；.!?;\t]|.{1,1000}/gu) ?? []) : [words],
  )

/**
 * The rows of a table with the keys that they stand under. What fits into a passage with its key stays together there, as a family
 * below the number of its house, unless it goes on at the top of a page.
 */
export function tellKeys(linked: readonly string[], tops?: ReadonlySet<number>): readonly string[] {
  const rows = linked.map(readOwn)
  let length = 0
  const isLong = rows.some((row) => {
    const goesOn = row.startsWith('\t')
    length = row.length + (goesOn ? length + 1 : 0)
    return goesOn && length > PASSAGE_LENGTH
  })
  const told = repeatKeys(rows, tops)
  return linked.map((row, at) => {
    if (row.startsWith('\t') && !isLong && !tops?.has(at)) return row
    // The links of a key stay in its own row.
    const own = row.split('\t')
    const cells = told[at]!.split('\t')
    return cells.map((cell, place) => own[place] || cell).join('\t')
  })
}

/** "单位：万元" above a table holds for all its rows. "编制单位" is somebody. */
const UNIT = /(?<!\p{Script=Han})(?:金额|货币|计量)?单位 ?[：:] ?[^\s）)]{1,8}(?![^\s）)])/gu

function readLines(text: string, heads: readonly string[]): Line[] {
  const lines: Line[] = []
  let index = 0
  for (const block of text.split('\n\n')) {
    const own = block.split('\n')
    const head = own.length > 1 && block.includes('\t') ? findHead(own) : undefined
    const { from = 0, to = -1 } = head ?? {}
    const isAgain = head !== undefined && text.indexOf(own[to]!) !== text.lastIndexOf(own[to]!)
    const rows = isAgain ? joinDetails(own, head) : own
    const units = rows.slice(0, from).flatMap((row) => row.match(UNIT) ?? [])
    const names = [...units, ...rows.slice(from, to + 1).map((row) => dropLinks(row).slice(0, MOST_HEAD_LENGTH))]
    // Where each brand has the names of the columns again, the first one stands above them.
    const start = isAgain ? 0 : to + 1
    const groups = block.includes('\t') ? listGroups(rows.slice(start)) : []
    // Names that come again are no row.
    const told = block.includes('\t') ? tellKeys(rows.map((row, at) => (at <= to || row === rows[to] ? '' : row))) : []
    for (const [at, row] of rows.entries()) {
      const head = heads[index] ?? (at > to ? [...names, ...(groups[at - start] ?? [])].join('\n') : '')
      for (const piece of splitLine(told[at] || row)) lines.push({ text: piece, index, head })
      index += 1
    }
    lines.push({ text: '', index, head: '' })
    index += 1
  }
  return lines
}

/**
 * Cuts a tidy text at its paragraphs and rows. `describe` makes a label from the first and last line of a passage, counted
 * from 0 with the empty ones, and from its own place, counted from 1. `headings` are lines that are known as such, `heads` what
 * the first lines stand under, as rows of a table that began before.
 */
export function cutPassages(
  text: string,
  describe: (first: number, last: number, position: number) => string,
  headings: ReadonlySet<number> = new Set(),
  heads: readonly string[] = [],
): Passage[] {
  const passages: Passage[] = []
  let current: Line[] = []
  let length = 0
  const lines = readLines(text, heads)
  const lengths = lines.map((line) => measureText(line.text))
  /** What a row takes with those that go on with it: their first cells are empty, as only the first of a family names its house. */
  const groups = [...lengths]
  for (let at = lines.length - 2; at >= 0; at--)
    if (lines[at + 1]!.text.startsWith('\t')) groups[at]! += 1 + groups[at + 1]!
  const finish = () => {
    while (current.at(-1)?.text === '') current.pop()
    const [first] = current
    if (first) {
      passages.push({
        label: describe(first.index, current.at(-1)!.index, passages.length + 1),
        text: current.map((line) => line.text).join('\n'),
        ...(first.head && { head: first.head }),
      })
    }
    current = []
    length = 0
  }
  for (const [at, line] of lines.entries()) {
    const needed = groups[at]! > PASSAGE_LENGTH ? lengths[at]! : groups[at]!
    const isHeading = headings.has(line.index) || CLAUSE_HEADING.test(line.text)
    const isFull = length + needed > PASSAGE_LENGTH || (length > PASSAGE_LENGTH / 2 && isHeading)
    if (isFull) finish()
    if (line.text === '' && current.length === 0) continue
    current.push(line)
    length += lengths[at]! + 1
  }
  finish()
  return passages
}

const WINDOW_LENGTH = 1200
const WINDOW_STEP = 1020

/** Long sections in passages, short ones as they are; windows over the text only when there are no sections. */
export function buildDocumentChunks(sections: readonly Partial<Passage>[], fallbackText = ''): DocumentChunk[] {
  const toChunk = (passage: Passage, position: number): DocumentChunk => ({
    id: `document-chunk-${position}`,
    ...passage,
  })

  const chunks = sections
    .flatMap(({ label = '', text: raw = '', head = '' }, position): Passage[] => {
      const [name, text] = [label.trim() || `片段 ${position + 1}`, tidyRows(raw)]
      return measureText(text) > MOST_PASSAGE_LENGTH
        ? cutPassages(text, (_first, _last, place) => `${name}（${place}）`)
        : [{ label: name, text, ...(head && { head }) }]
    })
    .map(toChunk)
    .filter((chunk) => chunk.text)
  if (chunks.length > 0) return chunks

  const text = normalizeDocumentText(fallbackText)
  for (let start = 0; start < text.length; start += WINDOW_STEP) {
    const window = text.slice(start, start + WINDOW_LENGTH).trim()
    if (!window) break
    chunks.push(toChunk({ label: `片段 ${chunks.length + 1}`, text: window }, chunks.length))
  }
  return chunks
}
