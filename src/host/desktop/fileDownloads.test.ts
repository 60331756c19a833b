import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { RemoteFilesProgress } from '#bridge/desktop.ts'
import type { AskingPage } from '#bridge/table.ts'
import type { DesktopShell } from '#shell/index.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { useShell } from '../core/shellAccess.ts'
import { fileDownloadHandlers } from './fileDownloads.ts'

let host: HostFixture
let server: http.Server
let address: string
let chosen: string[]
let folder: string
const told: Array<[string, Record<string, unknown>]> = []
const page = {
  id: 1,
  send: (channel: string, event: Record<string, unknown>) => told.push([channel, event]),
} as unknown as AskingPage

beforeEach(async () => {
  host = createHostFixture()
  folder = path.join(host.home, 'chosen')
  chosen = [folder]
  useShell({
    dialogs: { showOpenDialog: async () => chosen },
    app: { paths: { downloads: host.home } },
  } as unknown as DesktopShell)
  server = http
    .createServer((request, response) => {
      if (request.url?.includes('missing')) response.statusCode = 404
      setTimeout(() => response.end(request.url), 20)
    })
    .listen(0, '127.0.0.1')
  await once(server, 'listening')
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => {
  server.close()
  told.length = 0
  host.release()
})

const downloadAll = (files: Array<string | { url: string; name?: string }>) =>
  fileDownloadHandlers.downloadRemoteFiles(page, { downloadId: 'd', files })

it('saves what can be saved, under names of its own, and tells how far it is', async () => {
  const answer = await downloadAll([
    { url: `${address}/1`, name: 'x/plan.pdf' },
    `${address}/missing`,
    { url: ' ' },
    'ftp://x',
    { url: `${address}/2`, name: 'plan.pdf' },
  ])
  expect(answer).toMatchObject({
    success: false,
    partial: true,
    error: '2 个文件下载失败',
    completed: [{ fileName: 'plan.pdf' }, { fileName: 'plan (1).pdf' }],
    failed: [
      { url: 'ftp://x', error: '仅支持下载 http/https 资源' },
      { name: 'missing', error: '下载失败，HTTP 404' },
    ],
  })
  expect(fs.readFileSync(path.join(folder, 'plan (1).pdf'), 'utf8')).toBe('/2')
  const events = told.map(([, event]) => event as unknown as RemoteFilesProgress)
  expect(events[0]).toMatchObject({
    status: 'downloading',
    percent: 0,
    totalFiles: 3,
    failedFiles: 1,
    fileIndex: 1,
    fileName: 'plan.pdf',
  })
  expect(events.find(({ completedFiles }) => completedFiles === 1)).toMatchObject({
    percent: 33,
    fileIndex: 2,
    fileName: 'missing',
  })
  expect(events.at(-1)).toEqual({
    downloadId: 'd',
    status: 'completed',
    percent: 100,
    totalFiles: 3,
    completedFiles: 2,
    failedFiles: 2,
    fileIndex: 3,
    fileName: '',
    directoryPath: folder,
    error: '',
  })
})

it('asks for nothing without files, and saves nothing without a folder', async () => {
  expect(await downloadAll([{ url: '' }])).toEqual({ success: false, downloadId: 'd', error: '没有可下载的文件' })
  chosen = []
  expect(await downloadAll([address])).toEqual({ success: false, downloadId: 'd', canceled: true })
  expect(await fileDownloadHandlers.imDownloadFile(page, { url: address })).toEqual({ success: false, canceled: true })
  expect(told).toEqual([])
})

it('keeps the files of a conversation in the chosen folder, and apart from each other', async () => {
  const save = (name: string) =>
    fileDownloadHandlers.imDownloadFile(page, { url: `${address}/%E0%A4%A`, name, downloadId: name })
  const answers = await Promise.all([save('..'), save('a/../b.txt'), save('same.txt'), save('same.txt')])
  expect(answers.map(({ success, directoryPath }) => [success, directoryPath])).toEqual(
    answers.map(() => [true, folder]),
  )
  expect(fs.readdirSync(folder).sort()).toEqual(['a_.._b.txt', 'download', 'same (1).txt', 'same.txt'])
  expect(fs.readdirSync(host.home)).toEqual(['chosen'])
  const steps = told
    .filter(([, { downloadId }]) => downloadId === '..')
    .map(([channel, { status }]) => `${channel.slice(9)} ${status}`)
  expect([steps[0], steps.at(-1)]).toEqual(['im-download-progress start', 'im-download-progress done'])
  expect(await fileDownloadHandlers.imDownloadFile(page, { url: `${address}/missing` })).toEqual({
    success: false,
    error: '下载失败，HTTP 404',
  })
  expect(told.at(-1)![1]).toMatchObject({ status: 'error', error: '下载失败，HTTP 404' })
})
