import { cutText } from './values.ts'

/** Whole sentences would come again and again. */
const MOST_TEXT = 40
/**
 * "15000000" and "1,200.00元" are budgets, "30人" and "300件" are counted; "0078000001", "8471.30.00.00", "2026/12/30", "5楼" and
 * the class "9(4)" name something.
 */
const AMOUNT =
  /^(?:[-+(]|[¥￥$€£]|\s)*(?:0|[1-9]\d{0,8}|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?\s*(?:%|[万亿]?元|[人件个箱分天]|小时)?\s*\)?$/
/** "[划去：1,200]1,500" is an amount, too. */
const STRUCK_MARKS = /\[划去：|\]|~~/g

/** "李家" beside five rows belongs to each of them. An amount stays where it stands: whoever adds them up would count it five times. */
export const belongsToEachRow = (text: string): boolean =>
  text.length <= MOST_TEXT && !AMOUNT.test(text.replace(STRUCK_MARKS, ''))

const MERGED = '（与上格合并：'
const MARKS = new RegExp(String.raw`(?<![^\t\n])${MERGED}[^\t\n]*）(?![^\t\n])`, 'g')

/**
 * What a cell that is merged downwards says in a further row. One price may hold for three sizes, and one subsidy for a whole home:
 * a mark tells that it stands there once. In the first column it would hide that the row goes on with the one above.
 */
export function tellFurtherDown(text: string, column: number): string {
  if (belongsToEachRow(text)) return text
  if (column === 0) return ''
  const told = text.length > MOST_TEXT ? `${cutText(text, MOST_TEXT / 2)}…` : text
  return `${MERGED}${told}）`
}

/** Where rows are compared, such a cell is empty. */
export const dropMergedMarks = (text: string): string => (text.includes(MERGED) ? text.replace(MARKS, '') : text)

/** "周二" and "周三" count, as "Tue", "Wed" and "4", "5" do. */
const COUNTED = /(?:[\d一二三四五六七八九十日天]|\b(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*)$/i
/** "上午" and "下午", "小鸭班" and "小兔班" end alike. */
const readKind = (name: string) => (COUNTED.test(name.trim()) ? '1' : /[^a-z\s](?=\s*$)/i.exec(name)?.[0])

/** "10:00" and "周五上午" begin a row of a timetable: a training holds for everybody whose name is above it, whatever their names are. */
const IS_TIME = /^\s*(?:\d{1,2}[:：]\d\d|周[一二三四五六日]|星期|[上下中]午|第.{1,2}节)/

/** "茶歇" in the programme of a day has neither "地点" nor "主讲人". */
const DETAIL =
  /内容|主题|议[程题]|活动|事项|项目|环节|安排|课程|地点|场地|主[讲持]|负责|备注|说明|\b(?:topic|session|event|activity|speaker|location|notes)\b/i

/** What stands in a column; undefined where a cell further left covers it. */
export type Column = string | undefined
const areNames = (cells: readonly Column[]) =>
  !cells.some((cell) => cell?.trim() === '') && cells.findLastIndex((cell) => cell !== undefined) > 0

/**
 * A snack that is merged over "周二" and "周三" belongs to both: these names stand in the first row above that fills its columns.
 * Gives the columns behind the first where it is told again. Those of a form ("张伟 | 性别 | 男") and of a bill ("品名 | 数量") are of
 * different kinds, so that an address or "合计" below them is told once, as a title over the whole table is.
 */
export function listFurtherColumns(
  above: readonly (readonly Column[])[],
  first: number,
  last: number,
  rowName: Column = '',
): number[] {
  if (first >= last) return []
  const row = above.find((cells) => cells[last] !== '' && areNames(cells.slice(first, last + 1))) ?? []
  if (last - first + 1 >= row.length) return []
  const columns = [...row.keys()].filter((at) => at >= first && at <= last && row[at] !== undefined)
  const kinds = new Set(columns.map((at) => readKind(row[at]!)))
  const isShared = IS_TIME.test(rowName) && !DETAIL.test(row[first] ?? '')
  return isShared || (kinds.size === 1 && !kinds.has(undefined)) ? columns.filter((at) => at > first) : []
}

interface Place {
  c: number
  r: number
}

/** What was merged over several rows or columns stands in the first cell alone, but belongs to each of them. */
export function repeatMergedTexts(
  rows: string[][],
  merges: readonly { s: Place; e: Place }[],
  start: Place = { c: 0, r: 0 },
): void {
  for (const { s, e } of merges) {
    const [column, at] = [s.c - start.c, s.r - start.r]
    const text = rows[at]?.[column]
    const below = text && tellFurtherDown(text, column)
    if (!below) continue
    const further = below === text ? listFurtherColumns(rows.slice(0, at), column, e.c - start.c, rows[at]![0]) : []
    for (const place of further) rows[at]![place] = text
    for (const row of rows.slice(at + 1, e.r - start.r + 1))
      if (row.some((cell) => cell !== '')) for (const place of [column, ...further]) row[place] = below
  }
}
