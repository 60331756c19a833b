import type { CellObject, SSF, WorkSheet } from '@e965/xlsx'

/** A number without a format of its own is cut to a dozen signs: of an invoice's code "1.44032E+11" is left, of millions no cents. */
const LONG_NUMBER = 1e8
/** More figures no sheet keeps. */
const SHEET_DIGITS = 15

const LANGUAGE = /\[\$-[^\]]*\]/g
const OWN_WORD = 'G/通用格式'

/**
 * A format can name the language of its number ("[$-804]"), and the reader writes a dollar in its place. The Chinese word
 * for a plain number it doesn't know, and leaves out the unit behind it.
 */
function keepCurrency(cell: CellObject, format: typeof SSF.format): void {
  if (cell.t !== 'n' || typeof cell.z !== 'string' || !(cell.z.includes('[$-') || cell.z.includes(OWN_WORD))) return
  try {
    cell.w = format(cell.z.replace(LANGUAGE, '').replaceAll(OWN_WORD, 'General'), cell.v)
  } catch {
    // Of a format that nobody knows, the number is left.
    delete cell.w
  }
}

/** Cells whose text would keep back what they hold, or say something else. The sheet is read with `sheetStubs` and `cellNF`. */
export function writeOutCells(sheet: WorkSheet, { format }: typeof SSF): void {
  for (const cell of Object.values(sheet) as CellObject[]) {
    keepCurrency(cell, format)
    const { t, v, w, f } = cell
    // Programs write sums that only Excel reckons, when it opens the sheet.
    if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
    else if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v)) cell.w = String(Number(v.toPrecision(SHEET_DIGITS)))
  }
}
