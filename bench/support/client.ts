import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { once } from 'node:events'
import type { ChildProcess } from 'node:child_process'
import { chromium, type Browser, type Page } from 'playwright-core'
import { startProgram } from '../../scripts/localService.ts'

export const median = (values: number[]) =>
  [...values].sort((left, right) => left - right)[Math.floor(values.length / 2)]!
export const wait = (ms: number) =>
  new Promise<void>((resolve) => {
    setTimeout(resolve, ms)
  })

export function createBenchFolder() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-bench-'))
  return { folder, remove: () => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 }) }
}

export type RunningClient = { program: ChildProcess; page: Page; end(): Promise<void> }

/** Starts the client with a home of its own, module by module: what a measurement loads beside them shares them. */
export async function openClient(folder: string, env: Record<string, string | undefined> = {}): Promise<RunningClient> {
  const automation = path.join(folder, `automation-${process.hrtime.bigint()}`)
  const program = startProgram(
    'src/host/main.ts',
    { HOME: folder, XDG_CONFIG_HOME: undefined, QUELVAR_HEADLESS: '1', QUELVAR_AUTOMATION: automation, ...env },
    'pipe',
  )
  program.stderr!.on('data', (text) => process.stderr.write(text))
  while (!fs.existsSync(automation) || fs.readFileSync(automation, 'utf8') === '') {
    if (program.exitCode !== null) throw new Error('The client ended at its start')
    await wait(10)
  }
  const browser: Browser = await chromium.connectOverCDP(fs.readFileSync(automation, 'utf8'))
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? (await context.waitForEvent('page'))
  return {
    program,
    page,
    async end() {
      const ended = once(program, 'exit')
      program.kill('SIGTERM')
      await ended
    },
  }
}
