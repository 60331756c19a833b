/** Cards of one width and their own heights, in columns: each goes under the shortest one. */

export interface GridWish {
  columnCount: number
  minColumnWidth: number
  gap: number
}
export interface GridMetrics {
  columns: number
  cardWidth: number
  gap: number
}

/** Fewer columns than wished where they would become too narrow. */
export function measureGrid(width: number, { columnCount, minColumnWidth, gap }: GridWish): GridMetrics {
  const columns = Math.max(1, Math.min(columnCount, Math.floor((width + gap) / (minColumnWidth + gap))))
  return { columns, cardWidth: (width - gap * (columns - 1)) / columns, gap }
}

/** So low is only a card whose picture is still to come. */
const LOWEST_CARD = 32
const EXPECTED_RATIO = 0.72
/** Columns that differ by less are as good as equal; the left one is taken. */
const TIE = 0.5

export function placeCards(
  heights: readonly number[],
  { columns, cardWidth, gap }: GridMetrics,
): { places: { x: number; y: number }[]; height: number } {
  const ends = Array.from({ length: columns }, () => 0)
  const places = heights.map((measured) => {
    const column = ends.reduce((shortest, end, at) => (end < ends[shortest]! - TIE ? at : shortest), 0)
    const place = { x: column * (cardWidth + gap), y: ends[column]! }
    ends[column]! += (measured > LOWEST_CARD ? measured : Math.round(cardWidth * EXPECTED_RATIO)) + gap
    return place
  })
  return { places, height: Math.max(0, Math.max(...ends) - gap) }
}
