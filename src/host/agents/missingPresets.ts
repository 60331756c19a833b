import { readWorkspaceQuelvarConfig, updateWorkspaceQuelvarConfig } from '../config/workspaceConfig.ts'
import { textsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'

/**
 * The colleagues whom the first run still owes its user, by their ids, in "quelvar.json" of the main workspace. They are
 * noted before anything else is done, and each is struck off once it is there: no kill loses one.
 */
const KEY = 'missingPresetAgents'

export const listMissingPresets = (config: JsonRecord): string[] => textsOf(config[KEY])

export function noteMissingPresets(agentIds: string[]): void {
  updateWorkspaceQuelvarConfig(clientPaths().DEFAULT_MAIN_WORKSPACE, (config) => {
    if (agentIds.length > 0) config[KEY] = agentIds
    else delete config[KEY]
  })
}

/** It has come, or its user has sent it away: nobody brings it again. */
export function strikeOffMissingPreset(agentId: string): void {
  const missing = listMissingPresets(readWorkspaceQuelvarConfig(clientPaths().DEFAULT_MAIN_WORKSPACE))
  if (missing.includes(agentId)) noteMissingPresets(missing.filter((id) => id !== agentId))
}
