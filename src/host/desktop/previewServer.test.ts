/*
 * Tests the preview server mostly over real HTTP, with files in a home folder that each test gets
 * anew. serve asks the handler for the address of a page, and the tests then fetch that address or
 * its neighbours and compare status, headers and text. The server is shared by the whole module,
 * so it is closed after each test. Two tests need no server: they check the mapping of paths to
 * addresses and the rewriting of references directly.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import vm from 'node:vm'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { measureComputing } from '../../../test/computingTime.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { encodePreviewHttpFilePath, resolvePreviewHttpFilePath } from './previewAddress.ts'
import { closePreviewServer, previewHandlers, serveResolvedLocalPreviewFile } from './previewServer.ts'
import { rewriteLocalPreviewHtmlReferences } from './previewRewrite.ts'

let host: HostFixture
let folder: string
beforeEach(() => {
  host = createHostFixture()
  folder = path.join(host.home, 'site 1')
  write('site 1/report.html', '<link href="style.css"><img src="file:///pic.png?v=1#top">')
  write('site 1/style.css', 'a { background: url(~/b.png) }')
  // These 1000 bytes are the total that the table of byte ranges below counts with.
  write('site 1/img/data.bin', Buffer.alloc(1000, 'x'))
  write('site 1/.env', 'secret')
  write('secret.txt', 'secret')
})
afterEach(() => {
  // The server goes before the home folder whose files it serves.
  closePreviewServer()
  host.release()
})

function write(name: string, content: string | Buffer): string {
  const file = path.join(host.home, name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content)
  return file
}
/**
 * Expects success, so tests of a refusal call the handler themselves.
 */
const serve = async (file = path.join(folder, 'report.html')) => {
  const { url, error } = await previewHandlers.serveLocalHtmlPreview(file)
  expect(error).toBeUndefined()
  return new URL(url!)
}
const statusOf = async (address: URL | string, init?: RequestInit) => (await fetch(address, init)).status

it('shows a document with what lies beside it, and nothing else', async () => {
  const url = await serve()
  expect(await (await fetch(url)).text()).toBe(`<link href="style.css"><img src="${url.origin}/pic.png?v=1#top">`)
  expect(await (await fetch(new URL('style.css', url))).text()).toBe(
    `a { background: url(${url.origin}${encodePreviewHttpFilePath(path.join(host.home, 'b.png'))}) }`,
  )
  // The same page gets a different query with each call.
  expect((await serve()).search).not.toBe(url.search)

  // Both links have harmless names. One leads out of the folder and the other to a hidden file
  // within it, so the server has to judge the place that a link leads to.
  fs.symlinkSync(path.join(host.home, 'secret.txt'), path.join(folder, 'innocent.txt'))
  fs.symlinkSync(path.join(folder, '.env'), path.join(folder, 'settings.txt'))
  // The URL parser resolves "../" before anything is sent, but leaves "..%2f" as it is, so only
  // the second form reaches the server with its dots.
  const forbidden = ['../secret.txt', '..%2fsecret.txt', 'innocent.txt', '.env', 'settings.txt', '/etc/hostname']
  expect(await Promise.all(forbidden.map((name) => statusOf(new URL(name, url))))).toEqual(forbidden.map(() => 403))
  expect(await statusOf(new URL('missing.css', url))).toBe(404)
  expect(await statusOf(url, { method: 'POST' })).toBe(405)
  // With a program that answers in place of this server, a page would stay as it was first.
  expect(await statusOf(url, { headers: { 'Service-Worker': 'script' } })).toBe(403)
  // The parser encodes the space and the Chinese characters but leaves the lone percent sign, so
  // the path that arrives is not valid for strict decoding. The file must be found all the same.
  write('site 1/桌卡 100%.csv', 'all')
  expect(await statusOf(`${url.href.replace(/report.*/, '')}桌卡 100%.csv`)).toBe(200)
})

it('goes on with the page that a reader was led to, and with no other one where the new one still waits for its programs', async () => {
  // Outlives the single calls of show, as the storage of one browser tab outlives the pages in it.
  const kept = new Map<string, string>()
  const sessionStorage = {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, value: string) => kept.set(name, value),
  }
  async function show(address: URL): Promise<string> {
    const [answer] = (await once(http.get(address, { headers: { 'sec-fetch-dest': 'iframe' } }), 'response')) as [
      http.IncomingMessage,
    ]
    const [, program = ''] = /<script>([^<]*)<\/script>$/.exec((await answer.toArray()).join('')) ?? []
    let next = address.pathname
    const replace = (place: string) => {
      next = place
    }
    const { pathname, search } = address
    const document = { currentScript: { remove: () => undefined } }
    const location = { pathname, search, replace }
    vm.runInNewContext(program, {
      parent: 0,
      top: 0,
      document,
      location,
      sessionStorage,
      addEventListener: () => undefined,
    })
    return path.basename(next)
  }
  // Puts the mark in front of the existing query, which stays whole: "?a" becomes "?stay&a".
  const stay = ({ href }: URL) => show(new URL(href.replace('?', '?stay&')))
  const report = await serve()
  write('site 1/details.html', 'details')
  await show(report)
  await show(new URL('details.html', report))
  // The report was left for the details in this tab, so coming back to the report leads on to
  // them. The next page loads a program from elsewhere and must remain itself instead.
  expect(await stay(report)).toBe('details.html')
  expect(await stay(await serve(write('site 1/slow.html', '<script src="https://far.example/a.js"></script>')))).toBe(
    'slow.html',
  )
})

it('leaves a half-done quiz alone while its agent writes the next one, until something that it is made of changes', async () => {
  // A clock that the test moves by hand, so a minute passes between the visits without waiting.
  let now = 0
  useMachine({ now: () => now })
  async function askForFrame(address: URL | string) {
    const asked = http.get(address, { headers: { 'sec-fetch-dest': 'iframe' } })
    const [response] = (await once(asked, 'response')) as [http.IncomingMessage]
    response.resume()
    return response.statusCode
  }
  // Loads the page and two parts of it, changes one file, and asks for the page again with the
  // mark to stay. At first later.js does not exist, so a part that was asked for in vain is
  // covered too.
  async function goOnAfter(changed: string) {
    const page = await serve()
    await askForFrame(page)
    await Promise.all(['style.css', 'later.js'].map((part) => statusOf(new URL(part, page))))
    now += 60_000
    write(`site 1/${changed}`, 'new')
    return askForFrame((await serve()).href.replace('?', '?stay&'))
  }
  const changes = ['next quiz.html', 'scores.csv', 'later.js', 'style.css', 'report.html']
  const answers = []
  // One after the other, since the rounds share the clock and the files.
  for (const changed of changes) answers.push(await goOnAfter(changed))
  // The page never asked for the first two files, so 204 leaves the frame as it is. The other
  // three are a part that was missing, a part that was there, and the page itself; each brings a
  // new 200.
  expect(answers).toEqual([204, 204, 200, 200, 200])
})

it('shows a page in an encoding of its own, with its program', async () => {
  const gbk = Buffer.from('c4e3bac3a3acd0a1c2fa', 'hex')
  const url = await serve(write('site 1/old.htm', Buffer.concat([Buffer.from('<meta charset="gb2312">'), gbk])))
  // The program does not say which encoding it has, and it is requested together with the page,
  // yet it must arrive as readable text.
  write('site 1/old.js', gbk)
  const [page, program] = await Promise.all([fetch(url), fetch(new URL('old.js', url))])
  // The text still names its old encoding in the meta tag; browsers let the charset of this header
  // win over it.
  expect(page.headers.get('content-type')).toBe('text/html; charset=utf-8')
  expect([await page.text(), await program.text()]).toEqual(['<meta charset="gb2312">你好，小满', '你好，小满'])
})

it('answers no web site that calls itself this machine', async () => {
  const { port, pathname } = await serve()
  const ask = async (hostName: string) => {
    // Connects to this machine but sends another name as the host, as a browser does when a
    // foreign name resolves to 127.0.0.1.
    const request = http.get({ port, path: pathname, host: '127.0.0.1', headers: { host: hostName } })
    const [response] = (await once(request, 'response')) as [http.IncomingMessage]
    response.resume()
    return response.statusCode
  }
  expect([await ask(`rebound.example:${port}`), await ask(`localhost:${port}`)]).toEqual([403, 200])
})

describe('parts of a file', () => {
  // The last byte is number 999: "-500" means the final 500 bytes, an end of 5000 is cut back to
  // 999, and a start at 1000 lies just behind the file. Several ranges at once are answered with
  // the whole file.
  it.each([
    ['bytes=-500', 206, 'bytes 500-999/1000', 500],
    ['bytes=0-5000', 206, 'bytes 0-999/1000', 1000],
    ['bytes=990-', 206, 'bytes 990-999/1000', 10],
    ['bytes=1000-', 416, 'bytes */1000', 0],
    ['bytes=-', 416, 'bytes */1000', 0],
    ['bytes=0-1,5-6', 200, null, 1000],
  ])('%s', async (range, status, contentRange, length) => {
    const answer = await fetch(new URL('img/data.bin', await serve()), { headers: { range } })
    expect([answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength]).toEqual([
      status,
      contentRange,
      length,
    ])
  })
})

it('ends with the panel, also for who is still reading', async () => {
  const big = write('site 1/film.mp4', '')
  // Gives the file its length without writing content. It is large enough that the answer is still
  // on its way when the preview stops.
  fs.truncateSync(big, 50_000_000)
  const { url } = await serveResolvedLocalPreviewFile(big)
  const reader = (await fetch(url)).body!.getReader()
  await reader.read()
  previewHandlers.stopLocalHtmlPreview()
  await expect(
    (async () => {
      // Reads on until the cut connection makes a read fail; an answer that ended normally would
      // fail the test.
      while (!(await reader.read()).done);
    })(),
  ).rejects.toThrow()
  await expect(fetch(url)).rejects.toThrow()
})

it('starts one server for previews that begin together, and none for one that was closed meanwhile', async () => {
  const [first, second] = await Promise.all([serve(), serve()])
  expect(first.port).toBe(second.port)
  closePreviewServer()
  // Not awaited, so the close comes while the start is still going on, and the late preview has to
  // answer with a failure.
  const late = previewHandlers.serveLocalHtmlPreview(path.join(folder, 'report.html'))
  closePreviewServer()
  expect(await late).toMatchObject({ success: false })
})

it('has the address at which the browser keeps what was entered into a page, unless another program took it', async () => {
  const { port } = await serve()
  closePreviewServer()
  // Browsers keep stored data by origin, which includes the port.
  expect((await serve()).port).toBe(port)
  closePreviewServer()
  // This server has no handler and would leave a request hanging, so the 200 below can only come
  // from the preview at another port.
  const other = http.createServer().listen(Number(port), '127.0.0.1')
  await once(other, 'listening')
  expect(await statusOf(await serve())).toBe(200)
  other.close()
})

it('shows of the client home only what lies in a workspace', async () => {
  const { DIRIDUZU_HOME, WORKSPACES_DIR } = clientPaths()
  const page = (place: string) => write(path.relative(host.home, path.join(place, 'a.html')), 'page')
  expect(await statusOf(await serve(page(path.join(WORKSPACES_DIR, 'one'))))).toBe(200)
  expect(await previewHandlers.serveLocalHtmlPreview(page(DIRIDUZU_HOME))).toMatchObject({
    success: false,
    error: expect.stringContaining('工作区'),
  })
  // The same page reached by a link from outside the client home must be refused as well.
  fs.symlinkSync(DIRIDUZU_HOME, path.join(host.home, 'elsewhere'))
  expect(await previewHandlers.serveLocalHtmlPreview(path.join(host.home, 'elsewhere', 'a.html'))).toMatchObject({
    success: false,
  })
})

it.each([
  ['C:\\Users\\李 明\\a b.html', '/__drive__/C/Users/%E6%9D%8E%20%E6%98%8E/a%20b.html'],
  ['\\\\server\\share\\x\\a.html', '/__unc__/server/share/x/a.html'],
])('names %s in an address and finds it again', (file, address) => {
  expect(encodePreviewHttpFilePath(file, path.win32)).toBe(address)
  // The Windows rules are passed in, so this runs on any system. The root is on drive D, which
  // shows that drive and server come from the address and not from the root.
  expect(resolvePreviewHttpFilePath(decodeURIComponent(address.slice(1)), 'D:\\', path.win32)).toBe(file)
})

it('writes addresses that fit where they stand, and takes no longer for a hostile document', () => {
  const addressOf = (file: string) => `http://x${encodePreviewHttpFilePath(file)}`
  // Covers brackets that need encoding, an unquoted url() with an apostrophe, which the pattern
  // does not match and leaves alone, a fragment that stays, and an attribute whose capitals and
  // spaces must survive.
  const html = `<div data-src='file:///a%20(1).png' style="background: url( file:///it's.png )"><a href="#x" HREF = "~/a">`
  expect(rewriteLocalPreviewHtmlReferences(html, addressOf)).toBe(
    `<div data-src='http://x/a%20%281%29.png' style="background: url( file:///it's.png )"><a href="#x" HREF = "http://x${encodePreviewHttpFilePath(path.join(host.home, 'a'))}">`,
  )
  // About 4.4 million characters of beginnings that never become a whole reference. The text must
  // come back unchanged, and a pattern that scanned the rest again from every beginning would miss
  // the time limit.
  const hostile = `${'url('.repeat(300_000)}${' '.repeat(1_000_000)}${'src='.repeat(300_000)}@import${' '.repeat(1_000_000)}`
  expect(
    measureComputing(() => expect(rewriteLocalPreviewHtmlReferences(hostile, addressOf)).toBe(hostile)),
  ).toBeLessThan(2000)
})
