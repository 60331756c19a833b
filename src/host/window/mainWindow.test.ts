import { afterEach, expect, it } from 'vitest'
import type { DesktopShell, MainWindow, Size } from '#shell/index.ts'
import { createHostFixture } from '../../../test/hostFixture.ts'
import { attachMainWindowCloseConfirmation, noteLossByClosing, requestMainWindowResize } from './mainWindow.ts'
import { setMainWindow, useShell } from '../core/shellAccess.ts'

afterEach(() => setMainWindow(undefined))

it('ends at the size of the last wish, however quickly the wishes follow each other', async () => {
  const fixture = createHostFixture({ platform: 'linux' })
  const later = () =>
    new Promise((resolve) => {
      setTimeout(resolve, 5)
    })
  let size: Size = { width: 1480, height: 800 }
  const seen: unknown[] = []
  useShell({
    displays: { workArea: async () => ({ x: 0, y: 0, width: 1920, height: 1080 }) },
  } as unknown as DesktopShell)
  setMainWindow({
    isDestroyed: () => false,
    bounds: async () => {
      await later()
      return { x: 0, y: 0, ...size }
    },
    setSize: async (next: Size) => {
      await later()
      size = next
    },
    center: later,
    setMinimumSize: (minimum: Size) => seen.push(minimum),
    setResizable: (resizable: boolean) => seen.push(resizable),
  } as unknown as MainWindow)
  await Promise.all([
    requestMainWindowResize({ width: 1320, height: 750 }),
    requestMainWindowResize({ width: 1480, height: 800, resizable: false }),
  ])
  expect(size).toEqual({ width: 1480, height: 800 })
  expect(seen).toEqual([true, { width: 1200, height: 650 }, true, { width: 1200, height: 650 }, false])
  fixture.release()
})

it('says before the window closes what would be lost with it', async () => {
  const fixture = createHostFixture({ platform: 'linux' })
  const asked: string[] = []
  let downloads = 2
  useShell({
    app: { countDownloads: () => downloads, listUnsavedViews: async () => (downloads ? ['persist:app'] : []) },
    dialogs: {
      showMessageBox: async ({ detail }: { detail: string }) => {
        asked.push(detail)
        return 0
      },
    },
  } as unknown as DesktopShell)
  let close!: (request: { refuse(): void }) => void
  attachMainWindowCloseConfirmation({
    onClose: (listener: typeof close) => {
      close = listener
    },
  } as unknown as MainWindow)
  for (const loss of ['“集合.html”里填写过内容。', '']) {
    noteLossByClosing(loss)
    close({ refuse: () => undefined })
    await new Promise((resolve) => {
      setImmediate(resolve)
    })
    downloads = 0
  }
  expect(asked).toEqual([
    '“集合.html”里填写过内容。\n打开的应用里还有内容没有保存，关闭后会丢失。\n还有 2 个文件正在下载，关闭后不会保存。\n关闭后，正在进行的任务可能会中断。',
    '关闭后，正在进行的任务可能会中断。',
  ])
  fixture.release()
})
