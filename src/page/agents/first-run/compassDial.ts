/** The dial on which a new user turns to a face: faces travel on an arc, and the one on its right-hand axis is chosen. */
import { computed, ref, type Ref } from 'vue'
import { useTween } from '../../look/tween.ts'

const SECOND_OUTER_RING_RATIO = 0.37
const LEAST_ORBIT_RADIUS = 186
const ORBIT_OUTWARD_OFFSET = 20
const ORBIT_MAX_ANGLE = (128 * Math.PI) / 180
/** Steps between the chosen face and the last one that is drawn, at an end of the arc. */
const VISIBLE_RANGE = 8.8
const ACTIVE_WITHIN = 0.55
const WHEEL_PAUSE_MS = 90
const SPIN_STEP_DEGREES = 14
const FIRST_SPIN_DEGREES = -12
const SPIN_MS = 820

const easeOut = (share: number) => 1 - (1 - share) ** 4
const wrap = (value: number, count: number) => (count > 0 ? ((value % count) + count) % count : 0)
/** The short way round. Half the ring keeps the way that it was asked for. */
const shorten = (steps: number, count: number) =>
  steps > count / 2 ? steps - count : steps < -count / 2 ? steps + count : steps

export const shortestLoopDelta = (from: number, to: number, count: number): number =>
  shorten(wrap(to, count) - wrap(from, count), count)

export function resolveDialSize(viewportWidth: number): number {
  if (viewportWidth > 0 && viewportWidth <= 1180) return viewportWidth <= 820 ? 540 : 660
  return viewportWidth > 0 ? Math.min(Math.max(0.46 * viewportWidth, 620), 820) : 760
}

export const resolveOrbitRadius = (dialSize: number): number =>
  Math.max(LEAST_ORBIT_RADIUS, SECOND_OUTER_RING_RATIO * dialSize) + ORBIT_OUTWARD_OFFSET

export interface DialPlace {
  index: number
  x: number
  y: number
  scale: number
  opacity: number
  layer: number
  isActive: boolean
}

/** Who is drawn, from the top of the arc to its foot. Places are counted from the dial's centre. */
export function placeOptions(count: number, position: number, dialSize: number): DialPlace[] {
  const radius = resolveOrbitRadius(dialSize)
  return Array.from({ length: count }, (_, index) => ({ index, offset: shorten(index - wrap(position, count), count) }))
    .filter(({ offset }) => Math.abs(offset) <= VISIBLE_RANGE)
    .toSorted((one, other) => one.offset - other.offset)
    .map(({ index, offset }) => {
      const way = offset / VISIBLE_RANGE
      const far = Math.abs(way)
      return {
        index,
        x: Math.round(Math.cos(ORBIT_MAX_ANGLE * way) * radius),
        y: Math.round(Math.sin(ORBIT_MAX_ANGLE * way) * radius),
        scale: 1 - 0.14 * far,
        opacity: 0.98 - 0.24 * far,
        layer: 30 - Math.round(8 * far),
        isActive: Math.abs(offset) < ACTIVE_WITHIN,
      }
    })
}

export function useCompassDial(count: Readonly<Ref<number>>, onChosen: (index: number) => void) {
  const selectedIndex = ref(0)
  const position = ref(0)
  const spin = ref(0)
  /** Never wrapped: quick steps add up. */
  let target = 0
  let lastWheelAt = -Infinity
  const orbit = useTween()
  const face = useTween()

  function moveTo(index: number): void {
    const next = wrap(index, count.value)
    const steps = count.value > 0 ? shortestLoopDelta(Math.round(target), next, count.value) : 0
    if (steps === 0) return
    target += steps
    selectedIndex.value = next
    onChosen(next)
    orbit.run({
      from: position.value,
      to: target,
      ms: 740 + 80 * Math.min(Math.abs(steps), 3),
      ease: easeOut,
      onStep: (value) => {
        position.value = value
      },
    })
    face.run({
      from: spin.value,
      to: spin.value - SPIN_STEP_DEGREES * steps,
      ms: SPIN_MS,
      ease: easeOut,
      onStep: (value) => {
        spin.value = value
      },
    })
  }

  return {
    selectedIndex,
    position,
    spin,
    moveTo,
    previewIndex: computed(() => wrap(Math.round(position.value), count.value)),
    /** Without a way there, as when the faces have just arrived. */
    placeAt(index: number) {
      orbit.stop()
      face.stop()
      selectedIndex.value = target = position.value = wrap(index, Math.max(count.value, 1))
      spin.value = FIRST_SPIN_DEGREES * selectedIndex.value
    },
    turnWheel({ deltaY, timeStamp }: Pick<WheelEvent, 'deltaY' | 'timeStamp'>) {
      if (count.value === 0 || timeStamp - lastWheelAt < WHEEL_PAUSE_MS) return
      lastWheelAt = timeStamp
      moveTo(selectedIndex.value + (deltaY > 0 ? 1 : -1))
    },
  }
}
