/** Turns on their way to the gateway, until a history holds them: the client that follows one that was killed finds them here. */
import { keepLikelyPassages } from '#shared/chat/envelopes/document.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isRecord, readList, readNumber, readText } from '#shared/values.ts'
import { createPageMemory } from '../../launcher/pageMemory.ts'

export interface UnsentTurn {
  readonly runId: string
  readonly body: string
  readonly attachments: readonly ChatAttachment[]
  readonly at: number
}

export function createOutbox(accountId: string) {
  const memory = createPageMemory(`quelvar:unsentTurns:${accountId}`)
  const turns = new Map<string, readonly UnsentTurn[]>()
  const keep = (agentId: string, next: readonly UnsentTurn[]) => {
    turns.set(agentId, next)
    void memory.keep(agentId, next.length > 0 ? next : undefined)
  }
  const listOthers = (agentId: string, runId: string) =>
    (turns.get(agentId) ?? []).filter((turn) => turn.runId !== runId)
  return {
    drop: (agentId: string, runId: string) => keep(agentId, listOthers(agentId, runId)),
    forget(agentId: string): void {
      turns.delete(agentId)
      memory.forget(agentId)
    },
    /** In one step: a client that is killed in between would lose the turn. */
    keep(agentId: string, turn: UnsentTurn): void {
      const attachments = keepLikelyPassages(turn.attachments, turn.body)
      keep(agentId, [...listOthers(agentId, turn.runId), { ...turn, attachments }])
    },
    /** What the page before this one left behind; told once. */
    take(agentId: string): readonly UnsentTurn[] {
      const left = readList(memory.take(agentId))
        .filter(isRecord)
        .map(({ runId, body, attachments, at }) => ({
          runId: readText(runId),
          body: typeof body === 'string' ? body : '',
          attachments: readList(attachments).filter(isRecord) as unknown as ChatAttachment[],
          at: readNumber(at),
        }))
        .filter(({ runId }) => runId)
      if (left.length > 0) turns.set(agentId, [...left, ...(turns.get(agentId) ?? [])])
      return left
    },
  }
}
export type Outbox = ReturnType<typeof createOutbox>
