import { normalizeGatewayMessage } from '../src/page/gateway/normalize.ts'
import { createConversation, NO_SESSION, reduce } from '../src/page/chat/engine/reduce.ts'
import { buildRows } from '../src/page/chat/rendering/rows.ts'
import type { Conversation, ConversationEvent } from '../src/page/chat/engine/types.ts'

const MESSAGES = 10_000
const TURNS = 15
const DELTAS = 100
const WORDS = 'What the agent had to say about it, with a few more words. '.repeat(12)
const CONTENTS = [
  (index: number) => ({ role: 'user', content: `Question ${index}` }),
  (index: number) => ({
    role: 'assistant',
    content: [
      { type: 'text', text: 'I look.' },
      { type: 'toolCall', id: `c${index}`, name: 'ls', arguments: {} },
    ],
  }),
  (index: number) => ({ role: 'toolResult', toolCallId: `c${index - 1}`, toolName: 'ls', content: WORDS }),
  (index: number) => ({ role: 'assistant', content: `${index} ${WORDS}` }),
]
const toHistory = (message: object) => ({
  ...normalizeGatewayMessage(message),
  sessionId: 's',
  historySource: 'gateway' as const,
})
/** The time that so many of a hundred stay below. */
const share = (times: number[], part: number) =>
  times.sort((one, other) => one - other)[Math.floor((times.length * part) / 100)]!
const time = (run: () => void): number => {
  const began = performance.now()
  run()
  return performance.now() - began
}

/** Turns at the end of a long conversation, up to the rows that the list draws. */
export async function run() {
  const at = Date.now()
  const messages = Array.from({ length: MESSAGES }, (_, index) =>
    toHistory({ id: `m${index}`, timestamp: at - (MESSAGES - index) * 1_000, ...CONTENTS[index & 3]!(index) }),
  )
  let conversation: Conversation = reduce(createConversation('main'), {
    kind: 'opened',
    at,
    meta: { ...NO_SESSION, sessionKey: 'main', sessionId: 's' },
  })
  conversation = reduce(conversation, {
    kind: 'older',
    at,
    base: conversation,
    meta: {},
    messages,
    archivedMessages: [],
  })
  let rows = buildRows(conversation, { now: at })
  const all = time(() => void buildRows({ ...conversation, messages: [...messages] }, { now: at }))

  const times = { sending: [] as number[], deltas: [] as number[], histories: [] as number[] }
  let window = messages.slice(-60)
  for (let turn = 1; turn <= TURNS; turn += 1) {
    const runId = `r${turn}`
    const now = at + turn * 1_000
    const sent = normalizeGatewayMessage({
      id: `local-${runId}`,
      role: 'user',
      content: 'Go on',
      timestamp: now,
      clientRunId: runId,
    })
    const measure = (kind: keyof typeof times, event: ConversationEvent) =>
      times[kind].push(
        time(() => {
          conversation = reduce(conversation, event)
          rows = buildRows(conversation, { now, before: rows })
        }),
      )
    measure('sending', { kind: 'sent', at: now, runId, message: sent })
    let text = ''
    for (let sequence = 1; sequence <= DELTAS; sequence += 1) {
      text += 'word '
      measure('deltas', {
        kind: 'text',
        at: now,
        sessionKey: 'main',
        runId,
        startedAt: now,
        delta: { deltaText: 'word ', fullText: text, sequence },
      })
    }
    const raw = [
      { id: `q${turn}`, role: 'user', content: 'Go on', timestamp: now, idempotencyKey: `${runId}:user` },
      { id: `a${turn}`, role: 'assistant', content: text, timestamp: now + 1, stopReason: 'stop' },
    ]
    window = [...window.slice(raw.length).map((message) => ({ ...message })), ...raw.map(toHistory)]
    measure('histories', {
      kind: 'history',
      at: now + 2,
      base: conversation,
      sessionId: 's',
      messages: window,
      raw,
      hasActiveRun: false,
      source: 'gateway',
      hasOlder: true,
    })
  }
  const yardstick = { name: 'making all rows again', value: all }
  return [
    {
      name: `one streamed delta into ${MESSAGES} messages, 95 of 100`,
      value: share(times.deltas, 95),
      unit: 'ms',
      yardstick,
      aim: 'under 1 ms',
    },
    {
      name: 'a message is sent into them, and a reply begins',
      value: share(times.sending, 50),
      unit: 'ms',
      yardstick,
      aim: 'within one frame, 16 ms',
    },
    {
      name: 'the reply ends, and its history comes in',
      value: share(times.histories, 50),
      unit: 'ms',
      yardstick,
      aim: 'within one frame, 16 ms',
    },
  ]
}
