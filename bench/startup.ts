/*
 * Compares the start of the client with the same browser opening a bare page made from the same
 * toolkit. The bare page is built with Vite and served locally, and a local service stands behind
 * the client. After one uncounted start of each, the two take turns for seven rounds. In both
 * cases the page is asked for the moment of its first content, from which the start time is
 * subtracted.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { build } from 'vite'
import { ensureBrowser } from '../scripts/browser.ts'
import { build as buildClient } from '../scripts/build.ts'
import { startLocalService } from '../scripts/localService.ts'
import { ROOT } from '../scripts/prepare.mjs'
import { startBrowser } from '../src/shell/chromium/browserProcess.ts'
import { createBenchFolder, FIRST_CONTENT, median, openClient, wait } from './support/client.ts'

const RUNS = 7
/** Long enough for the page to be there, so that nobody looks while it starts. */
const SETTLE_MS = 2500

/** What the same screen toolkit costs without a client around it. */
async function buildBarePage(folder: string): Promise<string> {
  // Lies inside the source tree so that the imports of Vue and Element Plus are found in its
  // `node_modules`. The result goes to the temporary folder instead.
  const source = path.join(ROOT, '.cache', 'bench-bare')
  fs.mkdirSync(source, { recursive: true })
  fs.writeFileSync(path.join(source, 'index.html'), '<!doctype html><meta charset="utf-8"><div id="app"></div><script type="module" src="./main.js"></script>')
  fs.writeFileSync(path.join(source, 'main.js'), `
    import { createApp, h } from 'vue'
    import ElementPlus, { ElButton, ElInput } from 'element-plus'
    import 'element-plus/dist/index.css'
    createApp({ render: () => h('main', [h('h1', 'Welcome'), h(ElInput, { placeholder: 'Phone' }), h(ElButton, { type: 'primary' }, () => 'Sign in')]) }).use(ElementPlus).mount('#app')`)
  const outDir = path.join(folder, 'bare')
  await build({ configFile: false, root: source, base: './', logLevel: 'silent', build: { outDir, emptyOutDir: true } })
  return outDir
}

function serve(folder: string): Promise<http.Server> {
  const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
  const server = http.createServer((request, response) => {
    const file = path.join(folder, request.url === '/' ? 'index.html' : request.url!)
    response.writeHead(fs.existsSync(file) ? 200 : 404, { 'content-type': types[path.extname(file)] ?? 'text/plain' })
    response.end(fs.existsSync(file) ? fs.readFileSync(file) : '')
  })
  // Port 0 lets the system choose a free one, so the address can be read only once the server
  // listens.
  return new Promise((resolve) => { server.listen(0, '127.0.0.1', () => resolve(server)) })
}

/** On a busy machine the look can come before the page, whose arrival ends the question. */
async function onceShown(ask: () => Promise<number>): Promise<number> {
  for (let tries = 0; ; tries++) {
    try {
      // Without `await` here a rejected question would leave the function directly and never reach
      // the retry.
      return await ask()
    } catch (error) {
      // The question is put up to 21 times with 200 ms between, so about 4 seconds of waiting pass
      // before the last error is handed on.
      if (tries === 20) throw error
      await wait(200)
    }
  }
}

async function openBarePage(program: string, folder: string, address: string): Promise<number> {
  const startedAt = Date.now()
  const browser = startBrowser({ program, profileFolder: path.join(folder, 'bare-profile'), startAddress: address, headless: true, size: { width: 1480, height: 800 } })
  await wait(SETTLE_MS)
  const { browser: root } = browser.connection
  const { targetInfos } = await root.send('Target.getTargets')
  // The browser's own connection cannot evaluate code in a page; it first attaches to the page's
  // target. With `flatten` the session's messages travel over the same connection, marked with its
  // id.
  const { sessionId } = await root.send('Target.attachToTarget', { targetId: targetInfos.find(({ type }) => type === 'page')!.targetId, flatten: true })
  const time = await onceShown(async () => {
    const { result } = await browser.connection.session(sessionId).send('Runtime.evaluate', { expression: FIRST_CONTENT, awaitPromise: true, returnByValue: true })
    return result.value as number
  })
  root.tell('Browser.close')
  // The next round uses the same profile folder, so the browser must have ended before this
  // returns.
  await browser.ended
  return time - startedAt
}

/** From the start of the host to the first content in its window, on a machine where the client has run before. */
export async function run() {
  // Comes before any start, outside the measured time.
  await buildClient()
  const program = ensureBrowser()
  const { folder, remove } = createBenchFolder()
  const server = await serve(await buildBarePage(folder))
  const service = await startLocalService({ QUELVAR_SERVICE_STATE: path.join(folder, 'service') }, 'pipe')
  // The compile cache lies in the bench folder, so it begins empty and the first start fills it
  // for the later ones.
  const env = { ...service.clientEnv, QUELVAR_BROWSER: program, NODE_COMPILE_CACHE: path.join(folder, 'compiled') }
  const openWindow = async () => {
    const { page, startedAt, end } = await openClient('src/host/main.ts', folder, env, SETTLE_MS)
    // The settling time and any retries do not count as such: the page answers with a moment, not
    // with the time at which it was asked.
    const time = await onceShown(() => page.evaluate<number>(FIRST_CONTENT)) - startedAt
    await end()
    return time
  }
  const openPage = () => openBarePage(program, folder, `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  try {
    // Both results are dropped. These starts fill the compile cache and the browser profiles, so
    // the rounds below measure a client that has run before.
    await openWindow()
    await openPage()
    const client: number[] = []
    const bare: number[] = []
    for (let at = 0; at < RUNS; at++) {
      // Taking turns lets a slow spell of the machine fall on both sides instead of one. Against a
      // bare median of 400 ms the aim allows the client 500 ms.
      bare.push(await openPage())
      client.push(await openWindow())
    }
    if (process.env.DEBUG) console.error({ client, bare })
    return [{
      name: 'start of the host to the first painted page', value: median(client), unit: 'ms',
      yardstick: { name: 'the browser opening a bare page with Vue and Element Plus', value: median(bare) }, aim: 'at most 1.25 times',
    }]
  } finally {
    // The service keeps its state in the bench folder and the server reads its files from there,
    // so both are stopped before the folder is removed.
    service.program.kill()
    server.close()
    remove()
  }
}
