const POINTS_WAN_UNIT = 10_000
const POINTS_WAN_DISPLAY_THRESHOLD = 1_000_000
const PLAIN_DECIMAL = /^\+?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i

/** A whole number of points, never more than there are; 0 for anything that is no number. */
export function normalizePointsValue(value: unknown): number {
  const points = Math.floor(Number(value ?? 0))
  return Number.isFinite(points) ? points : 0
}

/** "12680", and from a million on in ten-thousands, cut to two decimals: "104.85w". */
export function formatPointsCompactDisplay(value: unknown): string {
  const points = normalizePointsValue(value)
  if (points < POINTS_WAN_DISPLAY_THRESHOLD) return String(points)
  // Cut in whole hundredths: dividing first would lose one of them to rounding now and then.
  return `${(Math.floor(points / (POINTS_WAN_UNIT / 100)) / 100).toFixed(2)}w`
}

/** Every digit; empty when there is no number. */
export function formatPointsFullDisplay(value: unknown): string {
  if (value == null || value === '' || !Number.isFinite(Number(value))) return ''
  return String(normalizePointsValue(value))
}

/** The figure of points about to expire; null when the server gave none. */
export function readExpiringPoints(value: unknown): number | null {
  const points = typeof value === 'string' && PLAIN_DECIMAL.test(value.trim()) ? Number(value) : value
  return typeof points === 'number' && Number.isFinite(points) && points >= 0 ? points : null
}

export function formatExpiringPointsNotice(value: unknown): string {
  const points = readExpiringPoints(value)
  if (!points) return ''
  return points < 1 ? '7 天内到期不足 1 积分' : `7 天内到期 ${formatPointsCompactDisplay(points)} 积分`
}

export const formatBalanceAfterPointsDisplay = (value: unknown): string => formatPointsFullDisplay(value) || '--'
