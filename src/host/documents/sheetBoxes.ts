/** What lies over the cells of a sheet: boxes with words, and boxes for ticks. */
import type * as SheetReader from '@e965/xlsx'
import type { CellAddress, CellObject, WorkBook, WorkSheet } from '@e965/xlsx'
import { openSheet } from './sheetReader.ts'
import { findElement, listElements, listNearest, parseXml, readPlain, readTexts, type XmlElement } from './wordXml.ts'

const CONTROL = /<control\s(?=[^<>]*\bshapeId="(\d+)")[^<>]*\br:id="(\w+)"/g

/** The boxes for ticks that lie over a sheet, by the numbers of their shapes. Some have thousands. */
function readTicks(sheet: string, parts: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  const ticks = new Map<string, string>()
  for (const [, shape, id] of sheet.matchAll(CONTROL)) {
    const control = parts.get(id!) ?? ''
    if (/objectType="(?:CheckBox|Radio)"/.test(control))
      ticks.set(shape!, control.includes('checked="Checked"') ? '☑' : '☐')
  }
  return ticks
}

const PIXEL = 9525
/** From the left edge of a box to the middle of its tick. Words may stand behind it, over the next cells. */
const TO_TICK = 9
const USUAL_SIZE = { width: 72, height: 19 }

function readCorner(anchor: XmlElement, corner: 'from' | 'to') {
  const [place] = listNearest(anchor, `xdr:${corner}`)
  const read = (name: string) => Number(listElements(place, `xdr:${name}`).map(readTexts)[0] ?? 0)
  return { r: read('row'), c: read('col'), x: read('colOff') / PIXEL, y: read('rowOff') / PIXEL }
}

type Corner = ReturnType<typeof readCorner>

/** The cell that a tick stands in. People draw its box a little across the edges. Some programs write no place. */
function findCell(from: Corner, to: Corner, sheet: WorkSheet): CellAddress | undefined {
  if (from.r === to.r && from.y === to.y) return undefined
  const width = sheet['!cols']?.[from.c]?.wpx ?? USUAL_SIZE.width
  const height = sheet['!rows']?.[from.r]?.hpx ?? USUAL_SIZE.height
  const isLower = to.r - from.r === 1 && to.y > height - from.y
  return { r: isLower ? to.r : Math.floor((from.r + to.r) / 2), c: from.c + (from.x + TO_TICK > width ? 1 : 0) }
}

/** Where a program knows no slicer, it shows words about that. */
const FALLBACK = /<mc:Fallback(?:\s[^<>]*)?(?<!\/)>.*?<\/mc:Fallback>/gs

/** Over several cells that are merged, there may be more than one. */
function writeTick(sheet: WorkSheet, place: CellAddress, tick: string, utils: typeof SheetReader.utils): void {
  const merged = sheet['!merges']?.find(
    ({ s, e }) => s.r <= place.r && place.r <= e.r && s.c <= place.c && place.c <= e.c,
  )
  const origin = utils.encode_cell(merged?.s ?? place)
  const { w, v, c } = (sheet[origin] ?? {}) as CellObject
  const text = `${w ?? v ?? ''} ${tick}`.trim()
  utils.sheet_add_aoa(sheet, [[{ t: 's', v: text, w: text, ...(c && { c }) }]], { origin })
}

/**
 * What stands in boxes over the cells, from top to bottom: notes on a price list, the steps of a plan. What is ticked in one is
 * written into its cell.
 */
export function readBoxes(
  workbook: WorkBook,
  position: number,
  sheet: WorkSheet,
  utils: typeof SheetReader.utils,
): string[] {
  const { read, name, listParts } = openSheet(workbook, position)
  const parts = name ? listParts(name) : []
  const drawing = parts.find(({ kind }) => kind === 'drawing')
  if (!drawing) return []
  const controls = parts.filter(({ kind }) => kind === 'ctrlProp')
  const ticks = readTicks(
    controls.length > 0 ? read(name).toString('latin1') : '',
    new Map(controls.map(({ id, part }) => [id, read(part).toString()])),
  )
  const [root] = listElements(parseXml(read(drawing.part).toString().replace(FALLBACK, '')))
  return listElements(root)
    .map((anchor) => ({ anchor, from: readCorner(anchor, 'from') }))
    .toSorted((one, other) => one.from.r - other.from.r)
    .flatMap(({ anchor, from }) =>
      listNearest(anchor, 'xdr:sp').map((box) => {
        const words = listNearest(box, 'a:p')
          .map((line) => readPlain(listNearest(line, 'a:t').map(readTexts).join('')).trim())
          .filter(Boolean)
          .join('\n')
        const tick = ticks.get(findElement(box, 'xdr:nvSpPr', 'xdr:cNvPr')?.attribs.id ?? '') ?? ''
        const place = tick && findCell(from, readCorner(anchor, 'to'), sheet)
        if (!place) return tick + words
        writeTick(sheet, place, tick + words, utils)
        return ''
      }),
    )
    .filter(Boolean)
}
