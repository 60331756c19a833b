import path from 'node:path'
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { createEdit, listOf, readSection, recordsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, findInThisHome } from '../core/clientHome.ts'
import { isHeldFile } from '../core/heldFiles.ts'
import { logLine } from '../core/launcherLog.ts'
import { isPlainObject, replaceStateFile } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'
import { listSubfolders } from '../runtime/workspaceRules.ts'

// People copy their home to a new computer, or get another name there. The gateway's files then name folders of the former
// home, which it may not even make here: it would not start, and the conversations would seem empty.

function moveFields(records: JsonRecord[], fields: string[]): boolean {
  const edit = createEdit()
  for (const record of records)
    for (const field of fields) {
      const own = findInThisHome(record[field])
      if (own) edit.set(record, field, own)
    }
  return edit.changed
}

function moveConfig(config: JsonRecord): boolean {
  const agents = readSection(config, 'agents')
  const load = readSection(config, 'plugins', 'load')
  const plugins = listOf(load.paths)
  const namesOtherPlugins = plugins.some(findInThisHome)
  if (namesOtherPlugins) load.paths = [...new Set(plugins.map((place) => findInThisHome(place) ?? place))]
  const records = [readSection(agents, 'defaults'), ...recordsOf(agents.list)]
  return moveFields(records, ['workspace', 'agentDir']) || namesOtherPlugins
}

function moveSessions(store: string): void {
  try {
    const sessions: unknown = JSON.parse(readAnyText(store))
    if (isPlainObject(sessions) && moveFields(recordsOf(Object.values(sessions)), ['sessionFile']))
      replaceStateFile(store, `${JSON.stringify(sessions, null, 2)}\n`)
  } catch (error) {
    // Its conversations would seem empty for good: the next start has to come back to it. A missing or damaged one names nothing.
    if (isHeldFile(error, store)) throw error
  }
}

/** Before the gateway starts. The configuration comes last: it tells whether there is anything to do. */
export function settleCopiedHome(): void {
  if (!moveConfig(loadDiriDuzuRuntimeConfig())) return
  for (const agent of listSubfolders(clientPaths().AGENTS_DIR))
    moveSessions(path.join(agent, 'sessions', 'sessions.json'))
  updateRuntimeConfig(moveConfig)
  logLine('这里的设置来自另一台电脑或另一个用户名，其中的文件夹已改为当前用户的')
}
