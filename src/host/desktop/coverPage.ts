import type { Size } from '#shell/index.ts'
import { readNumber, readRecord } from '#shared/values.ts'

/** What a capture does inside the page, and how large the picture of that page becomes. */

export const hideScrollBars =
  'html, body, * { scrollbar-width: none !important } ::-webkit-scrollbar { display: none !important }'

/** Many pages load a part only when somebody scrolls to it. So this scrolls down once, and waits for fonts and pictures. */
export const VISIT_WHOLE_PAGE = `(async () => {
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  const heightOfPage = () => Math.max(...[document.scrollingElement, document.documentElement, document.body].map((element) => element?.scrollHeight ?? 0), innerHeight)
  const view = Math.max(1, innerHeight || 900)
  const step = Math.floor(Math.max(480, view * 0.8))
  const lowest = () => Math.min(100000, heightOfPage() - view)
  for (let steps = 0, top = 0; steps < 120 && top < lowest(); steps++) {
    top = Math.min(top + step, lowest())
    scrollTo({ top, behavior: 'instant' })
    await pause(80)
  }
  await pause(220)
  scrollTo({ top: 0, behavior: 'instant' })
  const pictures = [...document.images].filter((image) => !image.complete).map((image) => new Promise((resolve) => {
    image.addEventListener('load', resolve, { once: true })
    image.addEventListener('error', resolve, { once: true })
  }))
  await Promise.race([Promise.all([document.fonts?.ready, ...pictures]), pause(3500)])
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  return { height: heightOfPage(), viewportWidth: Math.max(1, innerWidth || 1440), viewportHeight: view }
})()`

const MAX_SIDE = 32_000
const MAX_AREA = 40 * 1024 * 1024
const MIN_SCALE = 0.1

/** The whole page, scaled down only as far as a picture of bounded size needs. */
export function planCover(
  window: Size,
  visit: Record<string, unknown>,
  metrics: Record<string, unknown>,
): { area: Size; scale: number } {
  const layout = readRecord(metrics.cssLayoutViewport ?? metrics.layoutViewport)
  const content = readRecord(metrics.cssContentSize ?? metrics.contentSize)
  const area = {
    width: Math.max(1, Math.ceil(readNumber(layout.clientWidth) || readNumber(visit.viewportWidth) || window.width)),
    height: Math.max(
      1,
      Math.ceil(
        Math.max(
          readNumber(content.height),
          readNumber(visit.height),
          readNumber(visit.viewportHeight) || window.height,
        ),
      ),
    ),
  }
  const wanted = Math.min(
    1,
    MAX_SIDE / area.width,
    MAX_SIDE / area.height,
    Math.sqrt(MAX_AREA / (area.width * area.height)),
  )
  const scale = Math.max(MIN_SCALE, wanted)
  if (Math.round(Math.max(area.width, area.height) * scale) > MAX_SIDE)
    throw new Error('网页内容过长，暂时无法生成完整封面')
  return { area, scale }
}
