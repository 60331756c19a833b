// The commands around the background service. Whoever calls them waits for the gateway, so they load little.
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { writeFileAtomic } from './atomic-files.js'
import { readLockOwner, stopLockOwner } from './gateway-lock.js'
import { resolveConfigPath, resolveStateDir } from './paths-state.js'

const servicePath = () => path.join(resolveStateDir(), 'service', 'gateway.json')
const isInstalled = () => fs.existsSync(servicePath())

/** The service: a gateway in the background that no terminal or other program owns. */
function startService() {
  const log = path.join(resolveStateDir(), 'logs', 'gateway.log')
  fs.mkdirSync(path.dirname(log), { recursive: true })
  const output = fs.openSync(log, 'a', 0o600)
  const entry = fileURLToPath(new URL('../diriduzu.mjs', import.meta.url))
  spawn(process.execPath, [entry, 'gateway', 'run', '--allow-unconfigured'], { cwd: resolveStateDir(), detached: true, stdio: ['ignore', output, output], windowsHide: true }).unref()
  fs.closeSync(output)
}

function requireService() {
  if (!isInstalled()) throw new Error('Gateway service not installed. Start with: diriduzu gateway install')
}

async function findConsoleAddress() {
  const { resolveEndpoint } = await import('./gateway-server.js')
  const { scheme, host, port, token } = resolveEndpoint()
  // What a program reads ends up in logs; only a person at a terminal gets the token.
  const fragment = token && process.stdout.isTTY ? `#token=${encodeURIComponent(token)}` : ''
  return `${scheme}://${host === '0.0.0.0' ? '127.0.0.1' : host}:${port}/${fragment}`
}

export const serviceCommands = {
  'gateway install'({ print }) {
    if (isInstalled()) return print('Gateway service already installed.')
    writeFileAtomic(servicePath(), `${JSON.stringify({ installedAt: new Date().toISOString() })}\n`)
    return print('Gateway service installed.')
  },
  async 'gateway uninstall'({ print }) {
    await stopLockOwner()
    fs.rmSync(servicePath(), { force: true })
    return print('Gateway service removed.')
  },
  'gateway start'({ print }) {
    requireService()
    const pid = readLockOwner()
    if (pid) return print(`The gateway is running (pid ${pid}).`)
    startService()
    return print('Gateway service started.')
  },
  async 'gateway restart'({ print }) {
    requireService()
    await stopLockOwner()
    startService()
    return print('Gateway service restarted.')
  },
  async 'gateway stop'({ print }) {
    const pid = await stopLockOwner()
    return print(pid ? `Stopped the gateway (pid ${pid}).` : 'No gateway was running.')
  },
  async 'gateway status'({ options, print }) {
    const pid = readLockOwner()
    const status = { running: pid > 0, ...(pid && { pid }), serviceInstalled: isInstalled(), url: await findConsoleAddress(), config: resolveConfigPath() }
    if (options.json) return print(status)
    return print([`Gateway: ${pid ? `running (pid ${pid})` : 'not running'}`, `Service: ${status.serviceInstalled ? 'installed' : 'not installed'}`, `Console: ${status.url}`, `Config:  ${status.config}`].join('\n'))
  },
  dashboard: async ({ print }) => print(`Dashboard URL: ${await findConsoleAddress()}`),
}
