import type { ChildProcess } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { endChildProcess, resolveStrictManagedDiriDuzuSpawn, startPlanned } from '../runtime/commands.ts'

/**
 * The gateway's modules are written for its own runtime and keep state while they are loaded. So they run in a child
 * of that runtime, which serves one call after another and ends when nobody has needed it for a while.
 */

const RUNNER = fileURLToPath(new URL('moduleRunner.mjs', import.meta.url))
const IDLE_MS = 10_000
const CALL_TIMEOUT_MS = 60_000

/** With `find` the runner tells which of these functions there are, else it calls the one that `name` names. */
type Question = { files: string[] } & ({ find: readonly string[] } | { name: string; args: unknown[] })
type ModuleReply = { id: number; found?: string[]; loadFailure?: string; value?: unknown; error?: string }

export type ModuleOperation = (...args: unknown[]) => Promise<unknown>

type Waiting = { resolve(reply: ModuleReply): void; reject(error: Error): void }
type Runner = { child: ChildProcess; waiting: Map<number, Waiting>; idle?: NodeJS.Timeout }

let runner: Runner | undefined
let lastId = 0

function startRunner(): Runner {
  const { command, env } = resolveStrictManagedDiriDuzuSpawn()
  const child = startPlanned(
    { command, args: [RUNNER], shell: false },
    { env, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] },
  )
  const started: Runner = { child, waiting: new Map() }
  const end = (error: Error) => {
    if (runner === started) runner = undefined
    clearTimeout(started.idle)
    for (const { reject } of started.waiting.values()) reject(error)
  }
  child.on('message', (reply: ModuleReply) => started.waiting.get(reply.id)?.resolve(reply))
  child.on('error', end)
  child.on('exit', () => end(new Error('DiriDuzu 模块进程意外退出')))
  // Neither may keep the host from ending.
  child.unref()
  child.channel?.unref()
  return started
}

function endRunner(ended: Runner | undefined): void {
  if (!ended) return
  if (runner === ended) runner = undefined
  endChildProcess(ended.child)
}

/** At once, for whoever goes on with another gateway or another home. */
export const endGatewayModuleRunner = (): void => endRunner(runner)

async function ask(question: Question): Promise<ModuleReply> {
  const current = (runner ??= startRunner())
  clearTimeout(current.idle)
  const id = ++lastId
  let timer: NodeJS.Timeout | undefined
  try {
    const reply = await new Promise<ModuleReply>((resolve, reject) => {
      current.waiting.set(id, { resolve, reject })
      timer = setTimeout(() => {
        reject(new Error(`DiriDuzu 模块调用超时（${CALL_TIMEOUT_MS / 1000} 秒）`))
        endRunner(current) // What holds this call would hold the next one too.
      }, CALL_TIMEOUT_MS)
      current.child.send({ id, ...question }, (error) => {
        if (error) reject(error)
      })
    })
    if (reply.error !== undefined) throw new Error(reply.error)
    return reply
  } finally {
    clearTimeout(timer)
    current.waiting.delete(id)
    if (runner === current && current.waiting.size === 0)
      current.idle = setTimeout(() => endRunner(current), IDLE_MS).unref()
  }
}

/** Those of the named functions that the files offer, the first file first; and why a file could not be loaded, if one could not. */
export async function loadGatewayOperations<Name extends string>(files: string[], names: readonly Name[]) {
  const { found = [], loadFailure = '' } = await ask({ files, find: names })
  const offered = names.filter((name) => found.includes(name))
  const operations = Object.fromEntries(
    offered.map((name) => [name, async (...args: unknown[]) => (await ask({ files, name, args })).value]),
  )
  return { operations: operations as Partial<Record<Name, ModuleOperation>>, loadFailure }
}
