import type { AgentRecord } from '#bridge/agents.ts'
import { readText } from '#shared/values.ts'

/** Who an agent is, wherever it is shown. */

type Agent = Partial<Pick<AgentRecord, 'id' | 'displayName' | 'name' | 'avatar' | 'avatarUrl' | 'isMainAgent' | 'isDefault'>> | undefined

export const MAIN_AGENT_ID = 'main'

/** The agent that every client has, which may hand work to the others. */
export const isPrimaryAgentRecord = (agent: Agent): boolean =>
  agent?.isMainAgent === true || agent?.isDefault === true || readText(agent?.id) === MAIN_AGENT_ID

export const resolveAgentName = (agent: Agent): string => readText(agent?.displayName) || readText(agent?.name) || readText(agent?.id)

/** An address that a picture element can show; empty when the agent has none. */
export const resolveAgentPicture = (agent: Agent): string => readText(agent?.avatarUrl) || (/^(?:https?:|data:image\/)/i.test(readText(agent?.avatar)) ? readText(agent?.avatar) : '')

/** Stands for an agent without a picture. A whole character, also where that takes two units. */
export function getAgentInitial(agent: Agent): string {
  const [first = ''] = (agent?.displayName || agent?.id || 'A').trim()
  return first.toUpperCase()
}
