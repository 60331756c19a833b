/** A turn on its way to the gateway, for each agent: the client that follows one that was killed finds it here. */
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isRecord, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import { createPageMemory } from './pageMemory.ts'

export interface UnsentTurn {
  readonly runId: string
  readonly body: string
  readonly attachments: readonly ChatAttachment[]
  readonly at: number
}

export function createOutbox(accountId: string) {
  const memory = createPageMemory(`quelvar:unsentTurns:${accountId}`)
  return {
    keep: (agentId: string, turn: UnsentTurn) => memory.keep(agentId, turn),
    drop: (agentId: string) => memory.keep(agentId, undefined),
    take(agentId: string): UnsentTurn | undefined {
      const { runId, body, attachments, at } = readRecord(memory.take(agentId))
      const id = readText(runId)
      return id ? { runId: id, body: readText(body), attachments: readList(attachments).filter(isRecord) as unknown as ChatAttachment[], at: readNumber(at) } : undefined
    },
  }
}
export type Outbox = ReturnType<typeof createOutbox>
