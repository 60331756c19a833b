import { effectScope, nextTick, reactive } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ContentChange } from '#bridge/agents.ts'
import { useContentChanges, useContentFolder } from './contentFolder.ts'

const settle = async () => {
  for (let turn = 0; turn < 20; turn++) await nextTick()
}
const file = (relativePath: string) => ({ name: relativePath.split('/').at(-1)!, relativePath, isDirectory: false })

let scope = effectScope()
let host: Record<string, ReturnType<typeof vi.fn>>
let disk: Record<string, string[]>
let tellChange: (change: Partial<ContentChange>) => void
const panel = reactive({ agent: 'a', shown: true, active: '' })
const told = vi.fn()
const watcherCalls: string[] = []
const open = () =>
  scope.run(() =>
    useContentFolder({
      agentId: () => panel.agent,
      isShown: () => panel.shown,
      activePath: () => panel.active,
      onActiveFileMissing: (path) => told('missing', path),
    }),
  )!
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
  Object.assign(panel, { agent: 'a', shown: true, active: '' })
  told.mockReset()
  watcherCalls.length = 0
  disk = { '': ['new.md'], reports: ['reports/may.md'] }
  host = {
    agentContentList: vi.fn(async ({ relativeDir }: { relativeDir: string }) =>
      disk[relativeDir]
        ? { success: true, relativeDir, entries: disk[relativeDir].map(file) }
        : { success: false, error: '文件或目录不存在', isGone: true },
    ),
    agentContentWatchStart: vi.fn(async (agentId: string) => {
      watcherCalls.push(`start ${agentId}`)
      return { watching: agentId === 'a' }
    }),
    agentContentWatchStop: vi.fn(async () => {
      watcherCalls.push('stop')
    }),
    onAgentContentChanged: vi.fn((listener) => {
      tellChange = listener
      return () => undefined
    }),
  }
  vi.stubGlobal('launcher', host)
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it('goes to the folder of the previewed file and tells when the file is gone from it', async () => {
  const folder = open()
  await settle()
  panel.active = 'reports/may.md'
  await settle()
  expect([
    folder.directory.value,
    folder.entries.value.length,
    told.mock.calls.length,
    folder.isFollowed.value,
  ]).toEqual(['reports', 1, 0, true])

  disk.reports = []
  tellChange({ agentId: 'a', paths: ['reports/may.md'] })
  tellChange({ agentId: 'a', paths: [] })
  tellChange({ agentId: 'b', paths: [] })
  const asked = host.agentContentList!.mock.calls.length
  await vi.advanceTimersByTimeAsync(119)
  expect(host.agentContentList).toHaveBeenCalledTimes(asked)
  await vi.advanceTimersByTimeAsync(1)
  expect(host.agentContentList).toHaveBeenCalledTimes(asked + 1)
  expect(told).toHaveBeenLastCalledWith('missing', 'reports/may.md')

  // A folder that can't be read for a moment is still the one in which the user stands.
  host.agentContentList!.mockResolvedValueOnce({ success: false, error: '当前账户没有访问权限' })
  await folder.refresh({ silent: true })
  expect([folder.error.value, folder.directory.value]).toEqual(['当前账户没有访问权限', 'reports'])

  delete disk.reports
  await folder.refresh()
  expect([folder.error.value, folder.directory.value, folder.loading.value]).toEqual([
    '文件或目录不存在',
    'reports',
    false,
  ])
  tellChange({ agentId: 'a', paths: ['reports'] })
  await vi.advanceTimersByTimeAsync(120)
  expect([
    folder.error.value,
    folder.directory.value,
    folder.entries.value.length,
    told.mock.calls.at(-1),
    told.mock.calls.length,
  ]).toEqual(['', '', 1, ['missing', 'reports/may.md'], 2])
})

it('shows and watches only the agent that is in sight at last, also when its owner goes while the host still answers', async () => {
  let answerFirst = (_answer: object) => undefined as void
  host.agentContentList!.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answerFirst = resolve
      }),
  )
  const folder = open()
  panel.agent = 'b'
  await settle()
  answerFirst({ success: true, relativeDir: 'of a', entries: [file('of a/x')] })
  await settle()
  expect([
    folder.directory.value,
    watcherCalls.filter((call) => call !== 'stop').at(-1),
    folder.isFollowed.value,
  ]).toEqual(['', 'start b', false])

  panel.shown = false
  await settle()
  expect([watcherCalls.at(-1), folder.entries.value.length]).toEqual(['stop', 1])

  panel.shown = true
  await nextTick()
  scope.stop()
  await settle()
  expect(watcherCalls.at(-1)).toBe('stop')
})

it('follows the results of a document while no list is in sight', async () => {
  const heard = vi.fn()
  panel.shown = false
  const document = reactive({ agent: '' })
  scope.run(() =>
    useContentChanges(
      () => document.agent,
      () => panel.shown,
      heard,
    ),
  )
  open()
  document.agent = 'b'
  await settle()
  expect(watcherCalls.at(-1)).toBe('start b')
  tellChange({ agentId: 'b', paths: ['page/style.css'] })
  expect(heard).not.toHaveBeenCalled()
  panel.shown = true
  await settle()
  expect(watcherCalls.at(-1)).toBe('start a')
})
