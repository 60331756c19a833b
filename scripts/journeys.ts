import { spawnSync } from 'node:child_process'
import { ensureBrowser } from './browser.ts'
import { build } from './build.ts'
import { ROOT } from './prepare.mjs'

/**
 * A client looks after the one gateway of its machine: always the same port, and whatever looks like a gateway is its
 * own. On Linux the journeys get a network and a process list of their own, so that a client in use here is left
 * alone and nothing outlives them.
 */
const isRoot = process.getuid?.() === 0
const OWN_MACHINE = ['--net', '--pid', '--fork', '--mount-proc', '--kill-child', ...(isRoot ? [] : ['--user', '--map-root-user'])]
const WITH_LOOPBACK = ['sh', '-c', 'ip link set lo up && exec "$@"', 'sh']

function findOwnMachine(): string[] {
  const command = ['unshare', ...OWN_MACHINE, ...WITH_LOOPBACK]
  const isOffered = process.platform === 'linux' && spawnSync(command[0]!, [...command.slice(1), 'true'], { stdio: 'ignore' }).status === 0
  return isOffered ? command : []
}

const browser = ensureBrowser()
await build()
const [program, ...args] = [
  ...findOwnMachine(), process.execPath, 'node_modules/vitest/vitest.mjs', 'run', '--project', 'journeys', ...process.argv.slice(2),
]
// All clients of a machine share one port, whatever number of workers was asked for.
const env = { ...process.env, QUELVAR_BROWSER: browser, VITEST_MAX_WORKERS: '1' }
const { status } = spawnSync(program!, args, { cwd: ROOT, stdio: 'inherit', env })
process.exitCode = status ?? 1
