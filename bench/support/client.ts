import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { once } from 'node:events'
import type { ChildProcess } from 'node:child_process'
import { chromium, type Browser, type Page } from 'playwright-core'
import { startProgram } from '../../scripts/localService.ts'

export const median = (values: number[]) => [...values].sort((left, right) => left - right)[Math.floor(values.length / 2)]!
export const wait = (ms: number) => new Promise<void>((resolve) => { setTimeout(resolve, ms) })

export function createBenchFolder() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-bench-'))
  return { folder, remove: () => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 }) }
}

export type RunningClient = { program: ChildProcess; startedAt: number; page: Page; end(): Promise<void> }

/**
 * Starts a program of ours that opens the client's window. `settleMs` passes between the window's start and the first
 * look at it, so that looking costs the start nothing.
 */
export async function openClient(script: string, folder: string, env: Record<string, string | undefined> = {}, settleMs = 0): Promise<RunningClient> {
  const automation = path.join(folder, `automation-${process.hrtime.bigint()}`)
  const startedAt = Date.now()
  const program = startProgram(script, { HOME: folder, XDG_CONFIG_HOME: undefined, QUELVAR_HEADLESS: '1', QUELVAR_AUTOMATION: automation, ...env }, 'pipe')
  program.stderr!.on('data', (text) => process.stderr.write(text))
  while (!fs.existsSync(automation) || fs.readFileSync(automation, 'utf8') === '') {
    if (program.exitCode !== null) throw new Error('The client ended at its start')
    await wait(10)
  }
  await wait(settleMs)
  const browser: Browser = await chromium.connectOverCDP(fs.readFileSync(automation, 'utf8'))
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? await context.waitForEvent('page')
  return {
    program, startedAt, page,
    async end() {
      const ended = once(program, 'exit')
      program.kill('SIGTERM')
      await ended
    },
  }
}

/** When the page showed its first content, by the clock of the machine. The expression runs in the page. */
export const FIRST_CONTENT = `new Promise((resolve) => new PerformanceObserver((list) => {
  const entry = list.getEntriesByName('first-contentful-paint')[0]
  if (entry) resolve(performance.timeOrigin + entry.startTime)
}).observe({ type: 'paint', buffered: true }))`
