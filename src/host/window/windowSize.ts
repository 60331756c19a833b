import type { Size } from '#shell/index.ts'

const CONSOLE_WINDOW_WIDTH = 1480
const CONSOLE_WINDOW_HEIGHT = 800
const CONSOLE_WINDOW_SCREEN_WIDTH_PADDING = 20
const LEAST_MINIMUM_WIDTH = 1024

type SizeValues = {
  height: number
  minWidth: number
  minHeight: number
  frameReserve: number
  verticalMargin: number
  leastHeight: number
  minHeightMargin: number
}
const WINDOWS: SizeValues = {
  height: 880,
  minWidth: 1200,
  minHeight: 760,
  frameReserve: 110,
  verticalMargin: 36,
  leastHeight: 680,
  minHeightMargin: 80,
}
const OTHERS: SizeValues = {
  height: 800,
  minWidth: 1200,
  minHeight: 650,
  frameReserve: 60,
  verticalMargin: 20,
  leastHeight: 600,
  minHeightMargin: 100,
}

export type ConsoleSize = Size & { minWidth: number; minHeight: number }

/** The largest size that the client takes on a display, and the smallest that it allows there. */
export function getOptimalWindowSize(workArea: Size, platform: string): ConsoleSize {
  const base = platform === 'win32' ? WINDOWS : OTHERS
  const areaWidth = workArea.width || CONSOLE_WINDOW_WIDTH
  const areaHeight = workArea.height || CONSOLE_WINDOW_HEIGHT
  const size = { width: CONSOLE_WINDOW_WIDTH, height: base.height, minWidth: base.minWidth, minHeight: base.minHeight }
  if (areaHeight < base.height + base.frameReserve) {
    const height = Math.max(base.leastHeight, areaHeight - base.frameReserve)
    const ratio = height / base.height
    size.width = Math.floor(CONSOLE_WINDOW_WIDTH * ratio)
    size.height = height
    size.minWidth = Math.max(LEAST_MINIMUM_WIDTH, Math.floor(base.minWidth * ratio))
    size.minHeight = Math.max(base.leastHeight, height - base.minHeightMargin)
  }
  const largestWidth = Math.max(1, areaWidth - CONSOLE_WINDOW_SCREEN_WIDTH_PADDING)
  const largestHeight = Math.max(1, areaHeight - base.verticalMargin)
  return {
    width: Math.min(size.width, largestWidth),
    height: Math.min(size.height, largestHeight),
    minWidth: Math.min(size.minWidth, largestWidth),
    minHeight: Math.min(size.minHeight, largestHeight),
  }
}

function clampWindowDimension(value: number, minValue: number, maxValue: number): number {
  if (!Number.isFinite(value)) return minValue
  if (!Number.isFinite(minValue) || !Number.isFinite(maxValue)) return value
  return maxValue < minValue ? maxValue : Math.min(maxValue, Math.max(minValue, value))
}

/** What a page's wish for another size comes to. A wish of 0 keeps the current size, within the same bounds. */
export function resolveManagedWindowResize(wish: Size, current: Size, console: ConsoleSize): ConsoleSize {
  const minWidth = Math.min(console.minWidth, console.width)
  const minHeight = Math.min(console.minHeight, console.height)
  return {
    width: clampWindowDimension(Number(wish.width) || current.width, minWidth, console.width),
    height: clampWindowDimension(Number(wish.height) || current.height, minHeight, console.height),
    minWidth,
    minHeight,
  }
}
