/*
 * Tests how a website is turned into a cover picture, first the arithmetic of the plan and then
 * whole captures in a real browser. A local server plays the website, with a page that never
 * answers, a redirect to another protocol, and a script that tries to open a window and leave data
 * behind. The captures share one shell and one list of requested addresses, so their order
 * matters: a later test counts visits made by an earlier one. A listener list lets a test pretend
 * that the asking page has gone.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { AskingPage } from '#bridge/table.ts'
import { findBrowser } from '#shell/chromium/findBrowser.mjs'
import { createChromiumShell } from '#shell/chromium/index.ts'
import type { DesktopShell } from '#shell/index.ts'
import { useShell } from '../core/shellAccess.ts'
import { planCover } from './coverPage.ts'
import { websiteCoverHandlers } from './websiteCover.ts'

// A height of 40,000 at 0.8 gives 32,000. The wider page is only 30,000 high and is scaled all the
// same, to about 25,600, so height alone does not decide: width counts too.
it.each([
  [{ width: 1440, height: 20_000 }, 1],
  [{ width: 1440, height: 40_000 }, 0.8],
  [{ width: 1920, height: 30_000 }, 0.853],
])('scales a page of %o only as far as it must', (size, scale) => {
  // The window of 1 by 1 must not shape the plan; width and height have to come from what the
  // browser measured.
  const plan = planCover(
    { width: 1, height: 1 },
    {},
    { cssLayoutViewport: { clientWidth: size.width }, cssContentSize: { height: size.height } },
  )
  expect(plan).toEqual({ area: size, scale: expect.closeTo(scale, 3) })
})
it('refuses a page without end', () => {
  expect(() => planCover({ width: 1440, height: 900 }, { height: 400_000 }, {})).toThrow('网页内容过长')
})

// Without an installed browser these tests are skipped and do not fail.
describe.skipIf(!findBrowser({ platform: process.platform, env: process.env }))(
  'a capture',
  { timeout: 180_000 },
  () => {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-cover-'))
    const asked: string[] = []
    const site = http.createServer((request, response) => {
      asked.push(request.url!)
      // The request stays open without an answer, so a capture of this page lasts until it is
      // canceled or runs out of time.
      if (request.url === '/slow') return
      if (request.url === '/away') response.writeHead(302, { location: 'ftp://outside.example/' })
      else if (request.url!.endsWith('.svg')) response.writeHead(200, { 'content-type': 'image/svg+xml' })
      else response.writeHead(200, { 'content-type': 'text/html' })
      // Two blocks of 8,250 and the picture of 500 make a page 17,000 high; "/short" has the
      // picture alone. Each visit adds an "x" to localStorage and reports the result, so data kept
      // from an earlier capture would show up as "/visit?xx".
      response.end(
        request.url!.endsWith('.svg')
          ? '<svg xmlns="http://www.w3.org/2000/svg" width="1440" height="500"><rect width="1440" height="500" fill="rgb(200,0,0)"/></svg>'
          : `<style>body{margin:0}img{display:block;width:100%;height:500px}div{height:8250px}</style>
         <script>open('/popup');document.cookie='seen=1';localStorage.seen=(localStorage.seen??'')+'x';fetch('/visit?'+localStorage.seen,{keepalive:true})</script>
         ${request.url === '/short' ? '' : '<div></div><div></div>'}<img loading="lazy" src="/end.svg">`,
      )
    })
    let shell: DesktopShell
    let address: string
    const gone: Array<() => void> = []
    const page = {
      id: 7,
      // Listeners are collected and not taken out again, since the returned function does nothing.
      // The last entry therefore belongs to the latest capture.
      onGone: (listener: () => void) => {
        gone.push(listener)
        return () => undefined
      },
    } as unknown as AskingPage

    beforeAll(async () => {
      site.listen(0, '127.0.0.1')
      await once(site, 'listening')
      address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
      shell = await createChromiumShell({
        name: 'quelvar',
        version: '1.2.3',
        isPackaged: false,
        applicationFolder: folder,
        resourcesFolder: folder,
        dataFolder: path.join(folder, 'data'),
        headless: true,
      })
      useShell(shell)
      // The first start of a browser can take a busy machine longer than a capture may.
      const window = await shell.createCaptureWindow({
        width: 960,
        height: 600,
        partition: 'case-cover-capture',
        backgroundColor: '#ffffff',
      })
      window.destroy()
    }, 180_000)
    afterAll(() => {
      useShell(undefined)
      site.close()
      // The unanswered requests for "/slow" would otherwise keep their connections open, and with
      // them the server.
      site.closeAllConnections()
    })

    const capture = (place: string, more: object = {}) =>
      websiteCoverHandlers.captureWebsiteCover(page, { url: `${address}${place}`, ...more })
    /** The colour of one point of a picture, as a browser sees it. */
    async function readPixel(base64: string, x: number, y: number): Promise<unknown> {
      // Another partition than that of the captures, so reading a picture does not touch what they
      // are tested for.
      const window = await shell.createCaptureWindow({
        width: 960,
        height: 600,
        partition: 'pixels',
        backgroundColor: '#ffffff',
      })
      // Only the wanted point is cut out of the picture, and the script returns its red, green,
      // blue and opacity.
      const color = await window.runScript(`(async () => {
      const picture = await createImageBitmap(await (await fetch('data:image/jpeg;base64,${base64}')).blob(), ${x}, ${y}, 1, 1)
      const canvas = new OffscreenCanvas(1, 1).getContext('2d')
      canvas.drawImage(picture, 0, 0)
      return [...canvas.getImageData(0, 0, 1, 1).data]
    })()`)
      window.destroy()
      return color
    }

    it('shows the whole page, with what loads only when somebody scrolls', async () => {
      // Longer than what graphics draw in one piece, and no larger than that takes: drawing is what a busy machine is slow at.
      const cover = await capture('/', { width: 960, height: 1200 })
      // The height of 1,200 asked for is only that of the window; the picture covers the full
      // 17,000.
      expect(cover).toMatchObject({
        success: true,
        mimeType: 'image/jpeg',
        width: 960,
        height: 17_000,
        fullPageWidth: 960,
        fullPageHeight: 17_000,
      })
      // The picture fills the rows from 16,500 to 17,000. Red at 16,800 shows that it was loaded
      // and drawn in its place, and white at 16,000 that the block above it was not covered.
      expect(await readPixel(cover.base64!, 700, 16_800)).toEqual([200, 0, 0, 255])
      expect(await readPixel(cover.base64!, 700, 16_000)).toEqual([255, 255, 255, 255])
    })

    it('is one at a time, and leaves nothing for the next', async () => {
      // Not awaited, because it ends only when the second capture pushes it out.
      const first = capture('/slow', { requestId: 'first' })
      const [second] = await Promise.all([
        capture('/short'),
        expect(first).resolves.toEqual({ success: false, canceled: true, error: '已取消网页封面生成' }),
      ])
      expect(second).toMatchObject({ success: true })
      // One visit comes from the test before and one from "/short"; "/slow" never got as far as
      // running a script. The requests may arrive after the capture is over, hence the waiting.
      await vi.waitFor(
        () => expect(asked.filter((url) => url.startsWith('/visit'))).toEqual(['/visit?x', '/visit?x']),
        { timeout: 20_000 },
      )
      expect(asked).not.toContain('/popup')
    })

    it('ends when its page goes, when it is told to, and when nothing comes', async () => {
      const left = capture('/slow')
      // Called right after the start, so the capture must have registered its listener before it
      // first waits for something.
      gone.at(-1)!()
      expect(await left).toMatchObject({ canceled: true })
      const told = capture('/slow', { requestId: 'a' })
      // Another page with the id 8 cannot end a capture that belongs to page 7, and a wrong
      // requestId below does not either.
      expect(websiteCoverHandlers.cancelWebsiteCoverCapture({ ...page, id: 8 }, {})).toEqual({
        success: true,
        canceled: false,
      })
      expect(websiteCoverHandlers.cancelWebsiteCoverCapture(page, { requestId: 'b' })).toEqual({
        success: true,
        canceled: false,
      })
      // Without a requestId, the running capture of this page is meant.
      expect(websiteCoverHandlers.cancelWebsiteCoverCapture(page, {})).toEqual({ success: true, canceled: true })
      expect(await told).toMatchObject({ canceled: true })
      // A timeout is an error and not a cancellation, so the result has no canceled flag.
      expect(await capture('/slow', { timeoutMs: 1 })).toEqual({
        success: false,
        error: '网页加载超时，请检查链接后重试',
      })
      expect(await capture('/away')).toMatchObject({ success: false })
      expect(await websiteCoverHandlers.captureWebsiteCover(page, { url: 'ftp://x' })).toEqual({
        success: false,
        error: '网页链接必须使用 http 或 https 协议',
      })
      const window = await shell.createCaptureWindow({
        width: 960,
        height: 600,
        partition: 'case-cover-capture',
        backgroundColor: '#ffffff',
      })
      const { targetInfos } = await window.debug('Target.getTargets')
      // After successful, canceled and failed captures alike, no window of theirs may still show
      // an address of the site.
      expect((targetInfos as Array<{ url: string }>).filter(({ url }) => url.startsWith(address))).toEqual([])
      window.destroy()
      expect(await websiteCoverHandlers.captureWebsiteCover(page, { url: 'x' })).toEqual({
        success: false,
        error: '请输入有效的网页链接',
      })
    })
  },
)
