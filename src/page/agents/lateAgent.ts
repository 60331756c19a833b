import type { AgentRecord } from '#bridge/agents.ts'
import { readList, readRecord } from '#shared/values.ts'
import { pause } from '../gateway/recovery.ts'
import type { Connection } from '../gateway/slices.ts'
import { launcher } from '../launcher/launcher.ts'

const LOOK_EVERY_MS = 3000
const LOOK_FOR_MS = 3 * 60_000

/**
 * Looks for an agent that the gateway may make any moment. Answers the list with it, or nothing when it does not come.
 * Only the gateway's own word tells that: as long as it hangs, the agent may still be made, and a second one would stand beside it.
 */
export async function waitForAgent(
  agentId: string,
  { request }: Pick<Connection, 'request'>,
  isWanted: () => boolean,
): Promise<readonly AgentRecord[] | undefined> {
  const until = performance.now() + LOOK_FOR_MS
  const isUnknownToGateway = () =>
    request('agents.list', {}).then(
      (answer) => !readList(readRecord(answer).agents).some((agent) => readRecord(agent).id === agentId),
      () => false,
    )
  while (isWanted()) {
    await pause(LOOK_EVERY_MS)
    const answer = await launcher()
      .agentsList?.()
      .catch(() => undefined)
    if (answer?.success && answer.agents.some(({ id }) => id === agentId)) return answer.agents
    if (performance.now() > until && (await isUnknownToGateway())) return undefined
  }
  return undefined
}
