import type { CellObject, SSF, WorkSheet } from '@e965/xlsx'

/** A number without a format of its own is cut to a dozen signs: of an invoice's code "1.44032E+11" is left, of millions no cents. */
const LONG_NUMBER = 1e8
/** More figures no sheet keeps. */
const SHEET_DIGITS = 15

/** Cells whose text would keep back what they hold. The sheet is read with `sheetStubs`. */
export function writeOutCells(sheet: WorkSheet, { format }: typeof SSF): void {
  for (const cell of Object.values(sheet) as CellObject[]) {
    const { t, v, w, f } = cell
    // Programs write sums that only Excel reckons, when it opens the sheet.
    if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
    else if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v)) cell.w = String(Number(v.toPrecision(SHEET_DIGITS)))
  }
}
