/** Scanners for barcodes type a code and Enter wherever the focus is, while their user looks at a box or a paper. */
import { isWriting } from './beginWriting.ts'
import { listen } from './listen.ts'

/** A hand takes longer from one key to the next. */
export const SCANNED_MS = 50
let signedAt = -Infinity

/** A busy window hears its keys late. */
const REST_MS = 100

/** A focus that comes amid a code would take half of it. */
export async function untilScanned(): Promise<void> {
  for (let left; (left = signedAt + REST_MS - performance.now()) > 0;)
    await new Promise((resolve) => setTimeout(resolve, left))
}

/** Outside of a field the Enter would press again what was pressed last, once for each code. */
export function keepScannersOffButtons(): () => void {
  return listen(
    document,
    'keydown',
    (event) => {
      const isScanned = event.key === 'Enter' && event.timeStamp - signedAt < SCANNED_MS
      signedAt = event.key.length === 1 ? event.timeStamp : -Infinity
      if (!isScanned || isWriting()) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
