import type { agentChannels } from '#bridge/agents.ts'
import type { Handlers } from '#bridge/table.ts'
import { messageOf } from '../core/releases.ts'
import { textOf } from '../config/values.ts'
import { loadAgents, touchAgent } from './registry.ts'

/** Runs a request and turns a failure into the answer that its channel gives then. */
export async function answer<Result extends object, Failure extends object>(run: () => Promise<Result>, failure: Failure, fallbackText = '') {
  try {
    return { success: true, ...await run() }
  } catch (error) {
    return { success: false, error: messageOf(error, fallbackText), ...failure }
  }
}

export const agentHandlers = {
  agentsList: (options) => answer(async () => ({ agents: await loadAgents(options?.force === true) }), { agents: [] }),
  agentTouch: (agentId) => answer(() => touchAgent(agentId), { agentId: textOf(agentId), touched: false, agents: [] }),
} satisfies Partial<Handlers<typeof agentChannels>>
