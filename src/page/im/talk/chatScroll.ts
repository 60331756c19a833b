import { onActivated, onScopeDispose, watch, type Ref } from 'vue'
import { useFollowEnd } from '../../look/followEnd.ts'

/**
 * The end of a conversation stays in sight while it grows. Whoever has scrolled up keeps what they are reading where it is,
 * whatever comes in above it: older messages, or a picture that is late.
 */
export function useChatScroll(scroller: Readonly<Ref<HTMLElement | null>>, content: Readonly<Ref<HTMLElement | null>>) {
  const end = useFollowEnd(scroller, content)
  let held: { row: Element; top: number } | undefined

  const topOf = (row: Element) => row.getBoundingClientRect().top - scroller.value!.getBoundingClientRect().top
  function keepPlace(): void {
    if (!scroller.value?.clientHeight) return
    if (end.isFollowing.value) end.goToEnd()
    else if (held?.row.isConnected) scroller.value.scrollTop += topOf(held.row) - held.top
  }
  // The place for it grows and shrinks, too: with what is written below, and with what is said above.
  const growth = new ResizeObserver(keepPlace)
  watch([scroller, content], (elements) => { for (const element of elements) if (element) growth.observe(element) })
  onScopeDispose(() => growth.disconnect())
  // While the screen was away, the browser has forgotten where it stood.
  onActivated(keepPlace)

  return {
    goToEnd: end.goToEnd,
    noteScroll(): void {
      end.noteScroll()
      const rows = [...content.value?.children ?? []]
      const row = rows.find((each) => topOf(each) >= 0) ?? rows.at(-1)
      held = row && { row, top: topOf(row) }
    },
  }
}
