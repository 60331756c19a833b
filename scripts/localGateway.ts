import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { clientPaths } from '../src/host/core/clientHome.ts'
import { machine } from '../src/host/core/machine.ts'
import { useOwnTemporaryFolder } from '../src/host/core/temporaryFolder.ts'

const readIfAny = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '')

/**
 * The client leaves its gateway running on Linux, for the agents' jobs. One whose models come from a service that ends
 * now has no use left, and nobody would look for it.
 */
export async function stopGatewayOf(modelEndpoint: string): Promise<void> {
  const { DIRIDUZU_HOME, DIRIDUZU_RUNTIME_CONFIG_PATH, BRIMLET_NODE_RUNTIME_MODULES } = clientPaths()
  useOwnTemporaryFolder()
  const command = path.join(BRIMLET_NODE_RUNTIME_MODULES, 'diriduzu', 'diriduzu.mjs')
  if (!existsSync(command) || !readIfAny(DIRIDUZU_RUNTIME_CONFIG_PATH).includes(modelEndpoint)) return
  const env = {
    ...process.env,
    DIRIDUZU_HOME: '',
    DIRIDUZU_STATE_DIR: DIRIDUZU_HOME,
    DIRIDUZU_CONFIG_PATH: DIRIDUZU_RUNTIME_CONFIG_PATH,
    TMPDIR: machine().tmpDir,
  }
  // A client that ended while it started its gateway leaves one that is only about to come up.
  for (let attempt = 0; attempt < 2; attempt++) {
    if (attempt > 0) await pause(1000)
    // In a process group of its own, since a second Ctrl+C would end the command and not the gateway.
    const child = spawn(process.execPath, [command, 'gateway', 'stop'], {
      env,
      detached: true,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    if ((await text(child.stdout)).startsWith('Stopped')) return
  }
}
