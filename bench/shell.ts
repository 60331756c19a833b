/*
 * Compares the client's shell with a bare browser in two ways: the time from start to first paint,
 * and the time of a call between page and host. A small local server supplies the bare pages,
 * answers the client's requests and echoes WebSocket messages. The starts run first and alternate
 * between the two; after them one window and one bare browser stay open for the calls. Both pages
 * run the same measuring function and send their times back, so neither is timed from outside.
 */
import { spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { WebSocketServer, type WebSocket } from 'ws'
import { build } from '../scripts/build.ts'
import { ROOT } from '../scripts/prepare.mjs'
import { findBrowser } from '../src/shell/chromium/findBrowser.mjs'
import { createChromiumShell } from '../src/shell/chromium/index.ts'

const STARTS = 5
const KILOBYTE = 1024
/**
 * One time covers `inRow` calls, and one round yields `count` times. With 8 rounds, 1 KB gives 80
 * times of 20 calls each, and 1 MB gives 48 times of a single call.
 */
const CALLS = [
  { size: KILOBYTE, name: '1 KB', count: 10, inRow: 20 },
  { size: KILOBYTE * KILOBYTE, name: '1 MB', count: 6, inRow: 1 },
]
const ROUNDS = 8

/**
 * Sorts the given array in place and takes the upper middle for an even number: of 80 values the
 * one at index 40.
 */
const median = (values: number[]) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)]!
/**
 * Resolves to the moment of the paint in milliseconds since the epoch, so a start taken from
 * `Date.now()` can be subtracted. The wait goes on until the page has a paint entry.
 */
const firstPaint = (page: Page) =>
  page
    .waitForFunction(
      'performance.getEntriesByType("paint")[0] && performance.timeOrigin + performance.getEntriesByType("paint")[0].startTime',
    )
    .then((handle) => handle.jsonValue() as Promise<number>)

/** The client as a user starts it, and a browser that shows Vue and Element Plus and nothing else. */
export async function run() {
  // Has to come first, because the client is started from the built `out/host/main.js`.
  await build()
  const folder = mkdtempSync(path.join(tmpdir(), 'quelvar-bench-'))
  const program = findBrowser({ platform: process.platform, env: process.env })!
  const files: Record<string, [type: string, body: string | Buffer]> = {
    '/': [
      'text/html',
      '<!doctype html><link rel="stylesheet" href="/style.css"><div id="app"></div><script src="/vue.js"></script><script src="/element.js"></script><script>Vue.createApp({ template: "<el-button>Hello</el-button>" }).use(ElementPlus).mount("#app")</script>',
    ],
    '/echo': [
      'text/html',
      `<script>
      const socket = new WebSocket('ws://' + location.host)
      const call = (text) => new Promise((resolve) => { socket.onmessage = ({ data }) => resolve(data); socket.send(text) })
      socket.onopen = () => { socket.onmessage = listen; socket.send('ready') }
      const listen = async ({ data }) => {
        const times = await (${measureCalls})(call, JSON.parse(data))
        socket.onmessage = listen
        socket.send('times' + JSON.stringify(times))
      }
    </script>`,
    ],
    '/vue.js': ['text/javascript', readFileSync(path.join(ROOT, 'node_modules/vue/dist/vue.global.prod.js'))],
    '/element.js': [
      'text/javascript',
      readFileSync(path.join(ROOT, 'node_modules/element-plus/dist/index.full.min.js')),
    ],
    '/style.css': ['text/css', readFileSync(path.join(ROOT, 'node_modules/element-plus/dist/index.css'))],
  }
  const server = http.createServer((request, response) => {
    // An unknown path gets an empty text with status 200. The client meets this too, since its API
    // address points at this server.
    const [type, body] = files[request.url ?? ''] ?? ['text/plain', '']
    // The scripts and styles may stay in the browser's cache for an hour, so after the first round
    // a bare start need not fetch them again. The start page itself is checked each time.
    response.writeHead(200, {
      'content-type': type,
      'cache-control': request.url === '/' ? 'no-cache' : 'max-age=3600',
    })
    response.end(body)
  })
  const echo = new WebSocketServer({ server })
  echo.on('connection', (socket) =>
    socket.on('message', (data: Buffer, isBinary) => {
      // Tells the page's own messages from the payloads to be echoed, which consist of the letter
      // x. The length is tested first, so a payload of 1 MB is sent back without being decoded.
      // After the five letters are cut off, `ready` leaves an empty text and `times[0.2]` leaves
      // `[0.2]`.
      const isReport = data.length < 100_000 && /^(ready|times)/.test(data.toString('utf8', 0, 5))
      if (isReport) echo.emit('report', data.toString().slice(5), socket)
      else socket.send(data, { binary: isBinary })
    }),
  )
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve)
  })
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`

  // Opens the built client with its home and data below the temporary folder. These stay the same
  // from round to round, while the automation file gets a new name, so the address read is that of
  // this start.
  const openClient = async () => {
    const automation = path.join(folder, `automation-${Date.now()}`)
    const started = Date.now()
    const client = spawn(process.execPath, [path.join(ROOT, 'out/host/main.js')], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        NODE_COMPILE_CACHE: path.join(ROOT, '.cache', 'compiled'),
        HOME: folder,
        USERPROFILE: folder,
        QUELVAR_DATA_DIR: path.join(folder, 'client'),
        QUELVAR_AUTOMATION: automation,
        QUELVAR_HEADLESS: '1',
        VITE_API_BASE_URL: `http://${address}`,
      },
    })
    // An existing but empty file means that the address has not been written yet.
    while (!existsSync(automation) || readFileSync(automation, 'utf8') === '')
      await new Promise((resolve) => {
        setTimeout(resolve, 5)
      })
    const browser = await chromium.connectOverCDP(readFileSync(automation, 'utf8'))
    const page = browser.contexts()[0]!.pages()[0]!
    return {
      browser,
      page,
      started,
      close: async () => {
        await browser.close()
        client.kill('SIGTERM')
        // The next start uses the same data folder, so this one has to be gone first.
        await new Promise((resolve) => {
          client.once('exit', resolve)
        })
      },
    }
  }
  // Gives back the same shape as the client's opener, so that one loop can drive both. Its profile
  // also persists between rounds.
  const openBare = async () => {
    const started = Date.now()
    const context = await chromium.launchPersistentContext(path.join(folder, 'bare'), {
      executablePath: program,
      headless: true,
      args: [
        `--app=http://${address}/`,
        '--disable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets',
      ],
      ignoreDefaultArgs: ['about:blank'],
    })
    return { browser: context as unknown as Browser, page: context.pages()[0]!, started, close: () => context.close() }
  }

  const starts = { client: [] as number[], bare: [] as number[] }
  // The first start of each fills its profile.
  for (let round = 0; round <= STARTS; round++) {
    for (const [name, open] of [
      ['client', openClient],
      ['bare', openBare],
    ] as const) {
      const opened = await open()
      const painted = (await firstPaint(opened.page)) - opened.started
      // Round 0 only fills the profiles; the five rounds after it count.
      if (round > 0) starts[name].push(painted)
      await opened.close()
    }
  }

  // Needs the server and the echo still open, as its bare page is loaded from one and talks to the
  // other.
  const figures = await compareCalls(folder, program, address, echo)
  echo.close()
  server.close()
  return [
    {
      name: 'start to the first painted page',
      value: median(starts.client),
      unit: 'ms',
      yardstick: { name: 'a bare page with Vue and Element Plus', value: median(starts.bare) },
      aim: 'at most 1.1 times',
    },
    ...figures,
  ]
}

/**
 * Runs in both pages, by itself: whoever watches a page's sockets from outside slows them down. The clock of a page goes
 * by tenths of a millisecond, so one time is that of several calls.
 */
async function measureCalls(call: (text: string) => Promise<unknown>, [size, count, inRow]: [number, number, number]) {
  // Both pages get this function as source text, so it can use its parameters and what a page
  // offers, but nothing from this module. A constant from above would be undefined there.
  const text = 'x'.repeat(size)
  const times = []
  // The page has just slept, and so has whoever answers it.
  for (let at = 0; at < inRow; at++) await call(text)
  for (let round = 0; round < count; round++) {
    const from = performance.now()
    for (let at = 0; at < inRow; at++) await call(text)
    // Twenty calls that take 3 ms together are noted as 0.15 ms, finer than the page's clock could
    // show for one.
    times.push((performance.now() - from) / inRow)
  }
  return times
}

async function compareCalls(folder: string, program: string, address: string, echo: WebSocketServer) {
  const shell = await createChromiumShell({
    name: 'bench',
    version: '1',
    isPackaged: false,
    applicationFolder: folder,
    resourcesFolder: folder,
    dataFolder: path.join(folder, 'calls'),
    headless: true,
  })
  writeFileSync(path.join(folder, 'index.html'), '<!doctype html><title>bench</title>')
  shell.channels.handle('echo', (_sender, text: string) => text)
  const reports = new EventEmitter()
  // Passes the page's reports on to an emitter, so that each can be awaited with `once`.
  shell.channels.on('report', (_sender, times: number[]) => reports.emit('times', times))
  // The script in the page waits for `measure`, times calls to the `echo` handler above and
  // reports the times. The empty report at its end says that it is listening.
  const window = await shell.createMainWindow({
    title: 'bench',
    width: 900,
    height: 600,
    minWidth: 100,
    minHeight: 100,
    sizeOf: 'window',
    backgroundColor: '#ffffff',
    menu: false,
    page: { folder, entry: 'index.html' },
    bridgeScript: `transport.on('measure', async (wish) => transport.send('report', [await (${measureCalls})((text) => transport.invoke('echo', [text]), wish)])); transport.send('report', [[]])`,
  })
  // The listener is in place before loading starts, because the first report can come while the
  // page still loads.
  const ready = once(reports, 'times')
  await window.load()
  await ready

  const bareReady = once(echo, 'report')
  // The second page runs in a browser of its own with a separate profile. Chromium refuses to run
  // as root with its sandbox on, hence the extra switch for user 0; on Windows `getuid` does not
  // exist and the switch is left out.
  const bare = spawn(
    program,
    [
      '--headless',
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--user-data-dir=${path.join(folder, 'echo')}`,
      `--app=http://${address}/echo`,
    ],
    { stdio: 'ignore' },
  )
  // The report carries its socket as second value, and the orders to measure go out through it.
  const [, socket] = (await bareReady) as [string, WebSocket]

  const figures = []
  for (const { size, name, count, inRow } of CALLS) {
    const calls: number[] = []
    const echoes: number[] = []
    // In turns, so that whatever else the machine does meets both alike.
    for (let round = 0; round < ROUNDS; round++) {
      // Listening comes before the order, here and for the bare page. `once` gives the event's
      // arguments as an array, so the first element is the list of times.
      const times = once(reports, 'times')
      window.send('measure', [size, count, inRow])
      calls.push(...((await times) as [number[]])[0])
      const bareTimes = once(echo, 'report')
      // Orders and echoes share this socket. The page puts its listener for orders back before it
      // sends the times, so the next order is not mistaken for an echo.
      socket.send(JSON.stringify([size, count, inRow]))
      echoes.push(...(JSON.parse(((await bareTimes) as [string])[0]) as number[]))
    }
    figures.push({
      name: `bridge call of ${name}, there and back`,
      value: median(calls),
      unit: 'ms',
      yardstick: { name: 'bare ws echo', value: median(echoes) },
      aim: 'faster',
    })
  }
  bare.kill()
  window.close()
  return figures
}
