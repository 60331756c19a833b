// Runs functions of the gateway's own modules for the host, in a process of the gateway's runtime.
// Plain script: somebody waits for the client to start, and types would double the time that this takes.
import { pathToFileURL } from 'node:url'

const isFunction = (value) => typeof value === 'function'

/** Builds spread one module over several files and shorten the names of its exports: a function also counts under its own name. */
function findOperation(modules, name) {
  for (const module of modules) {
    const found = isFunction(module[name])
      ? module[name]
      : Object.values(module).find((value) => isFunction(value) && value.name.trim() === name)
    if (found) return found
  }
  return undefined
}

const textOfFailure = (error) => (error instanceof Error ? error.message : String(error))

async function answer({ files, find, name, args }) {
  const loads = await Promise.allSettled(files.map((file) => import(pathToFileURL(file).href)))
  // A file that cannot be loaded is passed over: another one may hold what is wanted.
  const modules = loads.flatMap((load) => (load.status === 'fulfilled' ? [load.value] : []))
  if (find) {
    const failed = loads.find((load) => load.status === 'rejected')
    return {
      found: find.filter((wanted) => findOperation(modules, wanted)),
      ...(failed && { loadFailure: textOfFailure(failed.reason) }),
    }
  }
  const operation = findOperation(modules, name)
  if (!operation) throw new Error(`${name} is not there`)
  return { value: await operation(...args) }
}

process.on('message', async (request) => {
  const reply = await answer(request).catch((error) => ({ error: textOfFailure(error) }))
  process.send?.({ id: request.id, ...reply })
})
process.on('disconnect', () => process.exit())
