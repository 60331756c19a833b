import { preferQuelAgentHomePath } from '../core/clientHome.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { createEdit, readSection, recordsOf, textOf, type JsonRecord } from './values.ts'

/** Agents that were made in the gateway's old home have moved to the client home, and so have their paths. */
function preferClientHome(agent: JsonRecord): boolean {
  const edit = createEdit()
  for (const field of ['workspace', 'agentDir']) {
    const stored = textOf(agent[field])
    const preferred = preferQuelAgentHomePath(stored)
    if (stored !== '' && preferred !== stored) edit.set(agent, field, preferred)
  }
  return edit.changed
}

export function normalizeAgentHomePathFields<Agent>(agent: Agent): Agent {
  if (!isPlainObject(agent)) return agent
  const copy = { ...agent }
  preferClientHome(copy)
  return copy
}

/** The same for every agent of a configuration, in place. */
export const normalizeRuntimeAgentHomePathPreferences = (config: unknown): boolean =>
  recordsOf(readSection(config, 'agents').list).map(preferClientHome).includes(true)
