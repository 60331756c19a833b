import fs from 'node:fs'
import path from 'node:path'
import { clientPaths } from '../core/clientHome.ts'
import { isPlainObject, readJsonFileSafe, writeStateFile } from '../core/stateFiles.ts'

/** Names and sizes of the installed gateway's files, as they were when it last started well for the first time. */
const listFile = () => path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, '.runtime-files.json')
const GATEWAY = 'node_modules'

async function listFiles(): Promise<Record<string, number>> {
  const root = path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, GATEWAY)
  const entries = (await fs.promises.readdir(root, { recursive: true, withFileTypes: true })).filter((entry) =>
    entry.isFile(),
  )
  const files: Record<string, number> = {}
  for (const entry of entries) {
    const file = path.join(entry.parentPath, entry.name)
    files[path.relative(root, file)] = (await fs.promises.stat(file)).size
  }
  return files
}

/** The client has edited modules: what was noted before holds no longer. */
export const forgetRuntimeFiles = (): void => fs.rmSync(listFile(), { force: true })

/** After a gateway has started, so that only a copy that works is ever noted. */
export async function noteRuntimeFiles(): Promise<void> {
  if (!fs.existsSync(clientPaths().BRIMLET_NODE_RUNTIME_HOME) || fs.existsSync(listFile())) return
  writeStateFile(listFile(), JSON.stringify(await listFiles()))
}

/** Undefined when nothing was noted that could be compared. New files do no harm. */
export async function isRuntimeWhole(): Promise<boolean | undefined> {
  const noted = readJsonFileSafe(listFile(), null)
  if (!isPlainObject(noted)) return undefined
  const files = await listFiles().catch((): Record<string, number> => ({}))
  return Object.entries(noted).every(([name, size]) => files[name] === size)
}
