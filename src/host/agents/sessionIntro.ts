import type { SessionIntroSummary } from '#bridge/agents.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { resolveAgentWorkspace } from './registry.ts'
import {
  readWorkspaceQuelvarConfig,
  updateWorkspaceQuelvarConfig,
  workspaceQuelvarConfigPath,
} from '../config/workspaceConfig.ts'

type SessionIntro = { agentId: string; workspace: string; filePath: string; summary: SessionIntroSummary | null }

const summaryOf = (value: unknown): SessionIntroSummary | null => (isPlainObject(value) ? value : null)

export async function loadAgentSessionIntroSummary(agentId: unknown): Promise<SessionIntro> {
  const agent = await resolveAgentWorkspace(agentId)
  const { newSessionProfileSummary } = readWorkspaceQuelvarConfig(agent.workspace)
  return {
    ...agent,
    filePath: workspaceQuelvarConfigPath(agent.workspace),
    summary: summaryOf(newSessionProfileSummary),
  }
}

/** Anything but a record removes the summary. */
export async function saveAgentSessionIntroSummary(agentId: unknown, given: unknown): Promise<SessionIntro> {
  const agent = await resolveAgentWorkspace(agentId)
  const summary = summaryOf(given)
  const { filePath } = updateWorkspaceQuelvarConfig(agent.workspace, (config) => {
    if (summary) config.newSessionProfileSummary = summary
    else delete config.newSessionProfileSummary
  })
  return { ...agent, filePath, summary }
}
