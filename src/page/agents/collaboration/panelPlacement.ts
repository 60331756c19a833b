/**
 * Where the panel floats: in the upper right corner of the conversation, beside what the user asked last, until the user puts it
 * elsewhere. It never leaves the conversation.
 */
import { nextTick, onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import type { Ref } from 'vue'
import { oncePerFrame } from '../../look/frames.ts'
import { listen } from '../../look/listen.ts'

const PANEL_EDGE_INSET = 12
const DRAG_THRESHOLD = 4
/** Its head and one task. */
const LEAST_HEIGHT = 184
/** A conversation that moves on is left to itself. */
const REST_MS = 400
/** Smaller moves are the browser's rounding. */
const TOLERANCE = 0.5

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>
type Size = Pick<DOMRect, 'width' | 'height'>
type Position = { left: number; top: number }

export const resolveCollaborationPanelAvailableSize = ({ left, top, right, bottom }: Box) => ({
  maxWidth: Math.max(1, right - left - 2 * PANEL_EDGE_INSET),
  maxHeight: Math.max(1, bottom - top - 2 * PANEL_EDGE_INSET),
})

/** A panel that is larger than its room keeps to the upper left. */
export function clampCollaborationPanelPosition({ left, top }: Position, box: Box, { width, height }: Size): Position {
  const lowest = { left: box.left + PANEL_EDGE_INSET, top: box.top + PANEL_EDGE_INSET }
  return {
    left: Math.max(lowest.left, Math.min(left, box.right - PANEL_EDGE_INSET - width)),
    top: Math.max(lowest.top, Math.min(top, box.bottom - PANEL_EDGE_INSET - height)),
  }
}
export const resolveCollaborationPanelDefaultPosition = (box: Box, size: Size): Position =>
  clampCollaborationPanelPosition({ left: Infinity, top: -Infinity }, box, size)

/** The part of the conversation above the question, else below it, in which the panel leaves that free. */
export function resolveCollaborationPanelRoom(box: Box, question: Box | undefined, width: number): Box {
  const isBeside =
    !question ||
    question.right <= box.right - 2 * PANEL_EDGE_INSET - width ||
    question.bottom <= box.top ||
    question.top >= box.bottom
  if (isBeside) return box
  const fits = (room: Box) => resolveCollaborationPanelAvailableSize(room).maxHeight >= LEAST_HEIGHT
  return (
    [
      { ...box, bottom: question.top },
      { ...box, top: question.bottom },
    ].find(fits) ?? box
  )
}

interface Drag {
  pointerId: number
  /** Pointer and panel when the press began. */
  from: Position
  corner: Position
  size: Size
  box: Box
  hasMoved: boolean
  next: Position | undefined
  end: AbortController
}

export function usePanelPlacement(card: Readonly<Ref<HTMLElement | null>>) {
  const panelPosition = shallowRef<Position>({ left: 0, top: 0 })
  const panelAvailableSize = shallowRef({ maxWidth: 382, maxHeight: 640 })
  const panelPositionReady = ref(false)
  const panelDragging = ref(false)
  let isPlacedByHand = false
  let swallowsClick = false
  let boundary: Element | null = null
  let drag: Drag | undefined

  const boundarySizes = new ResizeObserver(() => schedulePanelLayout())
  const cardSize = new ResizeObserver(() => schedulePanelLayout())

  /** In a narrow window an open file covers the conversation, which keeps its size. */
  function readBoundary(): DOMRect | undefined {
    const box =
      boundary && getComputedStyle(boundary).visibility === 'visible' ? boundary.getBoundingClientRect() : undefined
    return box && box.width > 0 && box.height > 0 ? box : undefined
  }
  function readRoom(box: DOMRect): Box {
    const question = [...boundary!.querySelectorAll('.q-turn')].at(-1)?.getBoundingClientRect()
    const { left, top, right, bottom } = box
    return isPlacedByHand
      ? box
      : resolveCollaborationPanelRoom({ left, top, right, bottom }, question, card.value?.offsetWidth ?? 0)
  }
  function moveTo(next: Position): void {
    const { left, top } = panelPosition.value
    if (Math.abs(next.left - left) >= TOLERANCE || Math.abs(next.top - top) >= TOLERANCE) panelPosition.value = next
  }

  /** First its largest size, and a frame later, when that has taken effect, its place. */
  const schedulePanelLayout = oncePerFrame(() => {
    const found = document.querySelector('[data-agent-collaboration-boundary]')
    if (found !== boundary) {
      boundarySizes.disconnect()
      boundary = found
      if (found) boundarySizes.observe(found)
    }
    const box = readBoundary()
    if (!box || !card.value) return void (panelPositionReady.value = false)
    const size = resolveCollaborationPanelAvailableSize(readRoom(box))
    if (size.maxWidth !== panelAvailableSize.value.maxWidth || size.maxHeight !== panelAvailableSize.value.maxHeight)
      panelAvailableSize.value = size
    place()
  })
  const place = oncePerFrame(() => {
    const box = readBoundary()
    const size = card.value?.getBoundingClientRect()
    if (!box || !size) return void (panelPositionReady.value = false)
    const wished = isPlacedByHand
      ? clampCollaborationPanelPosition(panelPosition.value, box, size)
      : resolveCollaborationPanelDefaultPosition(readRoom(box), size)
    if (!drag) moveTo(wished)
    panelPositionReady.value = true
  })

  function startPanelDrag({ button, pointerId, clientX, clientY, currentTarget }: PointerEvent): void {
    const box = readBoundary()
    const size = card.value?.getBoundingClientRect()
    if (button !== 0 || drag || !box || !size) return
    const end = new AbortController()
    const [from, corner] = [
      { left: clientX, top: clientY },
      { left: size.left, top: size.top },
    ]
    drag = { pointerId, from, corner, size, box, hasMoved: false, next: undefined, end }
    panelDragging.value = true
    ;(currentTarget as Element).setPointerCapture(pointerId)
    addEventListener('pointermove', handlePanelDragMove, { passive: false, signal: end.signal })
    for (const event of ['pointerup', 'pointercancel'] as const)
      addEventListener(event, finishPanelDrag, { signal: end.signal })
    addEventListener('blur', cancelPanelDrag, { signal: end.signal })
  }

  function handlePanelDragMove(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointerId) return
    const { from, corner, box, size } = drag
    const [x, y] = [event.clientX - from.left, event.clientY - from.top]
    drag.hasMoved ||= Math.hypot(x, y) >= DRAG_THRESHOLD
    if (!drag.hasMoved) return
    event.preventDefault()
    drag.next = clampCollaborationPanelPosition({ left: corner.left + x, top: corner.top + y }, box, size)
    followDrag()
  }
  const followDrag = oncePerFrame(() => {
    if (drag?.next) moveTo(drag.next)
  })

  function cancelPanelDrag(): void {
    if (!drag) return
    followDrag.cancel()
    if (drag.next) moveTo(drag.next)
    drag.end.abort()
    drag = undefined
    panelDragging.value = false
  }
  function finishPanelDrag({ pointerId }: PointerEvent): void {
    if (pointerId !== drag?.pointerId) return
    const { hasMoved } = drag
    cancelPanelDrag()
    if (!hasMoved) return
    isPlacedByHand = true
    // The click that ends this press follows at once.
    swallowsClick = true
    setTimeout(() => {
      swallowsClick = false
    })
  }

  listen(window, 'resize', () => schedulePanelLayout())
  let rest: ReturnType<typeof setTimeout> | undefined
  listen(
    document,
    'scroll',
    ({ target }) => {
      if (target !== boundary) return
      clearTimeout(rest)
      rest = setTimeout(schedulePanelLayout, REST_MS)
    },
    { capture: true, passive: true },
  )
  onMounted(() => {
    if (card.value) cardSize.observe(card.value)
    void nextTick(schedulePanelLayout)
  })
  onBeforeUnmount(() => {
    cancelPanelDrag()
    clearTimeout(rest)
    schedulePanelLayout.cancel()
    place.cancel()
    boundarySizes.disconnect()
    cardSize.disconnect()
  })

  return {
    panelPosition,
    panelAvailableSize,
    panelPositionReady,
    panelDragging,
    schedulePanelLayout,
    startPanelDrag,
    /** True once for the click that ends a drag. */
    takeSwallowedClick(): boolean {
      const isSwallowed = swallowsClick
      swallowsClick = false
      return isSwallowed
    },
  }
}
