import { openDialog } from '../look/openDialog.ts'
import type { MarketCase } from './caseApi.ts'
import type { CaseFormBeginning } from './form/caseForm.ts'

let shown = new AbortController()

/**
 * Shows a case over whatever is on the screen: an item of any of the lists, or no more than `{ id }`. One at a time: the one
 * that was open goes. `tellChange` hears of the case as it is after the user liked it, kept it or wrote under it.
 */
export function openCaseDetail(
  item: MarketCase,
  {
    tellChange,
    signal = new AbortController().signal,
  }: { tellChange?: (item: MarketCase) => void; signal?: AbortSignal } = {},
): void {
  shown.abort()
  shown = new AbortController()
  void openDialog(
    () => import('./detail/CaseDetailDialog.vue'),
    { item, ...(tellChange && { tellChange }) },
    AbortSignal.any([shown.signal, signal]),
  )
}

/**
 * The form in which a case is published, or with `edited` sent again. Each opening has a form of its own, and nothing reaches
 * it once it is closed; `signal` takes it off the screen. True once the case went out for review.
 */
export async function openCaseForm(begun: CaseFormBeginning = {}, signal?: AbortSignal): Promise<boolean> {
  // What comes later can fail before there is a form to hear of it.
  void Promise.allSettled([begun.comingLink, begun.comingAgentId])
  return (await openDialog(() => import('./form/CaseFormDrawer.vue'), begun, signal)) === true
}
