/** From the left to the right, or from the bottom up. */
export interface Span {
  start: number
  end: number
}

/** In heights of the letters. */
export const LEAST_OVERLAP = 0.2

export const coverAll = (spans: readonly Span[]): Span => ({
  start: Math.min(...spans.map(({ start }) => start)),
  end: Math.max(...spans.map(({ end }) => end)),
})
export const meet = (one: Span, other: Span, size: number) =>
  Math.min(one.end, other.end) - Math.max(one.start, other.start) > LEAST_OVERLAP * size
