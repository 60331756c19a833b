/** Places of a document that a question names: its sheets, rows, notes, days, books of a catalogue, codes. */
import { writeChineseNumber } from '../chineseNumbers.ts'
import { dropParts } from './partNumbers.ts'
import type { DocumentChunk } from './record.ts'

export const REVISIONS_LABEL = '修订'
export const COLOURS_LABEL = '标红和高亮'
const ASKS_FOR: ReadonlyMap<string, RegExp> = new Map([
  [
    REVISIONS_LABEL,
    /修[订改]|痕迹|改动|[改删加]了|删除|新增|变化|不同|差异|区别|\b(?:amend|chang|delet|insert|redlin|revis|track)/i,
  ],
  [COLOURS_LABEL, /[标涂画][成了]?[红黄]|[红黄](?:色|字|的)|高亮/],
])

/** "第2003行不对": the passages of a sheet tell their rows. */
const ROW = /第?\s?(\d{1,7})\s?行/g
function holdsRow(label: string, rows: readonly number[]): boolean {
  const [, first, last] = /第 (\d+)–(\d+) 行$/.exec(label) ?? []
  return rows.some((row) => row >= Number(first) && row <= Number(last))
}

/** "脚注37引的是谁的书", "第37条注释": the note itself begins with "注37：", or with "注①：". */
const ASKED_NOTE = /注释?\s?(?:第|\[)?\s?(\d{1,4})|(?<!\d)(\d{1,4})\s?[条个号]?(?:[脚尾]注|注释)/g
const NOTE = /注(\d{1,4}):/g
const readNotes = (text: string, pattern: RegExp) =>
  [...text.normalize('NFKC').matchAll(pattern)].map(([, number, other]) => Number(number ?? other))

/** House, stairs and flat: "3-2-802" is no second of March, and "12-25-2026" no flat. */
const FLAT = /(?<![\d-])\d{1,3}-\d{1,2}-(?!(?:19[5-9]|20[2-9])\d(?!\d))\d{3,4}(?![\d-])/g
/** People ask for 12月25日 where a sheet has 2026-12-25 or 12/25/26. */
const DAY = /(?<!\d)(\d{1,2}) ?[月/-] ?(\d{1,2})(?!\d)/g
const readDays = (text: string) =>
  [...text.replace(FLAT, ' ').matchAll(DAY)].map(([, month, day]) => `${Number(month)}-${Number(day)}`)

/** "I247.5/123" is one book of a catalogue, while its "247.5" looks like a clause and its "5/12" like a day of many. */
const SHELF_MARK = /(?<![a-z\d])[a-z]{1,2}\d[\w.+#:=()*-]{0,30}\/[\w.:=*-]{0,30}\w/g
function readMarks(text: string): readonly string[] {
  const words = text.normalize('NFKC').toLowerCase()
  return [SHELF_MARK, FLAT].flatMap((place) => words.match(place) ?? [])
}

/** Sums are none: "1,200,000", "1200000元". */
const makeCodePattern = (gap: string) =>
  new RegExp(String.raw`(?<!\d[,.]?)\d(?:[${gap}]?\d){5,30}(?![${gap}]?\d|,\d|\s?[万亿元])`, 'g')
/** In "8517622990 1200" a blank ends the code, in "0076 5432 1000" it doesn't. */
const CODES = ['-./', '-./ '].map(makeCodePattern)
/** "12/5/2027" has the figures of "1/25/2027", and "2026.12" those that "2026/1/2" has. */
const DATE =
  /^(?:(?:19|20)\d\d([-./ ]?)(?:0?[1-9]|1[0-2])(?:\1(?:0?[1-9]|[12]\d|3[01]))?|\d{1,2}([-./ ])(?:\d{1,2}\2)?(?:19|20)?\d\d)$/
const MOST_CODES = 20

/** Customs, carriers and banks part the figures of a code: who asks for 8517622990 or MSKU1628639 means 8517.62.29.90 and MSKU 162863-9. */
function findCodes(question: string): RegExp | undefined {
  // Several of them are parted by "，", which would become the "," of a sum.
  const text = question.replaceAll('，', '、').normalize('NFKC')
  const codes = CODES.flatMap((pattern) => text.match(pattern) ?? [])
    .filter((code) => !DATE.test(code))
    .map((code) => [...code.replace(/\D/g, '')].join('[-./ ]?'))
  if (codes.length === 0) return undefined
  return new RegExp(String.raw`(?<!\d)(?:${[...new Set(codes)].slice(0, MOST_CODES).join('|')})(?!\d)`)
}

/** Behind the name of a sheet, for what stands over its cells. */
export const BOXES = ' 文本框'
/** Before its rows may stand the title of its table. */
const SHEET = new RegExp(`^工作表 (.+?)(?:(?:《.*》)? 第 \\d+–\\d+ 行|${BOXES}(?:（\\d+）)?)?$`)
const NUMBERED_WORD = /\d+\p{Script=Han}/gu
const readName = (text: string) => text.normalize('NFKC').replace(/\s/g, '')
/** "9(5)" is a class, and another one than "19(5)". */
const holdsName = (text: string, name: string) =>
  text
    .split(name)
    .slice(0, -1)
    .some((before) => /^\D/.test(name) || !/\d$/.test(before))
/** "12月合计多少": of a workbook with a sheet for each month, one is meant, and not the one called "2月". */
function countSheetNames(label: string, asked: string): number {
  const name = readName(SHEET.exec(label)?.[1] ?? '')
  const numbered = name.match(NUMBERED_WORD)
  if (!numbered) return Number(name.length > 1 && /\D/.test(name) && holdsName(asked, name))
  const askedNumbers: readonly string[] = asked.match(NUMBERED_WORD) ?? []
  return numbered.filter((word) => askedNumbers.includes(word)).length
}

const readKind = (label: string) => label.replace(/（\d+）$/, '')
const isAskedByKind = (label: string, question: string) => ASKS_FOR.get(readKind(label))?.test(question) === true
export const isRevision = (chunk?: DocumentChunk): boolean =>
  chunk !== undefined && readKind(chunk.label) === REVISIONS_LABEL

/** The words of the clause need room, too. */
const MOST_REVISIONS = 3
/**
 * "客户在第12条修订了什么": the passages with revisions of that clause say more than all that stands below it. They come first, and each
 * of their lines begins like its paragraph: "12.5 The Licensee…".
 */
export function findRevisions(
  chunks: readonly DocumentChunk[],
  question: string,
  clauses: readonly string[],
): number[] {
  const numbers = clauses.flatMap((clause) => {
    const number = /[\d.]+/.exec(clause)![0]
    return [number, ...(/^\d+$/.test(number) ? [writeChineseNumber(Number(number))] : [])]
  })
  const line = new RegExp(
    `^第?(?:${numbers.join('|').replaceAll('.', String.raw`\.`)})(?![\\d一二三四五六七八九十])`,
    'gm',
  )
  return [...chunks.keys()]
    .filter((at) => isRevision(chunks[at]) && isAskedByKind(chunks[at]!.label, question))
    .map((at) => ({ at, count: numbers.length > 0 ? (chunks[at]!.text.match(line)?.length ?? 0) : 0 }))
    .toSorted((one, other) => other.count - one.count)
    .slice(0, MOST_REVISIONS)
    .map(({ at }) => at)
}

/** For one question: tells of each passage whether it has a place that is asked for, and how many names of its own. */
export function findNamedPlaces(question: string) {
  const rows = [...question.matchAll(ROW)].map(([, row]) => Number(row))
  const days = readDays(dropParts(question))
  const notes = readNotes(question, ASKED_NOTE)
  const marks = readMarks(question)
  const codes = findCodes(question)
  const words = readName(question)
  return {
    isAskedFor: ({ label, text }: DocumentChunk): boolean =>
      holdsRow(label, rows) ||
      (days.length > 0 && readDays(text).some((day) => days.includes(day))) ||
      (notes.length > 0 && readNotes(text, NOTE).some((note) => notes.includes(note))) ||
      isAskedByKind(label, question),
    countNames: ({ label, text }: DocumentChunk): number =>
      Number(marks.length > 0 && readMarks(text).some((mark) => marks.includes(mark))) +
      Number(codes?.test(text) ?? false) +
      countSheetNames(label, words),
  }
}
