import type { AgentRecord } from '#bridge/agents.ts'
import { firstTextOf, readSection, textOf } from '../config/values.ts'
import { isPlainObject } from '../core/stateFiles.ts'

/** What the configuration alone tells of an agent, for callers that can do without the gateway's list. */
export type MinimalAgentRecord = Pick<AgentRecord, 'id' | 'name' | 'displayName' | 'workspace' | 'agentDir'>

export function buildRuntimeConfigAgentRecord(agentId: unknown, configEntry: unknown): MinimalAgentRecord | null {
  const id = textOf(agentId)
  if (id === '' || !isPlainObject(configEntry)) return null
  const name = firstTextOf(configEntry.name, id)
  return {
    id,
    name,
    displayName: firstTextOf(readSection(configEntry, 'identity').name, name),
    workspace: textOf(configEntry.workspace),
    agentDir: textOf(configEntry.agentDir),
  }
}

/** Main agents first; then the latest used, the latest made, and the id. */
export function compareAgentRecords(left: AgentRecord, right: AgentRecord): number {
  return (
    Number(right.isMainAgent) - Number(left.isMainAgent) ||
    right.sortTimestamp - left.sortTimestamp ||
    right.createdAt - left.createdAt ||
    left.id.localeCompare(right.id)
  )
}

type AgentTimes = Pick<AgentRecord, 'createdAt' | 'lastUsedAt' | 'sortTimestamp' | 'isFreshAgent'>

export const buildAgentTimes = (isMainAgent: boolean, createdAt: number, lastUsedAt: number): AgentTimes => ({
  createdAt,
  lastUsedAt,
  sortTimestamp: lastUsedAt > 0 ? lastUsedAt : createdAt,
  isFreshAgent: !isMainAgent && lastUsedAt === 0 && createdAt > 0,
})
