import type { MainWindowOptions, Rectangle, Size } from '../index.ts'
import type { ProtocolSession } from './protocol.ts'

export interface WindowSizeNeeds {
  browser: ProtocolSession
  page: ProtocolSession
  targetId: string
  options: MainWindowOptions
  /** Where the browser has opened the window. */
  firstPlace: Size
  /** Remembers a place for the next start. */
  keepPlace(place: Rectangle): void
  isClosed(): boolean
}

/** Where the window stands and how large it is. */
export function createWindowSize({
  browser,
  page,
  targetId,
  options,
  firstPlace,
  keepPlace,
  isClosed,
}: WindowSizeNeeds) {
  let minimum: Size = { width: options.minWidth, height: options.minHeight }
  let isResizable = true
  let wishedSize: Size | undefined

  const windowId = browser.send('Browser.getWindowForTarget', { targetId }).then((found) => found.windowId)
  windowId.catch(() => undefined)
  const readBounds = async () => (await browser.send('Browser.getWindowBounds', { windowId: await windowId })).bounds
  const setBounds = async ({ x, y, width, height }: Partial<Rectangle>) => {
    const bounds = Object.fromEntries(
      Object.entries({ left: x, top: y, width, height }).filter(([, value]) => value !== undefined),
    )
    await browser.send('Browser.setWindowBounds', { windowId: await windowId, bounds })
  }
  /** The window takes its first place while the page loads; whoever asks about its size waits for that. */
  const placed = (async () => {
    const [frame, area] = await Promise.all([
      options.sizeOf === 'page' ? readFrameSize(page) : { width: 0, height: 0 },
      readWorkArea(page),
    ])
    minimum = { width: minimum.width + frame.width, height: minimum.height + frame.height }
    // The page asks for the size of its first screen in a moment. Until then the window stays as it is, within its bounds.
    wishedSize = {
      width: Math.min(Math.max(firstPlace.width, minimum.width), options.width + frame.width),
      height: Math.min(Math.max(firstPlace.height, minimum.height), options.height + frame.height),
    }
    await setBounds({ ...wishedSize, ...centerIn(area, wishedSize) })
  })()
  placed.catch(() => undefined)
  const bounds = async (): Promise<Rectangle> => {
    await placed
    const { left = 0, top = 0, width = 0, height = 0 } = await readBounds()
    return { x: left, y: top, width, height }
  }
  /** A browser's window knows neither a smallest size nor a fixed one, so a wrong size is put right afterwards. */
  const keepSize = async () => {
    await placed
    const now = await readBounds()
    if (now.windowState !== 'normal' || isClosed()) return
    const width = isResizable || !wishedSize ? Math.max(now.width ?? 0, minimum.width) : wishedSize.width
    const height = isResizable || !wishedSize ? Math.max(now.height ?? 0, minimum.height) : wishedSize.height
    if (width !== now.width || height !== now.height) await setBounds({ width, height })
  }
  const setSize = async (size: Size) => {
    await placed
    wishedSize = size
    const { windowState = 'normal' } = await readBounds()
    if (windowState !== 'normal')
      await browser.send('Browser.setWindowBounds', { windowId: await windowId, bounds: { windowState: 'normal' } })
    await setBounds(size)
  }
  /** Takes a window back that the user has put away. */
  const restore = async () => {
    if ((await readBounds()).windowState === 'minimized')
      await browser.send('Browser.setWindowBounds', { windowId: await windowId, bounds: { windowState: 'normal' } })
  }
  const center = async () => {
    const now = await bounds()
    const place = { ...now, ...centerIn(await readWorkArea(page, now), now) }
    await setBounds(place)
    keepPlace(place)
  }

  return {
    bounds,
    keepSize,
    setSize,
    center,
    restore,
    setMinimumSize(next: Size): void {
      placed
        .then(() => {
          minimum = next
          return keepSize()
        })
        .catch(() => undefined)
    },
    setResizable(resizable: boolean): void {
      isResizable = resizable
      if (!resizable)
        void bounds().then(
          (now) => {
            wishedSize = { width: now.width, height: now.height }
          },
          () => undefined,
        )
    },
  }
}

const centerIn = (area: Rectangle, { width, height }: Size) => ({
  x: Math.round(area.x + (area.width - width) / 2),
  y: Math.round(area.y + (area.height - height) / 2),
})

export async function readWorkArea(page: ProtocolSession, matching?: Rectangle): Promise<Rectangle> {
  const { screenInfos } = await page.send('Emulation.getScreenInfos')
  const shared = (screen: { left: number; top: number; width: number; height: number }) => {
    if (!matching) return 0
    const width = Math.min(screen.left + screen.width, matching.x + matching.width) - Math.max(screen.left, matching.x)
    const height = Math.min(screen.top + screen.height, matching.y + matching.height) - Math.max(screen.top, matching.y)
    return Math.max(width, 0) * Math.max(height, 0)
  }
  const [best] = screenInfos.sort(
    (one, other) => shared(other) - shared(one) || Number(other.isPrimary) - Number(one.isPrimary),
  )
  if (!best) return { x: 0, y: 0, width: 0, height: 0 }
  return { x: best.availLeft, y: best.availTop, width: best.availWidth, height: best.availHeight }
}

async function readFrameSize(page: ProtocolSession): Promise<Size> {
  const [
    { result },
    {
      cssVisualViewport: { zoom = 1 },
    },
  ] = await Promise.all([
    page.send('Runtime.evaluate', {
      expression: '[outerWidth, outerHeight, innerWidth, innerHeight]',
      returnByValue: true,
    }),
    page.send('Page.getLayoutMetrics'),
  ])
  const [outerWidth = 0, outerHeight = 0, innerWidth = 0, innerHeight = 0] = result.value as number[]
  // The page counts in its own pixels, which the user can make larger.
  return {
    width: Math.max(outerWidth - Math.round(innerWidth * zoom), 0),
    height: Math.max(outerHeight - Math.round(innerHeight * zoom), 0),
  }
}
