import type { ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import { ignoreFailure } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { prepareCommandSpawn, startPlanned, type SpawnPlan } from './commands.ts'
import type { Variables } from './environment.ts'

/**
 * A script runtime takes longer to come up than the gateway's short commands take to run. So one comes up before it is
 * needed, and waits for its command.
 */

const SCRIPT = fileURLToPath(new URL('spareRuntime.mjs', import.meta.url))
const IDLE_MS = 20_000

type Spare = { child: ChildProcess; command: string; idle: NodeJS.Timeout }
let spare: Spare | undefined

/** Never fails: a command that finds none starts in the ordinary way, and tells what is wrong. */
export const prepareSpareRuntime = (): void => ignoreFailure(startSpare)

function startSpare(): void {
  if (spare) return
  const plan = prepareCommandSpawn('diriduzu')
  const child = startPlanned({ ...plan, args: [SCRIPT] }, { cwd: machine().homeDir, stdio: ['pipe', 'pipe', 'pipe'] })
  // It ends at the end of its input, with the host too.
  const prepared: Spare = {
    child,
    command: plan.command,
    idle: setTimeout(() => {
      takeSpare()?.stdin?.end()
    }, IDLE_MS).unref(),
  }
  spare = prepared
  const forget = () => {
    if (spare === prepared) spare = undefined
  }
  child.on('error', forget)
  child.on('exit', forget)
  child.stdin?.on('error', forget)
  // Nothing of it may keep the host from ending.
  child.unref()
  for (const stream of child.stdio) (stream as Socket | null)?.unref()
}

function takeSpare(): ChildProcess | undefined {
  const taken = spare
  spare = undefined
  clearTimeout(taken?.idle)
  return taken?.child
}

/** The command's process, if a runtime waits for one. */
export function startInSpareRuntime({ command, args, env }: SpawnPlan, wholeEnv: Variables): ChildProcess | undefined {
  if (spare?.command !== command) return undefined
  const child = takeSpare()
  child?.stdin?.end(JSON.stringify({ args, env: { ...wholeEnv, ...env } }))
  return child
}
