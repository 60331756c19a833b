import { raiseSigns } from '#shared/raisedSigns.ts'
import type { PdfTextItem } from './pdfGaps.ts'

/** Parts of the size of the words before it: an exponent is smaller, stands higher, and right behind them. */
const LARGEST = 0.9
const LOWEST = 0.15
const HIGHEST = 0.8
const WIDEST_GAP = 0.12

/** Figures over the line come as any others, and would make 3×108 of "3×10⁸". */
export function writeOutExponents(items: readonly PdfTextItem[]): PdfTextItem[] {
  let base: { size: number; transform: readonly number[]; width: number } | undefined
  return items.map((item) => {
    const { str = '', transform, width = 0 } = item
    if (!transform || !str.trim()) {
      if (str) base = undefined
      return item
    }
    const [right = 1, up = 0, , , x = 0, y = 0] = transform
    const size = Math.hypot(right, up)
    if (base && size <= base.size * LARGEST) {
      const [baseRight = 1, baseUp = 0, , , baseX = 0, baseY = 0] = base.transform
      const along = ((x - baseX) * baseRight + (y - baseY) * baseUp) / base.size
      const rise = ((y - baseY) * baseRight - (x - baseX) * baseUp) / base.size
      const isBehind = Math.abs(along - base.width) <= base.size * WIDEST_GAP
      if (isBehind && rise >= base.size * LOWEST && rise <= base.size * HIGHEST) {
        base.width += width
        return { ...item, str: raiseSigns(str) }
      }
    }
    base = { size, transform, width }
    return item
  })
}
