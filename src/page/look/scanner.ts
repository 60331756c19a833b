/** Scanners for barcodes type a code and Enter wherever the focus is, while their user looks at a box or a paper. */
import { isWriting } from './beginWriting.ts'
import { listen } from './listen.ts'

/** A hand takes longer from one key to the next. */
const SCANNED_MS = 50
let end: KeyboardEvent | undefined

/** This Enter ends a code that was scanned. */
export const isScanned = (event: KeyboardEvent): boolean => event === end

/** Outside of a field the Enter would press again what was pressed last, once for each code. */
export function keepScannersOffButtons(): () => void {
  let signedAt = -Infinity
  return listen(
    document,
    'keydown',
    (event) => {
      end = event.key === 'Enter' && event.timeStamp - signedAt < SCANNED_MS ? event : undefined
      signedAt = event.key.length === 1 ? event.timeStamp : -Infinity
      if (!end || isWriting()) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
