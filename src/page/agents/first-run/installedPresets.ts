import type { AgentRecord } from '#bridge/agents.ts'
import type { OfficialAgent } from '#shared/officialAgents.ts'

type Agents = ReadonlyArray<Pick<AgentRecord, 'id' | 'presetAgentState'>>

/** Which agents of this machine were hired as whom. Some old ones only tell it by their own id. */
export const mapInstalledPresets = <Agent extends Agents[number]>(
  agents: readonly Agent[],
): ReadonlyMap<string, Agent> =>
  new Map(
    agents.flatMap((agent) => {
      const key = agent.presetAgentState?.agentId?.trim() || (agent.id.startsWith('official-preset-') ? agent.id : '')
      return key ? [[key, agent] as const] : []
    }),
  )

/** Who is shown first: whoever was asked for by either of their ids, else the first who can still be hired. */
export function findInitialPreset(
  options: readonly OfficialAgent[],
  agents: Agents,
  { wantedId, isIntro }: { wantedId: string; isIntro: boolean },
): OfficialAgent | undefined {
  const byId = (id: string | undefined) => (id ? options.find(({ agentId }) => agentId === id) : undefined)
  const installed = mapInstalledPresets(agents)
  return (
    byId(wantedId) ??
    byId(agents.find(({ id }) => id === wantedId)?.presetAgentState?.agentId?.trim()) ??
    (isIntro ? undefined : options.find(({ agentId, packageUrl }) => packageUrl && !installed.has(agentId))) ??
    options[0]
  )
}
