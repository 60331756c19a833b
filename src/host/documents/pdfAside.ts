import { levelCells } from './pdfBareCells.ts'
import { findBareEdges } from './pdfBareSheets.ts'
import { findFrames, isSameFrame, listEdges } from './pdfCells.ts'
import { cutLines, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import type { Ruling, Rulings } from './pdfRulings.ts'

// Where a sheet is too wide for its paper, its last columns print on pages of their own. Only the edges tell there which row is whose.

export interface SheetPage {
  items: readonly PdfTextItem[]
  rulings: Rulings
  /** Of the paper. */
  width: number
  height: number
  /** Where no edges were drawn: whether its columns begin here, with their names. */
  isNamed?: boolean
  /** And the heights of its rows, from the top down. */
  bases?: readonly number[]
  /** Where its columns are written instead. */
  note?: string
  /** Makes text of the signs that only this page knows. */
  writeOut: (text: string) => string
}

/** The edges of all that has some on a page. */
interface Framed {
  page: SheetPage
  /** Among the pages of its sheet. */
  at: number
  columns: readonly number[]
  rows: readonly number[]
}

type PageReference = Parameters<Workbook['getPageIndex']>[0]
interface Workbook {
  getOutline: () => Promise<readonly { dest: unknown }[] | null>
  getPageIndex: (page: { num: number; gen: number }) => Promise<number>
}

/** In heights of the page: where a table ends further up, it doesn't go on overleaf. */
const LEAST_LEFT = 0.2

/** In widths of the page: what the last column of a page, and the first of the next, may have free behind their words. */
const MOST_UNSEEN = 0.25

/** A total may stand below the first columns alone. */
const MOST_LESS = 1

/** The numbers of the pages that the sheets of a workbook begin on. */
export async function listSheetStarts(workbook: Workbook): Promise<readonly number[]> {
  try {
    const sheets = (await workbook.getOutline()) ?? []
    const first = sheets.map(({ dest }) => workbook.getPageIndex((dest as [PageReference])[0]))
    return (await Promise.all(first)).map((at) => at + 1)
  } catch {
    return []
  }
}

function readFrame(page: SheetPage, at: number): Framed[] {
  const frames = [...findFrames(page.rulings)]
  const columns = listEdges(frames.flatMap(({ upright }) => upright))
  const rows = listEdges(frames.flatMap(({ across }) => across))
  return columns.length > 1 && rows.length > (page.isNamed === undefined ? 2 : 1) ? [{ page, at, columns, rows }] : []
}

/** Whether a piece begins between the outer ones of these edges. */
function isWithin(item: PdfTextItem, { columns, rows }: Pick<Framed, 'columns' | 'rows'>): boolean {
  if (!item.str?.trim() || !item.transform) return false
  const [start, height] = [startOf(item), item.transform[5]! + heightOf(item) / 3]
  return start > columns[0]! - 1 && start < columns.at(-1)! && height > rows[0]! && height < rows.at(-1)!
}

const listTexts = ({ page, columns, rows }: Framed) =>
  page.items.filter((item) => isWithin(item, { columns, rows })).map(({ str }) => str!.trim())
const listNames = (framed: Framed) => listTexts({ ...framed, rows: framed.rows.slice(-2) })
const listKeys = (framed: Framed) => listTexts({ ...framed, columns: framed.columns.slice(0, 2) })

const listHeights = ({ rulings }: SheetPage) => rulings.across.map(({ height }) => height)
const holds = (edges: readonly number[], edge: number) => edges.some((other) => isSameFrame([other], [edge]))

/** Whether a table without edges has something in each of its rows, but fewer of them: it is another one. */
function isShorter({ page: { bases: rows = [] } }: Framed, { page: { bases: own = [] } }: Framed): boolean {
  const beside = rows.filter((row) => row > own.at(-1)! - 1)
  return beside.length <= own.length && rows.length - beside.length > MOST_LESS
}

/** Whether the next column had no room beside a table, and stands on other pages. The first and the last of both are given. */
function goesOnAside([left, lastLeft]: readonly [Framed, Framed], [right, lastRight]: readonly [Framed, Framed]) {
  const [start, end] = right.columns as [number, number]
  const edge = left.columns.at(-1)!
  const isBare = right.page.isNamed !== undefined
  const room = left.page.width * (isBare ? 1 - MOST_UNSEEN : 1) - left.columns[0]!
  if (edge + end - start < room) return false
  // Where the first column comes again, it tells whose the rows are.
  if (listKeys(left).join('\n') === listKeys(right).join('\n')) return false

  if (isBare) return right.page.isNamed! && !isShorter(left, right) && !isShorter(lastLeft, lastRight)
  // What stands below a table, or is the rest of it, has columns of the same sheet, and mostly comes after a full page.
  const isShort = Math.min(lastLeft.rows[0]!, lastRight.rows[0]!) > LEAST_LEFT * left.page.height
  const own = right.columns.filter((column) => column < edge && !holds(left.columns, column))
  const endAlike = isSameFrame([lastLeft.rows[0]!], [lastRight.rows[0]!])
  if (own.length > 0) return isShort || (endAlike && own.length >= (right.columns.length - 1) / 2)
  // Columns that are all as wide look the same anywhere, but these begin with other names.
  const areAlike = right.columns.every((column, at) => isSameFrame([column], [start + at * (end - start)]))
  const [names, others] = [listNames(left), listNames(right)]
  const areNames = others.length > 0 && others.every((name) => !/\d/.test(name) && !names.includes(name))
  return endAlike && areAlike && areNames && (isShort || !isSameFrame(left.columns, right.columns))
}

/** How the pages of a sheet lie beside each other, from the left to the right. */
function arrange(pages: readonly Framed[]): Framed[][] {
  for (let across = 2; across <= pages.length; across++) {
    const down = pages.length / across
    if (!Number.isInteger(down)) continue
    // Sheets are printed down first, or across.
    for (const [below, beside] of [
      [1, down],
      [across, 1],
    ] as const) {
      const rows = Array.from({ length: down }, (_, row) =>
        Array.from({ length: across }, (__, column) => pages[row * below + column * beside]!),
      )
      const [first, last] = [rows[0]!, rows.at(-1)!]
      const isSheet = rows.every((row) =>
        row.every(
          (framed, column) =>
            isSameFrame(first[column]!.columns, framed.columns) &&
            (framed.page.isNamed === false || isSameFrame([row[0]!.rows.at(-1)!], [framed.rows.at(-1)!])) &&
            // Merged cells leave some out, and a total may stand below the first columns alone.
            framed.rows.every((edge) => holds(listHeights(row[0]!.page), edge)),
        ),
      )
      const pairs = first.map((framed, column) => [framed, last[column]!] as const)
      if (isSheet && pairs.slice(1).every((pair, column) => goesOnAside(pairs[column]!, pair))) return rows
    }
  }
  return []
}

const END: PdfTextItem = { str: '', hasEOL: true }

/** Puts what stands in the table of a page to the right of another one. */
function putBeside({ page: left, columns }: Framed, right: Framed): SheetPage {
  const way = columns.at(-1)! - right.columns[0]!
  const move = (item: PdfTextItem): PdfTextItem => ({
    ...item,
    str: right.page.writeOut(item.str!),
    hasEOL: false,
    transform: item.transform!.with(4, startOf(item) + way),
  })
  const moved = cutLines(right.page.items).map((line) => line.filter((item) => isWithin(item, right)).map(move))
  const { across, upright } = right.page.rulings
  return {
    ...left,
    items: [...left.items, END, ...moved.flatMap((line) => (line.length > 0 ? [...line, END] : []))],
    rulings: {
      across: [
        ...left.rulings.across,
        ...across.map((ruling) => ({ ...ruling, start: ruling.start + way, end: ruling.end + way })),
      ],
      upright: [...left.rulings.upright, ...upright.map((ruling) => ({ ...ruling, height: ruling.height + way }))],
    },
  }
}

/** A title may be drawn after its table. */
function sortLines(items: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const baseOf = (line: readonly PdfTextItem[]) => line.find(({ str }) => str?.trim())?.transform?.[5] ?? 0
  const lines = cutLines(items).filter((line) => baseOf(line) > 0)
  return lines
    .toSorted((one, other) => baseOf(other) - baseOf(one))
    .flatMap((line) => line.map((piece, at) => ({ ...piece, hasEOL: at === line.length - 1 })))
}

const NOT_JOINED =
  '（这一页像是前面表格右边的列，没能接到各行后面；问到哪一行有其中什么内容时，请先按 url 读取原文件再回答）'

/** Colours behind whole rows tell where these are, and nothing of their columns. */
const hasColumns = ({ upright }: { upright: readonly Ruling[] }) =>
  !upright.every(({ isBare }) => isBare) || listEdges(upright).length > 2

/** The pages of a sheet, with all columns beside their rows, and a note where some were. */
export function joinColumns<Page extends SheetPage>(drawn: readonly Page[], firstNumber: number): Page[] {
  const isBare = !drawn.some(({ rulings }) => [...findFrames(rulings)].some(hasColumns))
  const level = isBare ? levelCells(drawn.map(({ items }) => items)) : []
  const edges = findBareEdges(level.map((items) => items ?? []))
  const pages = drawn.map((page, at) => ({
    ...page,
    ...edges[at],
    items: sortLines(edges[at] ? level[at]! : page.items),
  }))
  const framed = pages.flatMap(readFrame)
  const joined: Page[] = [...pages]
  const rows = edges.includes(undefined) ? [] : arrange(framed)
  if (isBare && rows.length === 0) {
    const aside = framed.slice(1).find((right) => goesOnAside([framed[0]!, framed[0]!], [right, right]))
    return joined.map((page, at) => (aside && at >= aside.at ? { ...page, note: NOT_JOINED } : page))
  }
  for (const [first, ...others] of rows) {
    const { at } = first!
    const number = firstNumber + at
    for (const right of others) {
      const [left] = readFrame(joined[at]!, at)
      joined[at] = { ...joined[at]!, ...putBeside(left!, right) }
      joined[right.at] = {
        ...joined[right.at]!,
        items: right.page.items.map((item) => (isWithin(item, right) ? { ...item, str: '' } : item)),
        note: `（这一页印的是第 ${number} 页表格右边的列，已写在第 ${number} 页的各行里）`,
      }
    }
  }
  return joined
}
