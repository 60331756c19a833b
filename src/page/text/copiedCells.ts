/** Tables for Excel and Calc: figures that count come as numbers, and all others as they are written. */
import { writePlacedSigns } from './placedTexts.ts'
import { layOutCells, nameColumns } from './tableRows.ts'

/** A mobile number is none: in a narrow column Excel shows "1.38E+10". */
const AMOUNT =
  /^(?!1[3-9]\d{9}$)[-+(]?\s*[¥￥$€£]?\s*[-+(]?(?:0|[1-9]\d{0,2}(?:,\d{3})+|[1-9]\d{0,10})(?:\.\d+(?:e[-+]?\d{1,2})?)?\s*%?\)?$/i
/** With its time, too: whoever copies orders wants them by month. */
const DAY =
  /^(?:\d{4}([-/])\d{1,2}\1\d{1,2}(?: \d{1,2}:\d\d(?::\d\d)?)?|\d{4}年\d{1,2}月\d{1,2}日|[0-3]?\d\.[01]?\d\.(?:19|20)\d\d)$/
/** Printed signs, for which Excel takes an amount for a word and leaves it out of every sum. */
const TYPED_SIGNS: Record<string, string> = {
  '−': '-',
  '‑': '-',
  '–': '-',
  '－': '-',
  '＋': '+',
  '（': '(',
  '）': ')',
  '％': '%',
}
const typeSigns = (text: string) => text.replace(/[−‑–－＋（）％]/g, (sign) => TYPED_SIGNS[sign]!)
/** For cells as text, with tabs between them. */
export const typeAmounts = (text: string) =>
  text.replace(/[^\t\n]+/g, (words) => (AMOUNT.test(typeSigns(words).trim()) ? typeSigns(words) : words))

/** Hours that are added up. Elsewhere "1:50" is a scale. */
const HOURS = /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?$/
const COUNTS_HOURS = /工时|时长|用时|小时/

/**
 * Excel reads the style, LibreOffice the attribute. That names the language of the figure and of its format: a German Calc
 * has no "0.00%" of its own, and would show "0,125".
 */
function setFormat(cell: Element, { calc, excel }: { calc?: string; excel?: string }): void {
  if (excel)
    cell.setAttribute('style', [cell.getAttribute('style'), `mso-number-format:'${excel}'`].filter(Boolean).join(';'))
  // A text has no language: Calc would save "[$-409]@" with it, of which other programs make an error.
  if (calc) cell.setAttribute('sdnum', `1033;${calc === '@' ? 0 : 1033};${calc}`)
}

/** Those that Calc brings along, each as it is written in one of its languages: € on Malta. */
const CURRENCIES: Record<string, readonly [language: number, sign: string]> = {
  '¥': [2052, '￥'],
  '￥': [2052, '￥'],
  $: [1033, '$'],
  '£': [2057, '£'],
  '€': [1082, '€'],
}

/** In brackets or with a percent sign a figure is a word for LibreOffice, and missing in its sums, unless its value stands beside it. */
function setValue(cell: Element, sign: string, figures: string): void {
  const size = Number(figures.replaceAll(',', ''))
  cell.setAttribute('sdval', String(/[-(]/.test(sign) ? -size : size))
}

const PRICE = /^([-+(]*)\s*([¥￥$€£])\s*([-+(]*)([\d,]+)(\.\d\d?)?\)?$/
function addPrice(cell: Element, [, before = '', currency = '', behind = '', whole = '', cents = '']: string[]): void {
  const [language, sign] = CURRENCIES[currency]!
  const pattern = `${sign}#,##0${cents && '.00'}`
  setValue(cell, before + behind, whole + cents)
  cell.setAttribute('sdnum', `${language};${language};${pattern};-${pattern}`)
}

const FIGURE = /^([-+(]*)([\d,]+)(\.\d+)?(?:(e[-+]?\d+)|\s*(%?))\)?$/i
/**
 * Of "8471.30" and "iOS | 17.0" both programs drop the last figure, and customs know no 8471.3; of "127,532.95" a narrow column of
 * Calc shows 127533.
 */
function addFigure(cell: Element, words: string): void {
  const [, sign = '', whole = '', part = '', power, percent = ''] = FIGURE.exec(words) ?? []
  // "8.5E-04" as text would be missing in an average. "1E5" may be a code.
  if (power && (part.length === 3 || sign.includes('('))) {
    setValue(cell, sign, whole + part + power)
    return setFormat(cell, { calc: '0.00E+00' })
  }
  // Writer would make "1.23E-02" of "1.234e-2", which was measured more exactly.
  if (power) return cell.setAttribute('sdnum', '1033')
  const isPlain = !sign.includes('(') && !percent
  // A German Calc would take "12,345" for 12.345. "1.234" may be a German's 1234.
  cell.setAttribute('sdnum', /^-?[1-9]\d{0,2}\.\d{3}$/.test(words) ? '0' : '1033')
  // Of glasses, "+1.50" is the opposite of "-1.50". Writer would write the value without its sign.
  if (isPlain && sign.includes('+')) {
    const figures = `${whole.includes(',') ? '#,##0' : '0'}${part.replace(/\d/g, '0')}`
    return setFormat(cell, { excel: `+${figures}`.replace(/[+,.]/g, String.raw`\$&`) })
  }
  // Excel knows all others by their signs.
  if (isPlain && !whole.includes(',') && /^\.(?:\d\d|\d*0)$/.test(part))
    setFormat(cell, { excel: `0${part.replace(/\d/g, '0').replace('.', String.raw`\.`)}` })
  // A format that Calc doesn't bring along becomes any other of the sheet that it is pasted into: "(1,195.50)" would
  // show as "($1,196)", and "+5.3%" as "$0", or as a day. It has those with two decimals or none, and none with brackets.
  if (isPlain ? part.length !== 3 : part.length > 3) return
  setValue(cell, sign, `${whole}${part}${percent ? 'e-2' : ''}`)
  setFormat(cell, { calc: `${whole.includes(',') && !percent ? '#,##0' : '0'}${part && '.00'}${percent}` })
}

/** What names the column of each cell. */
type Heads = ReadonlyMap<Element, Element>
function listHeads(tables: readonly HTMLTableElement[]): Heads {
  const heads = new Map<Element, Element>()
  for (const rows of tables.map(layOutCells)) {
    const names = nameColumns(rows)
    for (const cells of rows) cells.forEach((cell, column) => names[column] && heads.set(cell, names[column]))
  }
  return heads
}

/** Both programs reckon in days. */
function addHours(cell: Element, words: string, hasSeconds: boolean): void {
  // Beside "1:57:45", "27:30" is less than half an hour.
  const length = hasSeconds && !HOURS.exec(words)![3] ? `0:${words}` : words
  if (length !== words) cell.textContent = length
  const [hours = 0, minutes = 0, seconds = 0] = length.split(':').map(Number)
  cell.setAttribute('sdval', String((hours * 3600 + minutes * 60 + seconds) / 86_400))
  setFormat(cell, {
    calc: hours < 24 && !hasSeconds ? 'HH:MM' : '[HH]:MM:SS',
    excel: hasSeconds ? String.raw`[h]\:mm\:ss` : String.raw`[h]\:mm`,
  })
}

/** Calc brings each of these along in one language, by the sign behind the first figure: without a time, with minutes, with seconds. */
const DAY_FORMATS: Record<string, readonly string[]> = {
  '-': ['4105;4105;YYYY-MM-DD', '4105;4105;YYYY-MM-DD HH:MM', '4105;4105;YYYY-MM-DD HH:MM:SS'],
  '/': ['2052;2052;YYYY/M/D', '1041;1041;YYYY/M/D H:MM', '1041;1041;YYYY/M/D H:MM:SS'],
  年: ['2052;2052;YYYY"年"M"月"D"日"'],
  '.': ['1033;1031;DD.MM.YYYY'],
}
const FIRST_DAY = Date.UTC(1899, 11, 30)

/** Without its value a day is a word for Calc, which sorts "2027/1/15" before "2027/1/5". */
function addDay(cell: Element, words: string): void {
  const parts = words.match(/\d+/g)!.map(Number)
  const sign = /\D/.exec(words)![0]
  const [year = 0, month = 0, day = 0, ...time] = sign === '.' ? parts.toReversed() : parts
  const date = new Date(Date.UTC(year, month - 1, day, ...time))
  // The 30th of February would become a day of March.
  if (date.getUTCMonth() !== month - 1) return
  cell.setAttribute('sdval', String((date.getTime() - FIRST_DAY) / 86_400_000))
  cell.setAttribute('sdnum', DAY_FORMATS[sign]![Math.max(0, time.length - 1)]!)
}

/** Nobody adds up versions, clauses, accounts and months, and of "4.0" and "2026.10" Calc would leave 4 and January. */
const NAMES_PARTS =
  /(?:版本号?|[型编序货]号|[编代]码|章节|条款|科目|月份|年月|期间|所属期|日期|version|chapter|section|clause|wbs)$/im
const isNamed = (cell: Element, words: string, head: string): boolean =>
  /^\d+\.\d+$/.test(words) &&
  [head, cell.parentElement!.firstElementChild!.textContent].some((name) => NAMES_PARTS.test(name.trim()))

const DECIMAL_COMMA = /^\D{0,3}(?:0,\d+|\d[\d.]*,\d\d)(?![\d,])/
/**
 * Beside a price of "2,94 €", "1.200" are no 1.2 pieces, and below "0,500" kg "1,250" are no 1250: like these, they stay as they
 * are written.
 */
function listWithCommas(cells: readonly Element[], heads: Heads): (cell: Element, words: string) => boolean {
  const commas = cells.filter(({ textContent }) => DECIMAL_COMMA.test(textContent.trim()))
  const places = new Set(commas.flatMap((cell) => [cell.closest('table'), heads.get(cell)]))
  return (cell, words) => {
    const sign = /^\D*[1-9]\d{0,2}([.,])\d{3}$/.exec(words)?.[1]
    return sign !== undefined && places.has(sign === '.' ? cell.closest('table') : heads.get(cell))
  }
}

/** "(0,0)", "[10, 20)" */
const PAIR = /^[[(（]-?[\d.]+[,，]\s*-?[\d.]+[\])）]$/
const NAMES_BRACKETED = /\bS[ED]\b|标准[误差]|占比|区间|范围|坐标|[顶交]点|[定值]义?域/
/**
 * In accounts, brackets are a minus sign. Standard errors, shares, points and intervals stand in them, too: "(0.05)" below "0.34**",
 * "(45.0%)", "(100,150)" below "(0,0)".
 */
function listBracketed(table: HTMLTableElement, heads: Heads): Element[] {
  const cells = [...table.querySelectorAll('td, th')]
  const isStarred = cells.some(({ textContent }) => /\.\d+\*{1,3}\s*$/.test(textContent))
  const pairs = cells.filter(({ textContent }) => {
    const words = textContent.trim()
    return PAIR.test(words) && !AMOUNT.test(typeSigns(words))
  })
  const withPairs = new Set(pairs.flatMap((cell) => heads.get(cell) ?? []))
  return cells.filter((cell) => {
    const names = [heads.get(cell), cell.parentElement!.firstElementChild]
    return (
      isStarred ||
      withPairs.has(heads.get(cell)!) ||
      names.some((name) => NAMES_BRACKETED.test(name?.textContent ?? ''))
    )
  })
}

/** Among 09 and 1002.01, 10 and 1001 are names, too: as figures they would be sorted apart, and a sum would have them alone. */
function listNameColumns(cells: readonly Element[], heads: Heads, isGerman: ReturnType<typeof listWithCommas>) {
  const named = cells.filter((cell) => {
    const words = cell.textContent.trim()
    const isPart = /^\d+\.\d+$/.test(words) && NAMES_PARTS.test(heads.get(cell)?.textContent.trim() ?? '')
    return isPart || /^0\d+$/.test(words) || isGerman(cell, words)
  })
  return new Set(named.flatMap((cell) => heads.get(cell) ?? []))
}

const COUNTED = /^[(（](\d{1,2})[)）]$/
const readCount = ({ textContent }: Element) => Number(COUNTED.exec(textContent.trim())?.[1])
const NAMES_LINES = /(?:[行栏]次|附注|注释|[编序题]号|小题|步骤|条款|项目|内容|no\.?)$/im
/** "(1)", "(2)" and "(3)" count the lines of a form, and "(12)", "(3)" what is missing in a stock. */
function listNumbering(cells: readonly Element[], heads: Heads): ReadonlySet<Element> {
  const placeOf = (cell: Element) => heads.get(cell) ?? (cell as HTMLTableCellElement).cellIndex
  const isCounted = ({ textContent }: Element) => COUNTED.test(textContent.trim())
  const columns = Map.groupBy(cells.filter(isCounted), placeOf)
  const withAmounts = new Set(
    cells.filter((cell) => !isCounted(cell) && AMOUNT.test(typeSigns(cell.textContent).trim())).map(placeOf),
  )
  return new Set(
    [...columns].flatMap(([place, column]) => {
      const [first] = column as [HTMLTableCellElement]
      if (NAMES_LINES.test(heads.get(first)?.textContent.trim() ?? '')) return column
      // Among other amounts, a single loss is one.
      if (withAmounts.has(place)) return []
      const isBesideWords = !AMOUNT.test(typeSigns(first.nextElementSibling?.textContent ?? '').trim())
      const isNumbered =
        column.length === 1 ? isBesideWords : column.every((cell, at) => readCount(cell) === readCount(first) + at)
      return first.cellIndex === 0 && isNumbered ? column : []
    }),
  )
}

/** Programs for writing and reckoning take figures that count as numbers, and all others as they are written. */
function writeOutCells(content: ParentNode): void {
  const tables = [...content.querySelectorAll('table')]
  const heads = listHeads(tables)
  const bracketed = new Set(tables.flatMap((table) => listBracketed(table, heads)))
  const cells = [...content.querySelectorAll('td, th')]
  for (const cell of cells) writePlacedSigns(cell, true)
  const isGerman = listWithCommas(cells, heads)
  const numbering = listNumbering(cells, heads)
  const withNames = listNameColumns(cells, heads, isGerman)
  const isWritten = (cell: Element, words: string, head: string) =>
    isGerman(cell, words) || isNamed(cell, words, head) || (/^\d+$/.test(words) && withNames.has(heads.get(cell)!))
  const headsOfSeconds = new Set(
    cells.filter((cell) => HOURS.exec(cell.textContent.trim())?.[3]).map((cell) => heads.get(cell)),
  )
  // Columns can be called by a batch number, or by a month.
  for (const cell of cells) {
    const words = cell.textContent.trim()
    const head = heads.get(cell)?.textContent ?? ''
    const isInBrackets = numbering.has(cell) || (/^[(（]/.test(words) && bracketed.has(cell))
    if (AMOUNT.test(typeSigns(words)) && !isInBrackets && !isWritten(cell, words, head)) {
      cell.innerHTML = typeSigns(cell.innerHTML)
      const figure = typeSigns(words)
      const price = PRICE.exec(figure)
      if (price) addPrice(cell, price)
      else addFigure(cell, figure)
    } else if (HOURS.test(words) && COUNTS_HOURS.test(head)) addHours(cell, words, headsOfSeconds.has(heads.get(cell)))
    else if (DAY.test(words)) addDay(cell, words)
    // They would make a day of "1-2", and cut the last figures of an invoice's number.
    else if (words) setFormat(cell, { calc: '@', excel: String.raw`\@` })
  }
  // Calc shows nothing as struck out: there, a cell that no longer counts is at least pale.
  for (const struck of content.querySelectorAll('td s, th s'))
    if (struck.textContent.trim() === struck.closest('td, th')!.textContent.trim())
      struck.innerHTML = `<font color="#808080">${struck.innerHTML}</font>`
  // Excel would make a row of each line.
  for (const end of content.querySelectorAll('td br, th br')) end.setAttribute('style', 'mso-data-placement:same-cell')
}

/** As wide as a page, in the pixels of both programs. */
const PAGE_PX = 640
/** Of a long cell, the words after these go below. */
const WIDEST_SIGNS = 16

/** Calc lays tables below each other by their widths: where others follow that end elsewhere, ten columns would be scattered over sixteen. */
function alignColumns(tables: readonly HTMLTableElement[]): void {
  const rows = tables.map((table) => [...table.querySelectorAll('tr')].map(({ children }) => [...children]))
  // Above it may stand a title, or names over several columns.
  const heads = rows.map((cells) => cells.reduce((head, row) => (row.length > head.length ? row : head), []))
  if (new Set(heads.map(({ length }) => length)).size < 2) return
  const signs: number[] = []
  for (const cells of rows.flat())
    for (const [at, { textContent }] of cells.entries())
      signs[at] = Math.min(WIDEST_SIGNS, Math.max(signs[at] ?? 4, textContent.trim().length))
  const scale = PAGE_PX / signs.reduce((sum, count) => sum + count, 0)
  for (const cells of heads)
    for (const [at, cell] of cells.entries()) cell.setAttribute('width', String(Math.round(signs[at]! * scale)))
}

/** Whoever selects some rows leaves out the names of their columns, which tell how to write them: then they come as `heads`. */
export function prepareTables(content: ParentNode, heads?: Element): void {
  const tables = [...content.querySelectorAll('table')]
  for (const table of tables) {
    table.setAttribute('border', '1')
    // Writer would break "39.40%" and "00:20", for which the columns of "39.4%" and "0:20" are too narrow.
    table.setAttribute('width', '100%')
    table.setAttribute('style', 'border-collapse: collapse')
  }
  if (heads) content.querySelector('tr')?.before(heads)
  writeOutCells(content)
  heads?.remove()
  alignColumns(tables)
}

/** For tables that are shown where the client isn't: they look as before, and tell those programs the same when they are copied there. */
export function markCells(content: DocumentFragment): void {
  const prepared = content.cloneNode(true) as DocumentFragment
  writeOutCells(prepared)
  const marked = prepared.querySelectorAll('td, th, br')
  for (const [index, part] of content.querySelectorAll('td, th, br').entries())
    for (const { name, value } of marked[index]!.attributes) part.setAttribute(name, value)
}
