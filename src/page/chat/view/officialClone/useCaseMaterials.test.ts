import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import type { RemoteFilesProgress } from '#bridge/desktop.ts'
import { toast } from '../../../look/toast.ts'
import { useCaseMaterials } from './useCaseMaterials.ts'

const said: string[] = []
for (const kind of ['success', 'warning', 'error', 'info'] as const)
  vi.spyOn(toast, kind).mockImplementation((text) => {
    said.push(`${kind} ${text}`)
  })
const files = [{ name: 'a.csv', url: 'https://a/a.csv', fileType: '', size: 1 }]
const answers: Array<(answer: object) => void> = []
let tell: (progress: Partial<RemoteFilesProgress>) => void
const showItemInFolder = vi.fn(async () => ({ success: true }))

function open() {
  const scope = effectScope()
  return { ...scope.run(useCaseMaterials)!, end: () => scope.stop() }
}
beforeEach(() => {
  vi.useFakeTimers()
  said.length = answers.length = 0
  vi.stubGlobal('launcher', {
    showItemInFolder,
    downloadRemoteFiles: () =>
      new Promise((resolve) => {
        answers.push(resolve)
      }),
    onRemoteFilesDownloadProgress: (listener: typeof tell) => {
      tell = listener
      return () => {
        tell = () => undefined
      }
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
})

it('gives the card to the download that began last; the one before only has its say', async () => {
  const { progress, download, end } = open()
  const first = download(files)
  const firstId = progress.downloadId
  const second = download(files)
  tell({ downloadId: firstId, status: 'downloading', percent: 70 })
  expect(progress).toMatchObject({ visible: true, status: 'selecting', percent: 0 })
  tell({ downloadId: progress.downloadId, status: 'downloading', percent: 40, fileName: 'a.csv', totalFiles: 1 })
  answers[0]!({ success: false, canceled: true })
  await first
  expect([progress.visible, progress.percent, said]).toEqual([true, 40, ['info 提示词已填入，已取消参考内容下载']])

  answers[1]!({ success: true, completed: [{}], failed: [], directoryPath: '/d' })
  await second
  expect(progress).toMatchObject({ status: 'completed', percent: 100, completedFiles: 1, folderOpened: true })
  expect(said.at(-1)).toBe('success 提示词已填入，1 个参考文件已下载，下载目录已打开')
  vi.advanceTimersByTime(2799)
  expect(progress.visible).toBe(true)
  vi.advanceTimersByTime(1)
  expect(progress.visible).toBe(false)
  end()
})

it.each([
  [
    { success: false, completed: [{}, {}], failed: [{}], directoryPath: '/d' },
    { status: 'completed', failedFiles: 1 },
    'warning 提示词已填入；已下载 2 个参考文件，1 个失败，文件夹未能自动打开',
  ],
  [
    { success: false, completed: [], failed: [{}], error: '1 个文件下载失败' },
    { status: 'error', failedFiles: 1 },
    'error 提示词已填入；1 个文件下载失败',
  ],
  [{ success: false }, { status: 'error' }, 'error 提示词已填入；参考内容下载失败'],
])('tells what became of the files: %j', async (answer, shown, text) => {
  showItemInFolder.mockRejectedValueOnce(new Error('gone'))
  const { progress, download, end } = open()
  const done = download(files)
  answers[0]!(answer)
  await done
  expect(progress).toMatchObject({ visible: true, ...shown })
  expect(said).toEqual([text])
  showItemInFolder.mockReset().mockResolvedValue({ success: true })
  end()
})
