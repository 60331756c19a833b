import { mkdirSync } from 'node:fs'
import http from 'node:http'
import module from 'node:module'
import path from 'node:path'
import { launchChromium } from '#shell/chromium/launch.ts'
import { useOfficeProxy } from '#shell/chromium/officeProxy.ts'
import { becomeOnlyClient, type OnlyClient } from '#shell/chromium/onlyClient.ts'
import { messageOf } from './core/failures.ts'
import { machine } from './core/machine.ts'

// The browser takes the longest, so it starts first, and the client's own modules load meanwhile: only what this file
// imports by itself has to be there before. Compiled modules are kept between starts.
module.enableCompileCache()
// That cache is for the client's own, not for every program that it starts.
delete process.env.NODE_COMPILE_CACHE
// Offices that look into encrypted connections have a certificate of their own, which the system knows. The client's start
// program says the same for the client.
process.env.NODE_USE_SYSTEM_CA ??= '1'

/** Where programs of this system keep what belongs to one user. */
function resolveDataFolder(): string {
  const { env, homeDir, platform } = machine()
  if (env.QUELVAR_DATA_DIR) return path.resolve(env.QUELVAR_DATA_DIR)
  if (platform === 'win32') return path.join(env.APPDATA || path.join(homeDir, 'AppData', 'Roaming'), 'quelvar')
  if (platform === 'darwin') return path.join(homeDir, 'Library', 'Application Support', 'quelvar')
  return path.join(env.XDG_CONFIG_HOME || path.join(homeDir, '.config'), 'quelvar')
}

let onlyClient: OnlyClient | undefined

async function start(): Promise<void> {
  const dataFolder = resolveDataFolder()
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  // Some systems take a moment to tell, and the browser has to know.
  const proxyFound = useOfficeProxy(machine())
  onlyClient = await becomeOnlyClient(dataFolder)
  if (!onlyClient) {
    process.stdout.write('Quelvar is open already: its window has come to the front.\n')
    process.exit(0)
  }
  // Loading modules holds everything else up, so the browser has to be on its way before.
  const proxy = await proxyFound
  const launched = await launchChromium({ dataFolder, proxy })
  if (proxy) http.setGlobalProxyFromEnv()
  const [{ createChromiumShell }, { describeClient, showClient, startClient }] = await Promise.all([
    import('#shell/chromium/index.ts'),
    import('./client.ts'),
  ])
  await startClient(await createChromiumShell({ ...describeClient(), dataFolder }, launched))
  onlyClient.onAsked(showClient)
  // Whoever started the client in a terminal can tell there that the window is open.
  process.send?.('window-open')
}

start().catch(async (error: unknown) => {
  const reason = messageOf(error, 'quelvar 无法启动。')
  process.stderr.write(`${reason}\n`)
  onlyClient?.release()
  // Whoever started the client by its icon sees no terminal.
  const { showStartFailure } = await import('#shell/chromium/failureWindow.ts')
  await showStartFailure(reason).catch(() => undefined)
  process.exit(1)
})
