/** A turn on its way to the gateway, for each agent: the client that follows one that was killed finds it here. */
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isRecord, readList, readNumber, readRecord, readText } from '#shared/values.ts'

const UNSENT_TURNS_KEY = 'quelvar:unsentTurns:'

export interface UnsentTurn {
  readonly runId: string
  readonly body: string
  readonly attachments: readonly ChatAttachment[]
  readonly at: number
}

export function createOutbox(accountId: string) {
  const key = UNSENT_TURNS_KEY + accountId
  const read = () => {
    try {
      return readRecord(JSON.parse(localStorage.getItem(key) ?? ''))
    } catch {
      return {}
    }
  }
  function write(turns: object): void {
    try {
      localStorage.setItem(key, JSON.stringify(turns))
    } catch {
      // A full storage: now only a kill could lose the turn.
    }
  }
  const left = read()

  return {
    keep: (agentId: string, turn: UnsentTurn) => write({ ...read(), [agentId]: turn }),
    drop(agentId: string): void {
      const { [agentId]: known, ...others } = read()
      if (known) write(others)
    },
    /** What the client before this one left behind; told once. */
    take(agentId: string): UnsentTurn | undefined {
      const { runId, body, attachments, at } = readRecord(left[agentId])
      delete left[agentId]
      const id = readText(runId)
      return id ? { runId: id, body: readText(body), attachments: readList(attachments).filter(isRecord) as unknown as ChatAttachment[], at: readNumber(at) } : undefined
    },
  }
}
export type Outbox = ReturnType<typeof createOutbox>
