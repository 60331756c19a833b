/** The way of a reward from where it was won to the balance: a curve above both, in frames that the browser plays by itself. */

export interface Point {
  x: number
  y: number
}

const FRAMES = 28

export function centreOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + height / 2 }
}

/** From 0 to 1, slowly at both ends. */
function smooth(share: number): number {
  const within = Math.min(1, Math.max(0, share))
  return within * within * (3 - 2 * within)
}

export function buildFlight(from: Point, to: Point): Keyframe[] {
  const across = Math.abs(to.x - from.x)
  const down = Math.abs(to.y - from.y)
  const first = { x: from.x - Math.min(160, 0.2 * across), y: from.y - Math.min(128, Math.max(74, 0.18 * down)) }
  const second = { x: to.x + Math.min(210, 0.28 * across), y: to.y - Math.min(156, Math.max(92, 0.22 * down)) }

  return Array.from({ length: FRAMES }, (_, frame) => {
    const time = frame / (FRAMES - 1)
    const way = smooth(time)
    const rest = 1 - way
    const on = (axis: 'x' | 'y') =>
      rest ** 3 * from[axis] +
      3 * rest ** 2 * way * first[axis] +
      3 * rest * way ** 2 * second[axis] +
      way ** 3 * to[axis]
    const leaving = smooth((time - 0.84) / 0.16)
    const scale = time <= 0.18 ? 0.72 + 0.28 * smooth(time / 0.18) : 1 - 0.68 * smooth((time - 0.18) / 0.82)
    const turn = 6 * way - 4 * Math.sin(Math.PI * time)
    const blur = time < 0.08 ? 0.8 * (1 - time / 0.08) : 1.2 * leaving
    return {
      offset: time,
      opacity: smooth(time / 0.12) * (1 - leaving),
      transform: `translate(${on('x')}px, ${on('y')}px) translate(-50%, -50%) scale(${scale}) rotate(${turn}deg)`,
      filter: `blur(${blur.toFixed(2)}px)`,
    }
  })
}
