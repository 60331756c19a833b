/*
 * Compares the start of the packaged client with `npm start`, from the command to the first paint.
 * It builds a trial package, unpacks it into a temporary folder and starts a local service, then
 * launches the two clients in turn. Each launch reports the address of its browser through a file,
 * and the page found there tells when it first painted. The service and the folder last for all
 * rounds and go at the end.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { ROOT } from '../scripts/prepare.mjs'
import { startInstalled, startLocalService } from '../scripts/localService.ts'
import { median } from './support/client.ts'

const STARTS = 5

/** What people install, beside `npm start` in the source tree: from the command to the first painted page. */
export async function run() {
  // The low compression level shortens the making of the package, which is not part of the
  // measured time.
  execFileSync(process.execPath, [path.join(ROOT, 'scripts/package.ts'), '--trial'], {
    cwd: ROOT,
    stdio: 'ignore',
    env: { ...process.env, DPKG_DEB_COMPRESSOR_LEVEL: '1' },
  })
  const folder = mkdtempSync(path.join(tmpdir(), 'quelvar-bench-'))
  const packages = path.join(ROOT, 'out/packages')
  // Extracting needs no root rights and leaves the system as it is, unlike an installation. The
  // program is then started from `system/usr/bin` below the folder.
  execFileSync('dpkg-deb', [
    '--extract',
    path.join(
      packages,
      readdirSync(packages).find((name) => name.endsWith('.deb'))!,
    ),
    path.join(folder, 'system'),
  ])
  const service = await startLocalService({ QUELVAR_SERVICE_STATE: path.join(folder, 'service') }, 'pipe')

  const start = async (name: string, begin: (env: NodeJS.ProcessEnv) => ReturnType<typeof spawn>) => {
    // What the client before this one leaves behind is still ending.
    await pause(1500)
    // The same home serves every round of one name, so what the first start stores there is found
    // by the later ones. With the XDG folders unset, programs that follow them fall back to this
    // home.
    const home = path.join(folder, name)
    mkdirSync(home, { recursive: true })
    // A new name for each start, so that the address left by an earlier client is not read again.
    const automation = path.join(folder, `automation-${Date.now()}`)
    const startedAt = Date.now()
    const client = begin({
      ...process.env,
      HOME: home,
      XDG_CACHE_HOME: undefined,
      XDG_CONFIG_HOME: undefined,
      NODE_COMPILE_CACHE: undefined,
      QUELVAR_AUTOMATION: automation,
      QUELVAR_HEADLESS: '1',
    })
    // The file can exist before its content does, so an empty one counts as not ready.
    while (!existsSync(automation) || readFileSync(automation, 'utf8') === '')
      await new Promise((resolve) => {
        setTimeout(resolve, 5)
      })
    const browser = await chromium.connectOverCDP(readFileSync(automation, 'utf8'))
    const painted = await browser
      .contexts()[0]!
      .pages()[0]!
      .waitForFunction(
        'performance.getEntriesByType("paint")[0] && performance.timeOrigin + performance.getEntriesByType("paint")[0].startTime',
      )
    // The page adds its time origin to the paint's offset, which gives a moment on the same clock
    // as `Date.now()`. Neither the polling nor the connecting therefore adds to the result.
    const took = ((await painted.jsonValue()) as number) - startedAt
    await browser.close()
    // Listening begins before the signal is sent, so a quick exit is not missed.
    const ended = once(client, 'exit')
    client.kill('SIGTERM')
    await ended
    return took
  }
  const times = { installed: [] as number[], source: [] as number[] }
  // The first start of each fills its caches.
  for (let round = 0; round <= STARTS; round++) {
    // What lets programs of this tree trust the local service's certificates slows their start; an installed client has no such thing.
    const installed = await start('installed', (env) =>
      startInstalled(
        [path.join(folder, 'system/usr/bin/quelvar')],
        { ...env, VITE_API_BASE_URL: service.clientEnv.VITE_API_BASE_URL },
        'ignore',
      ),
    )
    const source = await start('source', (env) => spawn('npm', ['start'], { cwd: ROOT, stdio: 'ignore', env }))
    // Round 0 is dropped: six rounds leave five times for each client.
    if (round > 0)
      for (const [name, took] of [
        ['installed', installed],
        ['source', source],
      ] as const)
        times[name].push(took)
  }
  // Ends before the folder is removed, because the service keeps its state in there.
  service.program.kill('SIGTERM')
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  return [
    {
      name: 'start of the installed client to its first painted page',
      value: median(times.installed),
      unit: 'ms',
      yardstick: { name: '`npm start`', value: median(times.source) },
      aim: 'at most 0.6 times',
    },
  ]
}
