import fs from 'node:fs'
import path from 'node:path'
import type { Launcher } from '../src/bridge/index.ts'
import { build } from '../scripts/build.ts'
import { createBenchFolder, median, openClient, wait } from './support/client.ts'

declare const launcher: Launcher

const LINES = 100_000
const RUNS = 5
const IDLE_MS = 10_000

/** Runs in the page: counts the log lines that reach it. */
function countLines(): void {
  const seen = { lines: 0 }
  Object.assign(globalThis, { seen })
  launcher.onLog((_type, text) => {
    seen.lines += text.split('[bench]').length - 1
  })
}

/** Runs in the page: counts the pictures that it draws until so many lines are there, for a second at least. */
function countPictures(lines: number): Promise<number> {
  const { seen, requestAnimationFrame } = globalThis as unknown as {
    seen: { lines: number }
    requestAnimationFrame(draw: () => void): void
  }
  return new Promise((resolve) => {
    let pictures = 0
    const startedAt = performance.now()
    const draw = () => {
      pictures++
      const passed = performance.now() - startedAt
      if ((seen.lines < lines || passed < 1000) && passed < 20_000) requestAnimationFrame(draw)
      else resolve((pictures * 1000) / passed)
    }
    requestAnimationFrame(draw)
  })
}

const countInFiles = (folder: string) =>
  fs
    .readdirSync(folder)
    .reduce((sum, name) => sum + fs.readFileSync(path.join(folder, name), 'utf8').split('[bench]').length - 1, 0)

/** Processor time of a process in milliseconds, and its memory in MB. */
function readLoad(pid: number): { cpuMs: number; memory: number } {
  const fields = fs.readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
  const memory = Number(/VmRSS:\s+(\d+)/.exec(fs.readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024
  return { cpuMs: (Number(fields[11]) + Number(fields[12])) * 10, memory }
}

/** A burst of log lines, and what the host needs when nothing happens. */
export async function run() {
  await build()
  const { folder, remove } = createBenchFolder()
  const { program, page, end } = await openClient(folder, {
    VITE_API_BASE_URL: 'http://127.0.0.1:9',
    NODE_OPTIONS: `--import ${path.join(import.meta.dirname, 'support', 'burst.ts')}`,
  })
  try {
    await page.waitForFunction('typeof launcher === "object"')
    // Some eight seconds after the start the engine gives back what the start has left over; only then it rests.
    await wait(12_000)
    const before = readLoad(program.pid!)
    await wait(IDLE_MS)
    const after = readLoad(program.pid!)

    await page.evaluate(countLines)
    const busy: number[] = []
    const calm: number[] = []
    for (let run = 1; run <= RUNS; run++) {
      calm.push(await page.evaluate(countPictures, 0))
      const pictures = page.evaluate(countPictures, run * LINES)
      program.send(LINES)
      busy.push(await pictures)
    }
    const received = await page.evaluate(() => (globalThis as unknown as { seen: { lines: number } }).seen.lines)
    await wait(500)
    const written = countInFiles(path.join(folder, '.quelagent', '.brimlet', 'logs'))
    return [
      {
        name: `pictures a second while ${LINES.toLocaleString('en')} log lines arrive at once`,
        value: median(busy),
        unit: 'fps',
        yardstick: { name: 'the same page at rest', value: median(calm) },
        aim: '60, as at rest',
      },
      { name: 'log lines that did not reach the page', value: RUNS * LINES - received, unit: 'lines', aim: 'none' },
      { name: 'log lines that did not reach the file', value: RUNS * LINES - written, unit: 'lines', aim: 'none' },
      { name: 'memory of the host at rest', value: after.memory, unit: 'MB' },
      {
        name: 'processor time of the host at rest',
        value: (after.cpuMs - before.cpuMs) / (IDLE_MS / 1000),
        unit: 'ms in a second',
      },
    ]
  } finally {
    await end()
    remove()
  }
}
