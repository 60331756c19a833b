import type { Directive } from 'vue'

/**
 * Arrow keys for rows, menus, tabs and pills: the group is one stop of the Tab key, and arrows, Home and End walk inside
 * it. `v-roving` on the group; its items are buttons, links and whatever has `data-roving`.
 */
const ITEMS = 'button:not(:disabled), a[href], [data-roving]'
const CHOSEN = '[aria-current]:not([aria-current="false"]), [aria-selected="true"], [aria-checked="true"]'
const STEPS: Record<string, number> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }

const itemsOf = (group: HTMLElement) =>
  [...group.querySelectorAll<HTMLElement>(ITEMS)].filter((item) => !item.closest('[data-own-keys], [inert], [hidden]'))

/** The Tab key comes to the item that had the focus, else to the chosen one, else to the first. For who hides items past Vue, too. */
export function offerOneStop(group: HTMLElement): void {
  const items = itemsOf(group)
  const stop =
    items.find((item) => item === document.activeElement) ?? items.find((item) => item.matches(CHOSEN)) ?? items[0]
  for (const item of items) {
    const tabIndex = item === stop ? 0 : -1
    if (item.tabIndex !== tabIndex) item.tabIndex = tabIndex
  }
}

function walk(event: KeyboardEvent): void {
  const group = event.currentTarget as HTMLElement
  if (event.isComposing || event.altKey || event.ctrlKey || event.metaKey) return
  if ((event.target as HTMLElement).matches('input, textarea, select, [contenteditable="true"]')) return
  const items = itemsOf(group)
  const at = items.indexOf(event.target as HTMLElement)
  const step = STEPS[event.key]
  const next =
    event.key === 'Home'
      ? items[0]
      : event.key === 'End'
        ? items.at(-1)
        : step && at >= 0
          ? items[(at + step + items.length) % items.length]
          : undefined
  if (!next) return
  event.preventDefault()
  next.focus()
  offerOneStop(group)
}

export const vRoving: Directive<HTMLElement> = {
  mounted(group) {
    group.addEventListener('keydown', walk)
    group.addEventListener('focusin', () => offerOneStop(group))
    offerOneStop(group)
  },
  updated: offerOneStop,
}
