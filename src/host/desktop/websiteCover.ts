import { randomUUID } from 'node:crypto'
import type { desktopChannels, WebsiteCover, WebsiteCoverRequest } from '#bridge/desktop.ts'
import type { AskingPage, Handlers } from '#bridge/table.ts'
import type { CaptureWindow, Size, StorageSession } from '#shell/index.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { messageOf } from '../core/failures.ts'
import { shell } from '../core/shellAccess.ts'
import { hideScrollBars, planCover, VISIT_WHOLE_PAGE } from './coverPage.ts'

/** Takes a picture of a whole web page, from top to bottom, in a window that nobody sees. One at a time. */

const WEBSITE_COVER_CAPTURE_PARTITION = 'case-cover-capture'
const WEBSITE_COVER_CAPTURE_CANCELED = 'WEBSITE_COVER_CAPTURE_CANCELED'
const CANCELED_TEXT = '已取消网页封面生成'
const JPEG_QUALITY = 88
/** A page that never answers again is given up: no wait after loading comes near this. */
const LONGEST_STEP_MS = 45_000

// ── Tasks ──────────────────────────────────────────────────────────────────

type CaptureTask = {
  senderId: number
  requestId: string
  canceled: boolean
  captureWindow: CaptureWindow | undefined
  /** Waits for a step, unless the capture is canceled first. */
  race<Result>(step: Promise<Result>, limitMs?: number, lateText?: string): Promise<Result>
  cancel(): boolean
}
const websiteCoverCaptureTasks = new Map<string, CaptureTask>()

function createCaptureTask(senderId: number, requestId: string): CaptureTask {
  const end = Promise.withResolvers<never>()
  end.promise.catch(() => undefined)
  const task: CaptureTask = {
    senderId,
    requestId,
    canceled: false,
    captureWindow: undefined,
    async race(step, limitMs = LONGEST_STEP_MS, lateText = '网页封面截取失败') {
      step.catch(() => undefined)
      const late = Promise.withResolvers<never>()
      const timer = setTimeout(() => late.reject(new Error(lateText)), limitMs)
      try {
        return await Promise.race([step, late.promise, end.promise])
      } finally {
        clearTimeout(timer)
      }
    },
    cancel() {
      if (task.canceled) return false
      task.canceled = true
      end.reject(Object.assign(new Error(CANCELED_TEXT), { code: WEBSITE_COVER_CAPTURE_CANCELED }))
      task.captureWindow?.destroy()
      return true
    },
  }
  return task
}

/** Page 0 stands for every page, an empty id for every capture. Answers how many were running. */
function cancelWebsiteCoverCaptureTasks(senderId = 0, requestId = ''): number {
  return [...websiteCoverCaptureTasks.values()]
    .filter(
      (task) => (senderId === 0 || task.senderId === senderId) && (requestId === '' || task.requestId === requestId),
    )
    .filter((task) => task.cancel()).length
}

// ── Capture ────────────────────────────────────────────────────────────────

const isWebPage = (address: string) => ['http:', 'https:'].includes(URL.parse(address)?.protocol ?? '')

const configuredSessions = new WeakSet<StorageSession>()
function configureWebsiteCoverCaptureSession(session: StorageSession): void {
  if (configuredSessions.has(session)) return
  configuredSessions.add(session)
  session.decidePermission(() => false)
  session.decideDownload(() => ({ action: 'refuse' }))
}

/** A window that comes up after the capture was canceled goes at once. */
async function openWindow(task: CaptureTask, size: Size): Promise<CaptureWindow> {
  const window = await shell().createCaptureWindow({
    ...size,
    partition: WEBSITE_COVER_CAPTURE_PARTITION,
    backgroundColor: '#ffffff',
  })
  task.captureWindow = window
  if (task.canceled) window.destroy()
  return window
}

async function capture(task: CaptureTask, url: string, size: Size, loadMs: number): Promise<WebsiteCover> {
  const window = await task.race(openWindow(task, size))
  window.decideNavigation(isWebPage)
  configureWebsiteCoverCaptureSession(window.session)
  await task.race(window.clearStoredData())
  await task.race(window.load(url), loadMs, '网页加载超时，请检查链接后重试')
  await task.race(window.insertStyleSheet(hideScrollBars).catch(() => undefined))
  const visit = await task.race(window.runScript(VISIT_WHOLE_PAGE).catch(() => undefined))
  await task.race(
    new Promise((resolve) => {
      setTimeout(resolve, 250)
    }),
  )

  await task.race(window.debug('Page.enable'))
  await task.race(window.debug('Emulation.setScrollbarsHidden', { hidden: true }).catch(() => undefined))
  const { area, scale } = planCover(size, readRecord(visit), await task.race(window.debug('Page.getLayoutMetrics')))
  const { data } = await task.race(
    window.debug('Page.captureScreenshot', {
      format: 'jpeg',
      quality: JPEG_QUALITY,
      fromSurface: true,
      captureBeyondViewport: true,
      optimizeForSpeed: true,
      clip: { x: 0, y: 0, ...area, scale },
    }),
  )
  const base64 = readText(data)
  if (base64 === '') throw new Error('网页未生成可用画面')
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  return {
    mimeType: 'image/jpeg',
    base64,
    width: scaled(area.width),
    height: scaled(area.height),
    fullPageWidth: area.width,
    fullPageHeight: area.height,
    url,
  }
}

/** A missing value takes the default, any other is moved into the range. */
const within = (value: unknown, least: number, most: number, standard: number) =>
  Math.round(Math.min(most, Math.max(least, readNumber(value) || standard)))

async function captureWebsiteCover(page: AskingPage, request: WebsiteCoverRequest) {
  const wish = readRecord(request)
  const url = URL.parse(readText(wish.url))
  if (!url) return { success: false, error: '请输入有效的网页链接' }
  if (!isWebPage(url.href)) return { success: false, error: '网页链接必须使用 http 或 https 协议' }
  const size = { width: within(wish.width, 960, 1920, 1440), height: within(wish.height, 600, 1200, 900) }

  const task = createCaptureTask(page.id, readText(wish.requestId) || randomUUID())
  const key = `${task.senderId}:${task.requestId}`
  cancelWebsiteCoverCaptureTasks()
  websiteCoverCaptureTasks.set(key, task)
  const stopWatching = page.onGone(task.cancel)
  try {
    return { success: true, ...(await capture(task, url.href, size, within(wish.timeoutMs, 8000, 45_000, 25_000))) }
  } catch (error) {
    return task.canceled
      ? { success: false, canceled: true, error: CANCELED_TEXT }
      : { success: false, error: messageOf(error, '网页封面截取失败') }
  } finally {
    stopWatching()
    // Also a window that is still coming up goes with it.
    task.cancel()
    if (websiteCoverCaptureTasks.get(key) === task) websiteCoverCaptureTasks.delete(key)
  }
}

export const websiteCoverHandlers: Handlers<
  Pick<typeof desktopChannels, 'captureWebsiteCover' | 'cancelWebsiteCoverCapture'>
> = {
  captureWebsiteCover,
  cancelWebsiteCoverCapture: (page, request) => ({
    success: true,
    canceled: cancelWebsiteCoverCaptureTasks(page.id, readText(readRecord(request).requestId)) > 0,
  }),
}
