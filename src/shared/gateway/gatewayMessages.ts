/** Small readers for what the gateway streams. */
import { isRecord, readRecord } from '../values.ts'
import type { UnknownRecord } from '../values.ts'

/** The message inside a chat payload, with the id and sequence of the payload around it. */
export function unwrapGatewayMessage(value: unknown): UnknownRecord {
  if (!isRecord(value)) return {}
  const { message } = value
  if (!isRecord(message)) return value
  return { ...value, ...message, id: message.id ?? value.messageId ?? value.id, seq: value.seq ?? message.seq }
}

const TEXT_TYPES: readonly unknown[] = ['text', 'input_text', 'output_text']

export function extractStreamText(content: unknown): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((block) => {
      const { type, text } = readRecord(block)
      return TEXT_TYPES.includes(type) && typeof text === 'string' ? text : ''
    })
    .join('')
}

const isSequence = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/** Tells repeated and missing agent events apart, by the sequence that counts within each run. */
export function createAgentEventTracker(limit = 512) {
  // A run moves to the end with every event, so the first one is the one to forget.
  const lastSeqByRun = new Map<string, number>()
  return {
    accept(payload: unknown): { accepted: boolean; gap: boolean } {
      const { runId, seq } = readRecord(payload)
      if (typeof runId !== 'string' || !runId || !isSequence(seq)) return { accepted: true, gap: false }
      const last = lastSeqByRun.get(runId)
      if (last !== undefined && seq <= last) return { accepted: false, gap: false }
      lastSeqByRun.delete(runId)
      lastSeqByRun.set(runId, seq)
      for (const oldest of lastSeqByRun.keys()) {
        if (lastSeqByRun.size <= limit) break
        lastSeqByRun.delete(oldest)
      }
      return { accepted: true, gap: last !== undefined && seq > last + 1 }
    },
    reset(): void {
      lastSeqByRun.clear()
    },
  }
}

export interface InFlightRun {
  runId: string
  text: string
  plan: unknown
}

/** The run that a history answer reports as still under way. */
export function readInFlightRun(history: unknown): InFlightRun | undefined {
  const run = readRecord(readRecord(history).inFlightRun)
  const runId = typeof run.runId === 'string' ? run.runId.trim() : ''
  return runId ? { runId, text: typeof run.text === 'string' ? run.text : '', plan: run.plan } : undefined
}
