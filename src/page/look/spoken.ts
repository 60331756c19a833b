import { onScopeDispose, shallowRef } from 'vue'

/** Then the words would only be read twice, here and where they stand; and the same words are news again. */
const HEARD_MS = 5000

/** What is said to those who listen to the screen: `<div class="q-heard" aria-live="polite">` with a `<p>` for each of `lines`. */
export function useSpoken() {
  const lines = shallowRef<readonly { id: number; text: string }[]>([])
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let id = 0
  function after(milliseconds: number, act: () => void): void {
    const timer = setTimeout(() => {
      timers.delete(timer)
      act()
    }, milliseconds)
    timers.add(timer)
  }
  function forget(): void {
    for (const timer of timers) clearTimeout(timer)
    timers.clear()
    lines.value = []
  }
  onScopeDispose(forget)

  function say(text: string): void {
    const line = { id: ++id, text }
    lines.value = [...lines.value, line]
    after(HEARD_MS, () => {
      lines.value = lines.value.filter((each) => each !== line)
    })
  }
  return { lines, say, sayAfter: (milliseconds: number, text: string) => after(milliseconds, () => say(text)), forget }
}
