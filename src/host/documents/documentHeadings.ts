import { BELOW, CLAUSE_HEADING } from '#shared/chat/passages.ts'
import { cutText } from '#shared/values.ts'

// What each line of a document stands under. Most people type "第六章 财务报销" without telling Word that it is a heading, and a PDF
// knows none.

const HEADING_LENGTH = 30

export const truncate = (text: string, length: number): string =>
  text.length > length ? `${cutText(text, length - 1).trim()}…` : text

/** "二、项目背景" or "2.1 范围", not a whole sentence, and no time: "00:07:05 苏晴：可以引用吗？" */
const SHORT_HEADING =
  /^\s*(?:[一二三四五六七八九十]{1,3}、|\d{1,2}(?:\.\d{1,2}){0,3}[.、．]?\s?)(?![:：]\d)[^\d\s.%].{0,24}[^，。；：,;:]$/

/** "附件一：价格表" is none of the last clause. */
const ANNEX_HEADING = /^\s*(?:附[件录表]|(?:Annex|Appendix)\s)(?:.{0,40}[^，。；,;])?$/
/** Below all that Word knows as headings. */
const NUMBERED_LEVEL = 9
const UNITS = '编篇章节条'
/** These have "一、" and "3.1" below them as headings, and clauses have them as points. */
const CHAPTER = /^\s*第[^编篇章节条]+[编篇章节]/
/** "第二章" stands over "第八条", "二、" over "2.", that over "2.1", and an annex over all of them. */
function readNumberedLevel(line: string): number {
  if (ANNEX_HEADING.test(line)) return NUMBERED_LEVEL
  const [, unit, figures] = /^\s*(?:第[^编篇章节条]+([编篇章节条])|(\d+(?:\.\d+)*))/.exec(line) ?? []
  const depth = unit ? UNITS.indexOf(unit) : (figures?.split('.').length ?? 0)
  return NUMBERED_LEVEL + 1 + depth
}

/**
 * For each line the headings that it stands under: "龙陵县 › 9月". Numbers make a heading, those of clauses alone where a text has
 * some, and so does what is known as one: `levels` count from 0, the highest.
 */
export function nameLines(lines: readonly string[], levels: readonly (number | undefined)[] = []): string[] {
  const hasClauses = lines.some((line) => CLAUSE_HEADING.test(line) && !CHAPTER.test(line))
  const numbered = [CLAUSE_HEADING, ANNEX_HEADING, ...(hasClauses ? [] : [SHORT_HEADING])]
  const [first] = levels
  const hasTitle = first !== undefined && levels.every((level, at) => at === 0 || level === undefined || level > first)
  const open: string[] = []
  // "6 | 宋勇 | 专员" is a row.
  const isRow = (at: number) =>
    lines[at]!.includes('\t') && [at - 1, at + 1].some((next) => lines[next]?.includes('\t'))
  return lines.map((line, at) => {
    const isNumbered = !isRow(at) && numbered.some((kind) => kind.test(line))
    const level = levels[at] ?? (isNumbered ? readNumberedLevel(line) : undefined)
    const name = truncate(line.trim(), HEADING_LENGTH)
    // Pages may have the name of their chapter on top.
    if (level !== undefined && open[level] !== name) {
      open.splice(level)
      // The title stands over all of them.
      open[level] = at === 0 && hasTitle ? '' : name
    }
    return open.filter(Boolean).join(BELOW)
  })
}

const SENTENCE_END = /[。！？；：.!?;:]$/
/** "第一章 总则……3" leads to a chapter, and "3. 误差从何而来？" is a task. */
const NO_HEADING = /([.…·])\1{5}|^\d.*[?？]$/
/** Chinese signs are twice as wide as others. */
const measureWidth = (line: string) => (line.includes('\t') ? 0 : line.replace(/[\u0100-\uffff]/g, 'xx').length)
/** A column is as wide as the widest line near by, and a full line nearly so. */
const LINES_NEAR = 5
const FULL = 0.8
/** Among tables stand nothing but short lines, none of which fills a column. */
const NARROWEST_COLUMN = 24

/** The end of "…按照本合同 | 第三条的规定执行" is no heading. */
function goesOn(lines: readonly string[], at: number): boolean {
  if (/^\s*[一二三四五六七八九十]{1,3}、/.test(lines[at]!)) return false
  const above = lines[at - 1] ?? ''
  const near = lines.slice(Math.max(0, at - LINES_NEAR), at + LINES_NEAR)
  return !SENTENCE_END.test(above) && measureWidth(above) > Math.max(NARROWEST_COLUMN, ...near.map(measureWidth)) * FULL
}

/** Days of a plan look alike, too, but are no header. */
const MOST_HEADER_LINES = 3
const dropFigures = (line: string | undefined) => line?.replace(/\d+/g, '')

/** For each page what its lines stand under, and where it begins below its header. */
export function namePages(pages: readonly string[][]): { names: readonly string[]; start: number }[] {
  const listNear = (at: number) => [-2, -1, 1, 2].map((step) => ({ step, lines: pages[at + step] ?? [] }))
  const starts = pages.map((lines, at) => {
    const near = listNear(at)
    const isHeader = (line: string, place: number) =>
      place < MOST_HEADER_LINES && near.some((page) => dropFigures(page.lines[place]) === dropFigures(line))
    return Math.max(
      0,
      lines.findIndex((line, place) => !isHeader(line, place)),
    )
  })
  const read = pages.map((lines, at) => {
    const near = listNear(at)
    /** "12 员工手册", where the next page has "13 员工手册". */
    const isHeader = (line: string) => {
      const [, number, words] = /^(\d+)(?![\d.])(.*)/.exec(line) ?? []
      return number !== undefined && near.some((page) => page.lines.includes(`${Number(number) + page.step}${words}`))
    }
    // No text goes on from the header.
    const isText = (line: string, place: number) =>
      NO_HEADING.test(line) || isHeader(line) || (place > starts[at]! && goesOn(lines, place))
    return lines.map((line, place) => (isText(line, place) ? '' : line))
  })
  const names = nameLines(read.flat())
  let first = 0
  return pages.map((lines, at) => {
    first += lines.length
    return { names: names.slice(first - lines.length, first), start: starts[at]! }
  })
}
