import { mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { WorkflowSettings } from '#bridge/index.ts'
import { createChromiumShell } from '#shell/chromium/index.ts'
import { registerChannels } from './core/channelRegistry.ts'
import { installApplicationHooks } from './core/lifecycle.ts'
import { safeParseJson } from './core/looseJson.ts'
import { machine } from './core/machine.ts'
import { createWindow, type ClientPage } from './core/mainWindow.ts'
import { deriveApiBaseUrlFallback, resolveExpectedDiriDuzuProviderBaseUrl } from './core/makerService.ts'
import { rememberSecret } from './core/redact.ts'
import { messageOf } from './core/releases.ts'
import { useShell } from './core/shellAccess.ts'
import { closeGatewayControlRpc } from './gateway/controlConnection.ts'
import { gatewayQuitSteps } from './gateway/stop.ts'

// Compiled modules are kept between starts, which halves the time to the window.
import module from 'node:module'
module.enableCompileCache()

const ROOT = path.resolve(import.meta.dirname, '..', '..')
const { env, homeDir, platform } = machine()

/** Where programs of this system keep what belongs to one user. */
function resolveDataFolder(): string {
  if (env.QUELVAR_DATA_DIR) return path.resolve(env.QUELVAR_DATA_DIR)
  if (platform === 'win32') return path.join(env.APPDATA || path.join(homeDir, 'AppData', 'Roaming'), 'quelvar')
  if (platform === 'darwin') return path.join(homeDir, 'Library', 'Application Support', 'quelvar')
  return path.join(env.XDG_CONFIG_HOME || path.join(homeDir, '.config'), 'quelvar')
}

/** QUELVAR_WORKFLOWS: a JSON record with the service's address and keys. */
function readWorkflowSettings(): WorkflowSettings {
  const settings = safeParseJson(env.QUELVAR_WORKFLOWS ?? '') as WorkflowSettings | null
  const { baseUrl = '', ...keys } = settings ?? {}
  Object.values(keys).forEach(rememberSecret)
  return { baseUrl, ...keys }
}

function describePage(version: string): ClientPage {
  const developmentServer = env.QUELVAR_PAGE_SERVER
  return {
    source: developmentServer ? { address: developmentServer } : { folder: path.join(ROOT, 'out', 'page'), entry: 'index.html' },
    bridgeScriptPath: path.join(ROOT, 'out', 'bridge', 'launcher.js'),
    buildValues: {
      apiBaseUrl: deriveApiBaseUrlFallback(),
      llmApiBaseUrl: resolveExpectedDiriDuzuProviderBaseUrl(),
      version,
      ...(env.QUELVAR_OFFICIAL_ACCOUNT_QR_URL ? { officialAccountQrUrl: env.QUELVAR_OFFICIAL_ACCOUNT_QR_URL } : {}),
      workflows: readWorkflowSettings(),
    },
  }
}

async function start(): Promise<void> {
  const { version } = JSON.parse(readFileSync(path.join(ROOT, 'package.json'), 'utf8')) as { version: string }
  const dataFolder = resolveDataFolder()
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const shell = await createChromiumShell({
    name: 'quelvar', version, isPackaged: false, applicationFolder: ROOT, resourcesFolder: path.join(ROOT, 'out'), dataFolder,
  })
  useShell(shell)
  registerChannels()
  installApplicationHooks({
    stopBrowserConnection() {},
    closeGatewayControl: closeGatewayControlRpc,
    closeServices: [],
    ...gatewayQuitSteps,
  })
  await shell.app.whenReady()
  await createWindow(describePage(version))
}

// Whoever started the client ends it by a signal, by its IPC channel, or by dying.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => process.exit(0))
if (process.channel) {
  process.on('disconnect', () => process.exit(0))
  process.channel.unref()
}

start().catch((error: unknown) => {
  process.stderr.write(`${messageOf(error, 'Quelvar could not start.')}\n`)
  process.exit(1)
})
