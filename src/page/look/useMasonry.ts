import { onScopeDispose, watch, type ShallowRef } from 'vue'
import { measureGrid, placeCards, type GridWish } from './masonry.ts'

/** Beyond what browsers paint ahead. */
const FAR = 6000

/**
 * Keeps the children of `grid` in columns, whatever heights they have and get. It moves them by itself: a drawing of the screen
 * would look at every card, and pictures load one after the other. Their styles take `--card-width`, and `data-placed`: "first"
 * where a card has come, "again" while people can see it go on to another place.
 * Cards that are `data-far` keep their heights with `content-visibility: auto`, too. None becomes so near the window: one that begins
 * to skip what it holds while it is painted stays without its words.
 */
export function useMasonry(
  grid: Readonly<ShallowRef<HTMLElement | null>>,
  cards: () => readonly unknown[],
  wish: () => GridWish,
): void {
  const heights = new WeakMap<Element, number>()
  const taken = new WeakMap<Element, { x: number; y: number }>()
  let width = 0

  function arrange(): void {
    const wall = grid.value
    if (!wall || !width) return
    const metrics = measureGrid(width, wish())
    const { top } = wall.getBoundingClientRect()
    /** Hundreds of slides that nobody sees would hold up the one page that is being scrolled. */
    const isInSight = (y: number, height: number) => top + y < window.innerHeight && top + y + height > 0
    // Heights that belong to another width are told before the frame is drawn.
    const cardWidth = `${metrics.cardWidth}px`
    const isMeasured = wall.style.getPropertyValue('--card-width') === cardWidth
    wall.style.setProperty('--card-width', cardWidth)
    const elements = [...wall.children] as HTMLElement[]
    const { places, height } = placeCards(
      elements.map((element) => heights.get(element) ?? 0),
      metrics,
    )
    // Not as its height: that is watched for the width, and would call for itself.
    wall.style.paddingTop = `${Math.ceil(height)}px`
    for (const [at, element] of elements.entries()) {
      const [place, before] = [places[at]!, taken.get(element)]
      if (!isMeasured) element.removeAttribute('data-far')
      else if (Math.abs(top + place.y) > FAR) element.toggleAttribute('data-far', true)
      if (before && before.x === place.x && before.y === place.y) continue
      const isSeen = before && [before, place].some(({ y }) => isInSight(y, heights.get(element) ?? 0))
      element.dataset.placed = isSeen ? 'again' : 'first'
      element.style.transform = `translate(${place.x.toFixed(2)}px, ${place.y.toFixed(2)}px)`
      taken.set(element, place)
    }
  }
  // Once for each frame, before it is drawn, and for each new card.
  const sizes = new ResizeObserver((changed) => {
    for (const { target, contentRect, borderBoxSize } of changed) {
      if (target === grid.value) {
        width = contentRect.width
        continue
      }
      const { blockSize } = borderBoxSize[0]!
      heights.set(target, blockSize)
      ;(target as HTMLElement).style.containIntrinsicBlockSize = `${blockSize}px`
    }
    arrange()
  })

  let observed = new Set<Element>()
  watch(
    [grid, cards, wish],
    () => {
      const present = new Set<Element>(grid.value ? [grid.value, ...grid.value.children] : [])
      const isGrown = [...present].some((element) => !observed.has(element))
      for (const element of observed) if (!present.has(element)) sizes.unobserve(element)
      for (const element of present) if (!observed.has(element)) sizes.observe(element)
      observed = present
      if (!isGrown) arrange()
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => sizes.disconnect())
}
