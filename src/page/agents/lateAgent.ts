import type { AgentRecord } from '#bridge/agents.ts'
import { pause } from '../gateway/recovery.ts'
import { launcher } from '../launcher/launcher.ts'

const LOOK_EVERY_MS = 3000
const LOOK_FOR_MS = 3 * 60_000

/** Looks for an agent that the gateway may make any moment. Answers the list with it, or nothing when it does not come. */
export async function waitForAgent(agentId: string, isWanted: () => boolean): Promise<readonly AgentRecord[] | undefined> {
  const until = performance.now() + LOOK_FOR_MS
  while (isWanted() && performance.now() < until) {
    await pause(LOOK_EVERY_MS)
    const answer = await launcher().agentsList?.().catch(() => undefined)
    if (answer?.success && answer.agents.some(({ id }) => id === agentId)) return answer.agents
  }
  return undefined
}
