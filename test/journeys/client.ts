import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { startLocalService, startProgram } from '../../scripts/localService.ts'

const ROOT = path.resolve(import.meta.dirname, '..', '..')
const PICTURES = path.join(ROOT, 'out', 'journeys')

export type Client = {
  page: Page
  /** Saves what the window shows under out/journeys. */
  picture: (name: string) => Promise<void>
  /** Closes the window as a user does, confirming, and waits until the client has ended. */
  quit: () => Promise<void>
}

/** A user's machine with nothing on it: an empty home, and the maker's service beside it. */
export async function createUserMachine() {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-journey-'))
  const home = path.join(root, 'home')
  fs.mkdirSync(home)
  const service = await startLocalService({ QUELVAR_SERVICE_STATE: path.join(root, 'service'), QUELVAR_SERVICE_CONTROL: '1' }, 'pipe')
  const running = new Set<ChildProcess>([service.program])

  async function startClient(env: Record<string, string> = {}): Promise<Client> {
    const automation = path.join(root, `automation-${running.size}-${Date.now()}`)
    const client = startProgram('src/host/main.ts', { ...service.clientEnv, HOME: home, QUELVAR_AUTOMATION: automation, QUELVAR_HEADLESS: '1', ...env }, 'pipe')
    running.add(client)
    let output = ''
    client.stderr!.on('data', (chunk) => { output += chunk })
    const address = await waitForFile(automation, client, () => output)
    const browser = await chromium.connectOverCDP(address)
    const page = await findPage(browser)
    page.setDefaultTimeout(15_000)
    return {
      page,
      async picture(name) {
        fs.mkdirSync(PICTURES, { recursive: true })
        await page.screenshot({ path: path.join(PICTURES, `${name}.png`) })
      },
      async quit() {
        const ended = client.exitCode === null ? once(client, 'exit') : Promise.resolve()
        client.kill('SIGTERM')
        await ended
        running.delete(client)
      },
    }
  }

  return {
    home,
    startClient,
    control: service.control,
    /** The client's log of this machine, for a test that failed. */
    readLog: () => readNewestLog(path.join(home, '.quelagent', '.brimlet', 'logs')),
    async release() {
      await Promise.all([...running].map(async (program) => {
        if (program.exitCode !== null) return
        const ended = once(program, 'exit')
        program.kill('SIGTERM')
        await ended
      }))
      fs.rmSync(root, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
export type UserMachine = Awaited<ReturnType<typeof createUserMachine>>

async function waitForFile(file: string, program: ChildProcess, output: () => string): Promise<string> {
  for (let tries = 0; tries < 300; tries++) {
    if (program.exitCode !== null) throw new Error(`The client ended at its start: ${output()}`)
    const text = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
    if (text) return text
    await new Promise((resolve) => { setTimeout(resolve, 50) })
  }
  throw new Error(`The client's window did not come up: ${output()}`)
}

async function findPage(browser: Browser): Promise<Page> {
  const context = browser.contexts()[0]!
  return context.pages()[0] ?? context.waitForEvent('page')
}

function readNewestLog(folder: string): string {
  const newest = fs.existsSync(folder) ? fs.readdirSync(folder).sort().at(-1) : undefined
  return newest ? fs.readFileSync(path.join(folder, newest), 'utf8') : '(no launcher log)'
}
