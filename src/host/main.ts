import { homedir } from 'node:os'
import path from 'node:path'
import { launchChromium } from '#shell/chromium/launch.ts'

const ROOT = path.resolve(import.meta.dirname, '..', '..')
// The cache of compiled modules is for the client's own, not for every program that it starts.
delete process.env.NODE_COMPILE_CACHE

// The browser takes longer than all the rest, so it starts first and the host's modules load meanwhile.
const dataFolder = resolveDataFolder(process)
const launched = launchChromium({ dataFolder })
launched.catch(() => undefined)

const [{ createChromiumShell }, { runClient }] = await Promise.all([import('#shell/chromium/index.ts'), import('./core/start.ts')])
await runClient(ROOT, (application) => createChromiumShell({ ...application, dataFolder }, launched))

/** Where programs of this system keep what belongs to one user. */
function resolveDataFolder({ env, platform }: { env: NodeJS.ProcessEnv; platform: NodeJS.Platform }): string {
  const home = homedir()
  if (env.QUELVAR_DATA_DIR) return path.resolve(env.QUELVAR_DATA_DIR)
  if (platform === 'win32') return path.join(env.APPDATA || path.join(home, 'AppData', 'Roaming'), 'quelvar')
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support', 'quelvar')
  return path.join(env.XDG_CONFIG_HOME || path.join(home, '.config'), 'quelvar')
}
