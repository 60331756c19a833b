import type { AgentRecord } from '#bridge/agents.ts'
import { OMNI_MAIN_AGENT_PROFILE } from '#shared/officialAgents.ts'
import { readText } from '#shared/values.ts'
import logo from '../look/logo.svg'

/** Who an agent is, wherever it is shown. */

type Agent =
  | Partial<Pick<AgentRecord, 'id' | 'displayName' | 'name' | 'avatar' | 'avatarUrl' | 'isMainAgent' | 'isDefault'>>
  | undefined

export const MAIN_AGENT_ID = 'main'

/** The agent that every client has, which may hand work to the others. */
export const isPrimaryAgentRecord = (agent: Agent): boolean =>
  agent?.isMainAgent === true || agent?.isDefault === true || readText(agent?.id) === MAIN_AGENT_ID

/** Until somebody names the main agent, it has only its id. */
export function resolveAgentName(agent: Agent): string {
  const name = readText(agent?.displayName) || readText(agent?.name) || readText(agent?.id)
  return name === MAIN_AGENT_ID && isPrimaryAgentRecord(agent) ? OMNI_MAIN_AGENT_PROFILE.agentName : name
}

/** An address that a picture element can show; empty when the agent has none. The main agent's own one ships with the client. */
export function resolveAgentPicture(agent: Agent): string {
  const picture =
    readText(agent?.avatarUrl) ||
    (/^(?:https?:|data:image\/)/i.test(readText(agent?.avatar)) ? readText(agent?.avatar) : '')
  return isPrimaryAgentRecord(agent) && (!picture || picture === OMNI_MAIN_AGENT_PROFILE.icon) ? logo : picture
}

/** Stands for an agent without a picture. A whole character, also where that takes two units. */
export function getNameInitial(name: string): string {
  const [first = ''] = name.trim()
  return first.toUpperCase()
}
export const getAgentInitial = (agent: Agent): string => getNameInitial(agent?.displayName || agent?.id || 'A')
