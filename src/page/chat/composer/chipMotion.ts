/** Chips make room in a wave that starts at the gap, shoots a little past its goal and settles. */

interface Shift {
  x: number
  y: number
}
interface Wave {
  isDragged: boolean
  /** Places between the chip and the gap. */ distance: number
}

function describeChipMotion(
  { x, y }: Shift,
  { isDragged, distance }: Wave,
): { frames: Keyframe[]; timing: KeyframeAnimationOptions } {
  const travel = Math.hypot(x, y)
  const ratio = Math.min(1, travel / 280)
  const wave = isDragged
    ? { delay: 0, scale: 0.955, depth: -24, overScale: 1.002, overDepth: 2, over: -0.025 }
    : {
        delay: Math.min(24, 4 * distance),
        scale: 0.986 - 0.008 * ratio,
        depth: -8 - 10 * ratio,
        overScale: 1.006 + 0.006 * ratio,
        overDepth: 5,
        over: -0.045,
      }
  const at = (part: number, depth: number, scale: number) =>
    `translate3d(${x * part}px, ${y * part}px, ${depth}px) scale(${scale})`
  return {
    frames: [
      { transform: at(1, wave.depth, wave.scale), easing: 'cubic-bezier(0.2, 0.72, 0.22, 1)' },
      {
        transform: at(wave.over, wave.overDepth, wave.overScale),
        offset: 0.82,
        easing: 'cubic-bezier(0.18, 0.76, 0.2, 1)',
      },
      { transform: 'translate3d(0, 0, 0) scale(1)' },
    ],
    timing: { delay: wave.delay, duration: Math.min(360, 215 + 0.24 * travel), easing: 'linear', fill: 'both' },
  }
}

const prefersStillness = () => matchMedia('(prefers-reduced-motion: reduce)').matches
const chipsOf = (strip: HTMLElement) => [...strip.querySelectorAll<HTMLElement>(':scope > [data-attachment-id]')]

export interface ChipFocus {
  draggedId: string
  /** The gap, as a place in the order shown. */ place: number
}

export function createChipMotion() {
  const running = new Map<HTMLElement, Animation>()
  /** Chips that are still on their way go on from where they are seen. */
  function note(strip: HTMLElement): ReadonlyMap<HTMLElement, DOMRect> {
    return new Map(prefersStillness() ? [] : chipsOf(strip).map((chip) => [chip, chip.getBoundingClientRect()]))
  }
  function cancel(): void {
    for (const animation of running.values()) animation.cancel()
    running.clear()
  }
  function play(strip: HTMLElement, before: ReadonlyMap<HTMLElement, DOMRect>, focus: ChipFocus): void {
    if (!strip.isConnected || prefersStillness()) return
    for (const [index, chip] of chipsOf(strip).entries()) {
      const from = before.get(chip)
      if (!from) continue
      const to = chip.getBoundingClientRect()
      const shift = { x: from.left - to.left, y: from.top - to.top }
      if (Math.hypot(shift.x, shift.y) < 0.5) continue
      const place = chip.style.order === '' ? index : Number(chip.style.order)
      const { frames, timing } = describeChipMotion(shift, {
        isDragged: chip.dataset.attachmentId === focus.draggedId,
        distance: Math.abs(place - focus.place),
      })
      const animation = chip.animate(frames, timing)
      running.set(chip, animation)
      animation.addEventListener('finish', () => {
        if (running.get(chip) !== animation) return
        running.delete(chip)
        animation.cancel()
      })
    }
  }
  return { note, cancel, play }
}
