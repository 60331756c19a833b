/*
 * Times what long chats cost in work on messages: normalizing 10,000 stored ones with the page's
 * code and with the host's, and taking in and cutting up a streamed answer of 100,000 characters.
 * The stored chat is built once and also turned into JSON, whose parsing is the yardstick for both
 * normalizers. These three figures use the thread's own CPU time over 7 runs, while the short
 * streaming steps need the finer wall clock.
 */
import { normalizeChatMessagesForSession } from '../src/host/chat/normalizeMessage.ts'
import { normalizeGatewayMessage } from '../src/page/gateway/normalize.ts'
import { buildChatStreamTextSlices, reconcileChatStreamProgress } from '../src/page/gateway/stream.ts'
import { buildUserTurnText } from '../src/shared/chat/envelopes/turn.ts'
import type { ChatAttachment } from '../src/shared/chat/record.ts'

const MESSAGES = 10_000
const STREAM_LENGTH = 100_000
const PARAGRAPH =
  '这一段回答解释了图表里的三个数字，以及它们为什么在三月之后一起上升。The second half says what to do next, and why.\n\n'

/** A long chat: questions, some with attachments and pills, tool calls with their results, answers, pictures. */
function buildStoredMessages(): object[] {
  // The text chunk travels inside the attachment, so the user turn built from it is long as well,
  // not just the answers.
  const document: ChatAttachment = {
    id: 'd',
    kind: 'document',
    name: 'report.pdf',
    mimeType: 'application/pdf',
    url: 'https://files.example/report.pdf',
    size: 9_000,
    documentChunks: [{ id: '1', label: '第 1 页', text: PARAGRAPH.repeat(8) }],
  }
  const picture: ChatAttachment = {
    id: 'p',
    kind: 'image',
    name: 'chart.png',
    mimeType: 'image/png',
    url: 'https://files.example/chart.png',
  }
  const sent = buildUserTurnText({
    body: '看看这份报告',
    attachments: [document, picture],
    preferredSkills: [{ slug: 'pdf', title: 'PDF' }],
    delegatedAgents: [],
  })
  // Timestamps rise by one second per message, so the order in the list is also the order in time.
  const time = (index: number) => 1_700_000_000_000 + index * 1_000
  const kinds: Array<(index: number) => object> = [
    (index) => ({
      role: 'user',
      content: `[Tue 2026-01-06 10:20 GMT+8] 第 ${index} 个问题`,
      idempotencyKey: `run-${index}:user`,
    }),
    (index) => ({
      role: 'assistant',
      content: [
        { type: 'text', text: '我先读一下。' },
        { type: 'toolCall', id: `call-${index}`, name: 'read', arguments: { path: 'a' } },
      ],
    }),
    (index) => ({
      role: 'toolResult',
      toolName: 'read',
      toolCallId: `call-${index - 1}`,
      content: [{ type: 'text', text: PARAGRAPH.repeat(5) }],
    }),
    (index) => ({
      role: 'assistant',
      content: [{ type: 'text', text: `${index} ${PARAGRAPH.repeat(10)}` }],
      stopReason: 'stop',
    }),
    () => ({ role: 'user', content: sent }),
    () => ({ role: 'assistant', content: `画好了\nMEDIA:https://files.example/out.png` }),
    (index) => ({ role: 'user', content: `[message_id: om_a${index}]\nou_1b: 手机上发来的问题` }),
    (index) => ({ role: 'assistant', content: `${index} ${PARAGRAPH}` }),
  ]
  // The eight kinds take turns: message 0 is a question, 1 a tool call, 2 its result, and message
  // 8 is a question again. Ten thousand messages thus hold 1,250 of each kind. The order of the
  // kinds matters, because a tool result names the call of the message just before it: message 2
  // points at `call-1`.
  return Array.from({ length: MESSAGES }, (_, index) => ({
    ...kinds[index % kinds.length]!(index),
    timestamp: time(index),
  }))
}

/** Milliseconds that this thread has worked: on a busy machine the clock also counts the others. Too coarse for short runs. */
function readThreadTime(): number {
  // Node reports these figures in microseconds, hence the division by 1,000.
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1_000
}

/** Milliseconds of the median of several runs. */
function measure(run: () => void, runs: number, now = () => performance.now()): number {
  const times = Array.from({ length: runs }, () => {
    const started = now()
    run()
    return now() - started
  })
  // Seven runs give index 3, the true middle. An even number gives the upper of the two middle
  // values: 50 runs give index 25.
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!
}

export async function run() {
  const messages = buildStoredMessages()
  const asJson = JSON.stringify(messages)
  // Whoever shows a stored chat has to parse it first.
  const parsing = {
    name: 'parse the same messages as JSON',
    value: measure(() => void JSON.parse(asJson), 7, readThreadTime),
  }

  const base = PARAGRAPH.repeat(Math.ceil(STREAM_LENGTH / PARAGRAPH.length)).slice(0, STREAM_LENGTH)
  // Gives the time per delta, not per run: 200 deltas that take 10 ms together count as 0.05 ms.
  const measureDeltas = (withFullText: boolean) => {
    const deltas = 200
    // Made before the clock starts, so that building and parsing these texts is not counted. The
    // text at index 0 is the base with one added character, just what the stream holds after the
    // first delta.
    const fullTexts = Array.from({ length: deltas }, (_, index) =>
      withFullText ? (JSON.parse(JSON.stringify(base + '。'.repeat(index + 1))) as string) : undefined,
    )
    return (
      measure(() => {
        // Every run starts again from the base, or the stream would grow from run to run. The
        // sequence starts at 1, so the delta at index 0 carries 2 and follows on directly.
        let progress = { stream: base, streamSeq: 1, streamStartedAt: 1 }
        for (const [index, fullText] of fullTexts.entries()) {
          const { patch } = reconcileChatStreamProgress(progress, { deltaText: '。', fullText, sequence: index + 2 })
          progress = { ...progress, ...patch }
        }
      }, 7) / deltas
    )
  }
  const segments = [{ text: PARAGRAPH, ts: 1, toolCallId: 'c' }]
  let shown = 0
  // The number at the end makes the text different in each run, so no result kept for an equal
  // text could be used again.
  const slicing = measure(() => void buildChatStreamTextSlices(segments, base + String(shown++)), 50)
  return [
    {
      name: 'page: normalize 10,000 stored messages',
      value: measure(() => void messages.map(normalizeGatewayMessage), 7, readThreadTime),
      unit: 'ms',
      yardstick: parsing,
      aim: 'under 250 ms',
    },
    {
      name: 'host: normalize 10,000 stored messages',
      value: measure(() => void normalizeChatMessagesForSession(messages, 's'), 7, readThreadTime),
      unit: 'ms',
      yardstick: parsing,
      aim: 'under 250 ms',
    },
    { name: 'one streamed delta at 100,000 characters', value: measureDeltas(false), unit: 'ms', aim: 'under 0.2 ms' },
    {
      name: 'the same with the whole text in every delta',
      value: measureDeltas(true),
      unit: 'ms',
      aim: 'under 0.2 ms',
    },
    { name: 'cut the streamed text for display, at most every 120 ms', value: slicing, unit: 'ms' },
  ]
}
