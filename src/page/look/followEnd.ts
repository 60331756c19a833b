import { onScopeDispose, ref, watch } from 'vue'
import type { Ref } from 'vue'

const NEAR_END = 64

/** Keeps the end of a growing conversation in sight, unless the user scrolled up. */
export function useFollowEnd(scroller: Readonly<Ref<HTMLElement | null>>, content: Readonly<Ref<HTMLElement | null>>) {
  const isFollowing = ref(true)
  let lastTop = 0
  const follow = () => {
    if (isFollowing.value) scroller.value?.scrollTo({ top: scroller.value.scrollHeight })
  }
  const growth = new ResizeObserver(follow)
  watch(content, (element) => {
    growth.disconnect()
    if (element) growth.observe(element)
  })
  onScopeDispose(() => growth.disconnect())

  function noteScroll(): void {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = scroller.value ?? {}
    // By the time the event comes, the content may have grown again: only a way up is the user's.
    if (scrollHeight - scrollTop - clientHeight < NEAR_END) isFollowing.value = true
    else if (scrollTop < lastTop) isFollowing.value = false
    lastTop = scrollTop
  }
  function goToEnd(): void {
    isFollowing.value = true
    follow()
  }
  return { isFollowing, noteScroll, goToEnd }
}
