// Runs functions of the gateway's own modules for the host, in a process of the gateway's runtime.
import { pathToFileURL } from 'node:url'
import type { PackageFunction, PackageModule } from '../gateway/packageModules.ts'

/** With `find` it tells which of these functions there are, else it calls the one that `name` names. */
export type ModuleRequest = { id: number; files: string[] } & ({ find: readonly string[] } | { name: string; args: unknown[] })
export type ModuleReply = { id: number; found?: string[]; loadFailure?: string; value?: unknown; error?: string }

/** Builds spread one module over several files and shorten the names of its exports: a function also counts under its own name. */
function findOperation(modules: PackageModule[], name: string): PackageFunction | undefined {
  const isWanted = (value: unknown): value is PackageFunction => typeof value === 'function'
  for (const module of modules) {
    const found = isWanted(module[name]) ? module[name] : Object.values(module).filter(isWanted).find((value) => value.name.trim() === name)
    if (found) return found
  }
  return undefined
}

const textOfFailure = (error: unknown) => (error instanceof Error ? error.message : String(error))

async function answer(request: ModuleRequest): Promise<Omit<ModuleReply, 'id'>> {
  const loads = await Promise.allSettled(request.files.map((file) => import(pathToFileURL(file).href) as Promise<PackageModule>))
  // A file that cannot be loaded is passed over: another one may hold what is wanted.
  const modules = loads.flatMap((load) => (load.status === 'fulfilled' ? [load.value] : []))
  if ('find' in request) {
    const failed = loads.find((load) => load.status === 'rejected')
    return { found: request.find.filter((name) => findOperation(modules, name)), ...(failed ? { loadFailure: textOfFailure(failed.reason) } : {}) }
  }
  const operation = findOperation(modules, request.name)
  if (!operation) throw new Error(`${request.name} is not there`)
  return { value: await operation(...request.args) }
}

process.on('message', (request: ModuleRequest) => {
  void answer(request)
    .catch((error: unknown) => ({ error: textOfFailure(error) }))
    .then((reply) => process.send?.({ id: request.id, ...reply } satisfies ModuleReply))
})
process.on('disconnect', () => process.exit())
