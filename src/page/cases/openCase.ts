import { openDialog } from '../look/openDialog.ts'
import type { MarketCase } from './caseApi.ts'

let shown = new AbortController()

/**
 * Shows a case over whatever is on the screen: an item of any of the lists, or no more than `{ id }`. One at a time: the one
 * that was open goes. `tellChange` hears of the case as it is after the user liked it, kept it or wrote under it.
 */
export function openCaseDetail(item: MarketCase, tellChange?: (item: MarketCase) => void): void {
  closeCaseDetail()
  shown = new AbortController()
  void openDialog(() => import('./detail/CaseDetailDialog.vue'), { item, tellChange }, shown.signal)
}
export const closeCaseDetail = (): void => shown.abort()
