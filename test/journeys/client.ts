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
  program: ChildProcess
  /** Looks at the window anew: a page that was lost and came back is another one to a test. */
  connect: () => Promise<Page>
  /** Saves what the window shows under out/journeys. */
  picture: (name: string) => Promise<void>
  /** Ends the client as its starter does, without a question, and waits until it is gone. */
  quit: () => Promise<void>
}

/**
 * Programs of the desktop that a test must not start, and ways out to the network that would only cost time.
 * The opener notes what it was given.
 */
function createDecoys(folder: string): { folder: string; opened: () => string[] } {
  const notes = path.join(folder, 'opened.txt')
  const decoys = { 'xdg-open': `printf '%s\n' "$1" >> '${notes}'`, curl: 'exit 6', wget: 'exit 4' }
  fs.mkdirSync(folder)
  for (const [name, body] of Object.entries(decoys)) fs.writeFileSync(path.join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 })
  return { folder, opened: () => (fs.existsSync(notes) ? fs.readFileSync(notes, 'utf8').trim().split('\n') : []) }
}

/** A user's machine with nothing on it: an empty home, and the maker's service beside it. */
export async function createUserMachine() {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-journey-'))
  const home = path.join(root, 'home')
  fs.mkdirSync(home)
  const decoys = createDecoys(path.join(root, 'decoys'))
  const service = await startLocalService({ QUELVAR_SERVICE_STATE: path.join(root, 'service'), QUELVAR_SERVICE_CONTROL: '1' }, 'pipe')
  const running = new Set<ChildProcess>([service.program])
  const clientEnv = { ...service.clientEnv, PATH: `${decoys.folder}${path.delimiter}${service.clientEnv.PATH}`, HOME: home, XDG_CONFIG_HOME: undefined }

  async function startClient({ browserArguments = '', ...env }: Record<string, string> = {}): Promise<Client> {
    const automation = path.join(root, `automation-${running.size}-${Date.now()}`)
    const client = startProgram('src/host/main.ts', {
      ...clientEnv,
      QUELVAR_BROWSER_ARGUMENTS: `${clientEnv.QUELVAR_BROWSER_ARGUMENTS} ${browserArguments}`,
      QUELVAR_AUTOMATION: automation, QUELVAR_HEADLESS: '1', ...env,
    }, 'pipe')
    running.add(client)
    client.once('exit', () => running.delete(client))
    let output = ''
    client.stderr!.on('data', (chunk) => { output += chunk })
    const address = await waitForFile(automation, client, () => output)
    let browser: Browser | undefined
    const opened: Client = {
      page: undefined!,
      program: client,
      async connect() {
        await browser?.close()
        browser = await chromium.connectOverCDP(address)
        opened.page = await findPage(browser)
        opened.page.setDefaultTimeout(15_000)
        // Otherwise the driver would answer the questions that are the client's.
        opened.page.on('dialog', () => undefined)
        return opened.page
      },
      async picture(name) {
        fs.mkdirSync(PICTURES, { recursive: true })
        await opened.page.screenshot({ path: path.join(PICTURES, `${name}.png`) })
      },
      quit: () => end(client),
    }
    await opened.connect()
    return opened
  }

  return {
    home,
    /** For a program that talks to the service as the client's host does. */
    clientEnv,
    startClient,
    control: service.control,
    signIn: service.signIn,
    /** What the system's opener was asked to open. */
    opened: decoys.opened,
    /** The client's log of this machine, for a test that failed. */
    readLog: () => readNewestLog(path.join(home, '.quelagent', '.brimlet', 'logs')),
    async release() {
      await Promise.all([...running].map(end))
      fs.rmSync(root, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
export type UserMachine = Awaited<ReturnType<typeof createUserMachine>>

async function end(program: ChildProcess): Promise<void> {
  if (program.exitCode !== null || program.signalCode !== null) return
  const ended = once(program, 'exit')
  program.kill('SIGTERM')
  await ended
}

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
