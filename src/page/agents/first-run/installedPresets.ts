import type { AgentRecord } from '#bridge/agents.ts'

/** Which agents of this machine were hired as whom. Some old ones only tell it by their own id. */
export const mapInstalledPresets = (agents: readonly AgentRecord[]): ReadonlyMap<string, AgentRecord> =>
  new Map(agents.flatMap((agent) => {
    const key = agent.presetAgentState?.agentId?.trim() || (agent.id.startsWith('official-preset-') ? agent.id : '')
    return key ? [[key, agent] as const] : []
  }))
