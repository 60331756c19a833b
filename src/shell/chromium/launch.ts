import { startBrowser, type BrowserProcess } from './browserProcess.ts'
import { buildDoor, type Door } from './door.ts'
import { findBrowser, NO_BROWSER_TEXT } from './findBrowser.mjs'
import type { OfficeProxy } from './officeProxy.ts'
import { PAGE_ORIGIN } from './pageAddress.ts'
import { readPlace } from './windowPlace.ts'

export type LaunchOptions = {
  /** Browser profiles and keys; made when it is missing. */
  dataFolder: string
  env?: NodeJS.ProcessEnv
  /** Without a display the window is drawn in memory. `QUELVAR_HEADLESS=1` asks for that too. */
  headless?: boolean
  proxy?: OfficeProxy | undefined
}
export type Launched = {
  program: string
  headless: boolean
  extraArguments: string[]
  door: Door
  proxy: OfficeProxy | undefined
  browserProcess: BrowserProcess
}

/**
 * Starts the browser, which takes longer than anything else at the start of the client. This module stands on little,
 * so an entry module can call it first and load the rest meanwhile.
 */
export async function launchChromium({
  dataFolder,
  env = process.env,
  proxy,
  ...options
}: LaunchOptions): Promise<Launched> {
  const program = findBrowser({ platform: process.platform, env })
  if (!program) throw Object.assign(new Error(NO_BROWSER_TEXT), { code: 'no-browser' })
  const hasDisplay = process.platform !== 'linux' || Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY'])
  const headless = options.headless ?? (env['QUELVAR_HEADLESS'] === '1' || !hasDisplay)
  const extraArguments = (env['QUELVAR_BROWSER_ARGUMENTS'] ?? '').split(' ').filter(Boolean)
  // The browser looks for the other kind of display first, and gives up when it is not there.
  const display = env['WAYLAND_DISPLAY'] && !env['DISPLAY'] ? ['--ozone-platform=wayland'] : []
  const door = await buildDoor()
  const browserProcess = startBrowser({
    program,
    profileFolder: dataFolder,
    startAddress: `${PAGE_ORIGIN}/`,
    roadPort: door.port,
    proxy,
    headless,
    place: readPlace(dataFolder),
    extraArguments: [...extraArguments, ...(headless ? [] : display)],
  })
  return { program, headless, extraArguments, door, proxy, browserProcess }
}
