import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { WorkflowSettings } from '#bridge/index.ts'
import type { DesktopShell } from '#shell/index.ts'
import { closeGatewayControlRpc } from '../gateway/controlConnection.ts'
import { gatewayQuitSteps } from '../gateway/stop.ts'
import { registerChannels } from './channelRegistry.ts'
import { installApplicationHooks } from './lifecycle.ts'
import { appendLauncherLogFile, flushLauncherLogFileQueueSync } from './launcherLog.ts'
import { safeParseJson } from './looseJson.ts'
import { machine } from './machine.ts'
import { createWindow, type ClientPage } from './mainWindow.ts'
import { deriveApiBaseUrlFallback, resolveExpectedDiriDuzuProviderBaseUrl } from './makerService.ts'
import { rememberSecret } from './redact.ts'
import { messageOf } from './releases.ts'
import { useShell } from './shellAccess.ts'

/** Longer than the hold in which a quit on Windows waits for the gateway. */
const LONGEST_QUIT_MS = 12_000
const SAME_WISH_MS = 1000

type ApplicationFacts = { name: string; version: string; isPackaged: boolean; applicationFolder: string; resourcesFolder: string }

/** Opens the client in the shell that the entry module has picked. */
export async function runClient(root: string, openShell: (application: ApplicationFacts) => Promise<DesktopShell>): Promise<void> {
  surviveStrayFailures()
  try {
    const { version } = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8')) as { version: string }
    const shell = await openShell({ name: 'quelvar', version, isPackaged: false, applicationFolder: root, resourcesFolder: path.join(root, 'out') })
    useShell(shell)
    registerChannels()
    installApplicationHooks({
      stopBrowserConnection() {},
      closeGatewayControl: closeGatewayControlRpc,
      closeServices: [],
      ...gatewayQuitSteps,
    })
    endWithStarter(shell)
    await shell.app.whenReady()
    await createWindow(describePage(root, version))
  } catch (error) {
    process.stderr.write(`${messageOf(error, 'Quelvar could not start.')}\n`)
    process.exit(1)
  }
}

/** A JSON record with the service's address and keys. */
function readWorkflowSettings(text = ''): WorkflowSettings {
  const settings = safeParseJson(text) as WorkflowSettings | null
  const { baseUrl = '', ...keys } = settings ?? {}
  Object.values(keys).forEach(rememberSecret)
  return { baseUrl, ...keys }
}

function describePage(root: string, version: string): ClientPage {
  const { env } = machine()
  const developmentServer = env.QUELVAR_PAGE_SERVER
  return {
    source: developmentServer ? { address: developmentServer } : { folder: path.join(root, 'out', 'page'), entry: 'index.html' },
    bridgeScriptPath: path.join(root, 'out', 'bridge', 'launcher.js'),
    buildValues: {
      apiBaseUrl: deriveApiBaseUrlFallback(),
      llmApiBaseUrl: resolveExpectedDiriDuzuProviderBaseUrl(),
      version,
      ...(env.QUELVAR_OFFICIAL_ACCOUNT_QR_URL ? { officialAccountQrUrl: env.QUELVAR_OFFICIAL_ACCOUNT_QR_URL } : {}),
      workflows: readWorkflowSettings(env.QUELVAR_WORKFLOWS),
    },
  }
}

/** One forgotten failure somewhere must not take the user's window away. */
function surviveStrayFailures(): void {
  const note = (error: unknown) => { appendLauncherLogFile('stderr', `[host] unexpected failure: ${error instanceof Error ? error.stack : String(error)}\n`) }
  process.on('uncaughtException', note)
  process.on('unhandledRejection', note)
  process.on('exit', flushLauncherLogFileQueueSync)
}

/** Whoever started the client ends it by a signal, by its IPC channel, or by dying. That is a quit like any other. */
function endWithStarter({ app }: DesktopShell): void {
  let askedAt = 0
  const quit = () => {
    // One Ctrl+C arrives several times, from the terminal and from every program above; a later one is impatience.
    if (askedAt > 0) {
      if (Date.now() - askedAt > SAME_WISH_MS) process.exit(0)
      return
    }
    askedAt = Date.now()
    setTimeout(() => process.exit(0), LONGEST_QUIT_MS).unref()
    app.quit()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)
  if (process.channel) {
    process.on('disconnect', quit)
    process.channel.unref()
  }
}
