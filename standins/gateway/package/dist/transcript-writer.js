import { openSession, patchSession, readSession } from './session-store.js'
import { appendMessage, readNewestRecords } from './transcript-store.js'
import { text } from './values.js'

const SEARCHED_MESSAGES = 2000

/** Adds an assistant message that no model wrote. With a key, the same message is written once only. */
export async function appendAssistantMessageOnce({ target, label, message, idempotencyKey }) {
  const session = readSession(target) ?? openSession(target)
  const key = text(idempotencyKey)
  const [known] = key ? readNewestRecords(session.file, SEARCHED_MESSAGES, (record) => Boolean(record.message)).filter((record) => record.message.idempotencyKey === key) : []
  if (known) return { created: false, messageId: known.id, message: known.message }
  const shown = text(label) ? `[${text(label)}]\n\n${message}` : message
  const stored = {
    role: 'assistant', content: [{ type: 'text', text: shown }], provider: 'diriduzu', model: 'gateway-injected',
    stopReason: 'stop', timestamp: Date.now(), ...(key && { idempotencyKey: key }),
  }
  const messageId = appendMessage(session.file, stored)
  patchSession(target, {})
  return { created: true, messageId, message: { ...stored, __diriduzu: { id: messageId, recordTimestampMs: stored.timestamp } } }
}
