// What real transcripts hold besides a conversation. The gateway writes it for the agent, and clients have to know it apart.
import { appendMessage, appendRecord } from './transcript-store.js'
import { openSession } from './session-store.js'

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const user = (content) => (file) => appendMessage(file, { role: 'user', content: typeof content === 'string' ? [{ type: 'text', text: content }] : content, timestamp: Date.now() })
const assistant = (text) => (file) => appendMessage(file, { role: 'assistant', content: [{ type: 'text', text }], stopReason: 'stop', timestamp: Date.now() })

/** `words` are those that a user typed; the others say nothing of a user's. */
const KINDS = {
  heartbeat: () => [
    user('Read HEARTBEAT.md if it exists (workspace context). Use workspace file /home/user/HEARTBEAT.md; do not read docs/HEARTBEAT.md. If nothing needs attention, reply HEARTBEAT_OK.\nCurrent time: Tuesday, 10:20'),
    assistant('NO_REPLY'),
  ],
  'memory-flush': () => [
    user('Pre-compaction memory flush. Store durable memories now (use memory/2026-01-06.md; treat workspace bootstrap/reference files such as AGENTS.md as read-only). If nothing to store, reply with NO_REPLY.\nCurrent time: Tuesday, 10:20'),
    assistant('NO_REPLY'),
  ],
  'post-compaction': (words) => [user(`[Post-compaction context refresh]\n\nSession was just compacted. Execute your Session Startup sequence now.\n\nCritical rules from AGENTS.md:\n\n## Session Startup\n\nRead SOUL.md\n\n[Tue 2026-01-06 10:20 GMT+8] ${words}`)],
  exec: (words) => [user(`System: [2026-01-06 10:20:00 GMT+8] Exec completed (calm-reef, code 0) :: built in 3 s\n\n[Tue 2026-01-06 10:20 GMT+8] ${words}`)],
  'time-stamp': (words) => [user(`[Tue 2026-01-06 10:20 GMT+8] ${words}`)],
  'runtime-context': () => [(file) => appendRecord(file, {
    type: 'custom_message', customType: 'diriduzu.runtime-context', display: false,
    content: '<<<BEGIN_DIRIDUZU_INTERNAL_CONTEXT>>>\nDiriDuzu runtime context (internal):\nThis context is runtime-generated, not user-authored.\n<<<END_DIRIDUZU_INTERNAL_CONTEXT>>>',
  })],
  'image-part': (words) => [user([{ type: 'text', text: words }, { type: 'image', data: PIXEL, mimeType: 'image/png' }])],
}

/** Writes such records into a session, as if they had just happened. */
export function writeToTranscript(target, { kind, words = 'What the user typed' }) {
  const write = Object.hasOwn(KINDS, kind) ? KINDS[kind] : undefined
  if (!write) throw new Error(`there is no kind "${kind}"; known: ${Object.keys(KINDS).join(', ')}`)
  const { file } = openSession(target)
  for (const record of write(words)) record(file)
}
