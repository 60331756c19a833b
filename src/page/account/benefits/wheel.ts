import { readList } from '#shared/values.ts'

/** The wheel of the daily check-in: one segment for each prize, the first one clockwise from the top. */

export const DEFAULT_CHECK_IN_REWARD_OPTIONS: readonly number[] = Object.freeze([50, 100, 150, 200, 250, 300, 500])

/** From which colour to which a segment runs; with more prizes they come again. */
const TONES = [
  ['#ffd164', '#f3a52c'],
  ['#ff9878', '#ee6d55'],
  ['#f57da6', '#db4f82'],
  ['#b28af4', '#875fd5'],
  ['#7298f0', '#4f76d3'],
  ['#51bfcd', '#2d9fab'],
  ['#68cd94', '#3caf72'],
] as const

/** The prizes in the order in which the service has them. Fewer than two make no wheel. */
export function normalizeCheckInRewardOptions(value: unknown): readonly number[] {
  const prizes = readList(value)
    .map((prize) => Math.round(Number(prize)))
    .filter((prize) => Number.isFinite(prize) && prize > 0)
  const different = [...new Set(prizes)]
  return different.length > 1 ? different : DEFAULT_CHECK_IN_REWARD_OPTIONS
}

/** A prize that the wheel lacks gets its segment, and all stand in their order then. */
export const withPrize = (prizes: readonly number[], prize: number): readonly number[] =>
  prize <= 0 || prizes.includes(prize) ? prizes : [...prizes, prize].sort((one, other) => one - other)

export function buildWheelGradient(count: number): string {
  const angle = 360 / count
  const at = (degrees: number) => `${degrees.toFixed(4)}deg`
  const segments = Array.from({ length: count }, (_, index) => {
    const [from, to] = TONES[index % TONES.length]!
    return `${from} ${at(index * angle)}, ${to} ${at((index + 1) * angle)}`
  })
  return `conic-gradient(${segments.join(', ')})`
}

/** How far a segment's middle stands from the top, clockwise. */
export const middleOf = (index: number, count: number): number => ((index + 0.5) * 360) / count

const withinOneTurn = (degrees: number): number => ((degrees % 360) + 360) % 360

/** How far the wheel has yet to turn until a segment stands under the pointer: less than once around. */
export const degreesTo = (index: number, count: number, rotation: number): number =>
  withinOneTurn(-middleOf(index, count) - rotation)
