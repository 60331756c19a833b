import { normalizeGatewayMessage } from '../src/page/gateway/normalize.ts'
import { createConversation, NO_SESSION, reduce } from '../src/page/chat/engine/reduce.ts'
import { buildRows } from '../src/page/chat/rendering/rows.ts'
import type { Conversation } from '../src/page/chat/engine/types.ts'

const MESSAGES = 10_000
const DELTAS = 1_000
const WORDS = 'What the agent had to say about it, with a few more words. '.repeat(12)
const CONTENTS = [
  (index: number) => ({ role: 'user', content: `Question ${index}` }),
  (index: number) => ({ role: 'assistant', content: [{ type: 'text', text: 'I look.' }, { type: 'toolCall', id: `c${index}`, name: 'ls', arguments: {} }] }),
  (index: number) => ({ role: 'toolResult', toolCallId: `c${index - 1}`, toolName: 'ls', content: WORDS }),
  (index: number) => ({ role: 'assistant', content: `${index} ${WORDS}` }),
]
const toHistory = (message: object) => ({ ...normalizeGatewayMessage(message), sessionId: 's', historySource: 'gateway' as const })
const time = (run: () => void): number => {
  const began = performance.now()
  run()
  return performance.now() - began
}

/** One turn at the end of a long conversation, up to the rows that the list draws. */
export async function run() {
  const at = Date.now()
  const messages = Array.from({ length: MESSAGES }, (_, index) => toHistory({ id: `m${index}`, timestamp: at - (MESSAGES - index) * 1_000, ...CONTENTS[index & 3]!(index) }))
  let now: Conversation = reduce(createConversation('main'), { kind: 'opened', at, meta: { ...NO_SESSION, sessionKey: 'main', sessionId: 's' } })
  now = reduce(now, { kind: 'older', at, base: now, meta: {}, messages, archivedMessages: [] })
  let rows = buildRows(now, { now: at })
  const all = time(() => void buildRows({ ...now, messages: [...now.messages] }, { now: at }))

  const sent = normalizeGatewayMessage({ id: 'local-r', role: 'user', content: 'Go on', timestamp: at, clientRunId: 'r' })
  const sending = time(() => {
    now = reduce(now, { kind: 'sent', at, runId: 'r', message: sent })
    rows = buildRows(now, { now: at, before: rows })
  })
  let text = ''
  const deltas = Array.from({ length: DELTAS }, (_, index) => time(() => {
    text += 'word '
    now = reduce(now, { kind: 'text', at, sessionKey: 'main', runId: 'r', startedAt: at, delta: { deltaText: 'word ', fullText: text, sequence: index + 1 } })
    rows = buildRows(now, { now: at, before: rows })
  })).sort((one, other) => one - other)
  const raw = [{ id: 'g1', role: 'user', content: 'Go on', timestamp: at, idempotencyKey: 'r:user' }, { id: 'g2', role: 'assistant', content: text, timestamp: at, stopReason: 'stop' }]
  const window = [...messages.slice(-58).map((message) => ({ ...message })), ...raw.map(toHistory)]
  const history = time(() => {
    now = reduce(now, { kind: 'history', at, base: now, sessionId: 's', messages: window, raw, hasActiveRun: false, source: 'gateway', hasOlder: true })
    rows = buildRows(now, { now: at, before: rows })
  })
  return [
    { name: `one streamed delta into ${MESSAGES} messages, 95 of 100`, value: deltas[Math.floor(DELTAS * 0.95)]!, unit: 'ms', yardstick: { name: 'making all rows again', value: all }, aim: 'under 1 ms' },
    { name: 'a message is sent into them', value: sending, unit: 'ms' },
    { name: 'the history after a reply', value: history, unit: 'ms' },
  ]
}
