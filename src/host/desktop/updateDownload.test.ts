/*
 * Tests downloading a file or an update package and starting the installer, without a real
 * PowerShell or a foreign server. A fake spawn records each script and its environment and replies
 * with what the current test put into answer. Downloads come from a small server on the loopback
 * address, which the rule of https for updates lets through. Host, server and records are renewed
 * or emptied around each test, so answer has to be set before a test reaches spawn.
 */
import { EventEmitter, once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import * as page from '../core/announce.ts'
import { machine, type Machine } from '../core/machine.ts'
import { downloadRemoteFile, resolvePersistedDownloadedUpdateState } from './updateDownload.ts'
import { installDownloadedUpdate } from './windowsInstaller.ts'

let host: HostFixture
let server: http.Server
let address: string
/** What PowerShell prints, given its script. */
let answer: (script: string) => { stdout?: string; stderr?: string; code?: number; after?: number }
const scripts: string[] = []
/**
 * The environment of the latest spawn only; an earlier one is overwritten.
 */
let variables: Record<string, string> = {}
/**
 * The spy also silences the announcements, so no page is needed to receive them.
 */
const events = vi.spyOn(page, 'announce').mockReturnValue()

beforeEach(async () => {
  const spawn = ((_command: string, args: string[], { env }: { env: Record<string, string> }) => {
    variables = env
    const child = Object.assign(new EventEmitter(), {
      pid: undefined,
      stdout: new EventEmitter(),
      stderr: new EventEmitter(),
    })
    scripts.push(args.at(-1)!)
    // The reply is chosen at the moment of the spawn. Changing answer later does not alter a
    // process that is already running.
    const { stdout = '', stderr = '', code = 0, after = 0 } = answer(args.at(-1)!)
    // Even a delay of 0 lets the caller attach its listeners before output arrives. The global
    // timer is looked up at this moment, so fake timers govern the delay too.
    setTimeout(() => {
      child.stdout.emit('data', Buffer.from(stdout))
      child.stderr.emit('data', Buffer.from(stderr))
      child.emit('close', code)
    }, after)
    return child
  }) as unknown as Machine['spawn']
  host = createHostFixture({ platform: 'win32', spawn })
  server = http
    .createServer((request, response) => {
      if (request.url?.includes('missing')) response.statusCode = 404
      response.end('package')
    })
    .listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server, 'listening')
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => {
  server.close()
  host.release()
  scripts.length = 0
  events.mockClear()
})

/**
 * The host plays Windows, so preferTemporaryDirectory leads to the temporary folder and no dialog
 * opens. "%20" in the address becomes a space in the file name.
 */
const download = (versionKey: string, file = 'Setup%202.exe') =>
  downloadRemoteFile({
    url: `${address}/u/${file}`,
    downloadKind: 'update',
    versionKey,
    preferTemporaryDirectory: true,
  })

it('remembers the finished package of a version until its file is gone', async () => {
  const filePath = path.join(machine().tmpDir, 'Setup 2.exe')
  expect(await download('2-1')).toEqual({
    success: true,
    versionKey: '2-1',
    filePath,
    directoryPath: machine().tmpDir,
    fileName: 'Setup 2.exe',
  })
  expect(events.mock.calls.at(-1)).toMatchObject(['onUpdateDownloadProgress', { status: 'completed' }])

  // A failed download of 3-1 must not cost the user the finished 2-1: clearing by key leaves the
  // record of another version in place.
  expect(await download('3-1', 'missing.exe')).toEqual({ success: false, error: '下载失败，HTTP 404' })
  expect(resolvePersistedDownloadedUpdateState('3-1').state).toBeNull()
  expect(resolvePersistedDownloadedUpdateState({ versionKey: '2-1' }).state).toMatchObject({
    filePath,
    platform: 'windows',
    status: 'completed',
    percent: 100,
  })
  expect(await download('3-1', 'Setup%203.exe')).toMatchObject({ success: true })
  // Once 3-1 is complete, the package of 2-1 is removed from the temporary folder.
  expect(fs.readdirSync(machine().tmpDir)).toEqual(['Setup 3.exe'])
  fs.rmSync(path.join(machine().tmpDir, 'Setup 3.exe'))
  // An empty key matches whichever version is stored. As its file is gone, the lookup answers null
  // and deletes the record as well.
  expect(resolvePersistedDownloadedUpdateState('').state).toBeNull()
  expect(fs.existsSync(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH)).toBe(false)
})

it('saves a file under its own name where the address has none', async () => {
  const saved = await downloadRemoteFile({
    url: `${address}/api/7f3a`,
    name: '../K 线.png',
    preferTemporaryDirectory: true,
  })
  // The name of the request comes before "7f3a" from the address, and only its last piece counts,
  // so "../" does not lead out of the folder.
  expect(saved).toMatchObject({ success: true, fileName: 'K 线.png', directoryPath: machine().tmpDir })
})

it.each([
  ['', '下载链接不能为空'],
  ['no address', '下载链接格式不正确'],
  ['file:///etc/passwd', '仅支持下载 http/https 资源'],
  ['http://files.example/q.exe', '更新包只能通过 https 下载'],
])('refuses to fetch an update from "%s"', async (url, error) => {
  // No folder is asked for and nothing is fetched, since the address is checked first.
  expect(await downloadRemoteFile({ url, downloadKind: 'update' })).toEqual({ success: false, error })
})

it('starts an installer only with the signature of this client, and hands its path over as data', async () => {
  // Pasted into a script, the quote would end a string and the semicolon would begin a new
  // command. The capitals in the extension check that case does not matter.
  const name = "Setup it's; calc.EXE"
  const installer = path.join(host.home, name)
  fs.writeFileSync(installer, '')
  const install = (filePath = installer) => installDownloadedUpdate({ filePath })
  answer = () => ({ stdout: '' })
  expect(await install(`${installer}.zip`)).toEqual({ success: false, error: '更新安装包不存在' })
  expect(await install(host.home)).toEqual({ success: false, error: '更新安装包路径无效' })
  // A missing file and a folder are both turned away before PowerShell starts.
  expect(scripts).toEqual([])
  expect(await install()).toMatchObject({ success: false, error: expect.stringContaining('数字签名无效') })
  // Taking the scripts out while checking them leaves the list empty for the next step.
  expect(scripts.splice(0)).toEqual([expect.stringContaining('Get-AuthenticodeSignature')])
  expect(variables).toMatchObject({ QUELVAR_PACKAGE: installer, QUELVAR_CLIENT: process.execPath })

  // The line break is what a real PowerShell adds to its output.
  answer = (script) => ({ stdout: script.includes('AuthenticodeSignature') ? 'same-signer\r\n' : 'started' })
  expect(await install()).toMatchObject({ success: true, launched: true, mode: 'installer-ui' })
  expect(scripts.at(-1)).toContain(`-ArgumentList @('--updated', '/D=${path.dirname(process.execPath)}')`)
  // The path may travel in the environment but must not show up in a script.
  expect(scripts.join()).not.toContain('calc')
  expect(Object.values(variables)).toContain(installer)

  answer = (script) =>
    script.includes('AuthenticodeSignature')
      ? { stdout: 'same-signer' }
      : { stderr: 'The operation was canceled by the user.', code: 1 }
  expect(await install()).toEqual({
    success: false,
    userDeclinedElevation: true,
    error: '已取消管理员授权，无法继续当前目录下的自动升级',
  })
})

it('starts the installer for someone who answers the question of Windows late', async () => {
  const installer = path.join(host.home, 'Setup.exe')
  fs.writeFileSync(installer, '')
  // With the client's folder named as PROGRAMFILES, the launch is expected to need elevation.
  Object.assign(machine().env, { PROGRAMFILES: path.dirname(process.execPath) })
  answer = (script) =>
    script.includes('AuthenticodeSignature') ? { stdout: 'same-signer', after: 40_000 } : { after: 110_000 }
  // Only these two timers are faked, so file access and promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const installation = installDownloadedUpdate(installer)
  // The check takes 40 seconds and the launch 110, together the 150 advanced here. The async form
  // lets promises run between timers, without which the second process would not start.
  await vi.advanceTimersByTimeAsync(150_000)
  vi.useRealTimers()
  expect(await installation).toMatchObject({ success: true, elevated: true })
})
