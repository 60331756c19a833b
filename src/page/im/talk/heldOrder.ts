import { computed, onScopeDispose, shallowRef } from 'vue'

/** Whoever looks for a name longer than that without moving the pointer is not about to press. */
const REST_MS = 5_000

/**
 * A list whose rows change places by themselves, and in which people aim at one: as long as the pointer moves over it, its order
 * stands still, or what is written would go to whoever came under the pointer. New rows wait at the end.
 */
export function useHeldOrder<Row>(readRows: () => readonly Row[]) {
  const held = shallowRef<readonly Row[]>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const rows = computed(() => {
    const now = readRows()
    if (!held.value) return now
    const [listed, known] = [new Set(now), new Set(held.value)]
    return [...held.value.filter((row) => listed.has(row)), ...now.filter((row) => !known.has(row))]
  })
  function release(): void {
    clearTimeout(timer)
    held.value = undefined
  }
  onScopeDispose(release)
  return {
    rows,
    release,
    hold(): void {
      held.value ??= rows.value
      clearTimeout(timer)
      timer = setTimeout(release, REST_MS)
    },
  }
}
