import { expect, test } from 'vitest'
import type { PageChatMessage } from '#shared/chat/record.ts'
import {
  areLiveToolEntriesCommitted,
  collectCommittedToolProjection,
  expandMixedAssistantToolMessages,
  hasToolTraceText,
  normalizeAgentToolEvent,
  stripToolTraceText,
} from './toolEvents.ts'

const message = (fields: Partial<PageChatMessage>) =>
  ({ role: 'assistant', text: '', toolKind: '', toolCallId: '', ...fields }) as PageChatMessage

test('a tool event becomes one entry for call and result', () => {
  const event = (data: object, rest = {}) =>
    normalizeAgentToolEvent({
      stream: 'item',
      runId: 'r',
      data: { kind: ' TOOL ', toolCallId: 'c', name: 'read', ...data },
      ...rest,
    })
  expect(event({ startedAt: 0, endedAt: 9, args: { a: 1 } })).toMatchObject({
    id: 'tool-r-c',
    text: '[调用技能] read',
    toolKind: 'call',
    toolStatus: 'running',
    timestamp: 9,
    toolArguments: { a: 1 },
  })
  expect(event({ phase: 'result', title: 'A file' })).toMatchObject({
    id: 'tool-r-c',
    text: '[技能结果]\nA file',
    toolStatus: 'completed',
  })
  expect(event({ phase: 'End', status: ' ERROR' }, { runId: '' })).toMatchObject({
    id: 'tool-run-c',
    text: '[技能报错]',
    toolStatus: 'error',
  })
  expect(event({ status: 'error' })).toMatchObject({ toolKind: 'call', toolStatus: 'running' })
  expect([
    event({ toolCallId: '' }),
    event({ kind: 'text' }),
    event({}, { stream: 'x' }),
    normalizeAgentToolEvent(null),
  ]).toEqual([undefined, undefined, undefined, undefined])
})

test('traces are found at the start of a line and end at a blank one', () => {
  expect(['a\n[调用技能] x', '[技能结果]', ' [调用技能] x', 'a [调用技能]'].map(hasToolTraceText)).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(stripToolTraceText('open\n[技能结果]\n1\n2\n\nclose')).toBe('open\nclose')
  expect(stripToolTraceText('answer\n\n[调用技能] x')).toBe('answer')
})

test('a message with answer and tool call is split, every other one passes as it is', () => {
  const mixed = message({
    id: 'm',
    renderKey: 'k',
    text: 'answer\n\n[调用技能] read',
    toolKind: 'call',
    toolCallId: 'c',
    toolName: 'read',
    externalImages: [{ url: 'u', alt: '' }],
  })
  const callOnly = message({ text: '[调用技能] read', toolKind: 'call', toolCallId: 'd' })
  const [text, tool, rest] = expandMixedAssistantToolMessages([mixed, callOnly])
  expect(text).toMatchObject({
    id: 'm-text',
    renderKey: 'k-text',
    text: 'answer',
    toolCallId: '',
    externalImages: [{ url: 'u' }],
  })
  expect(tool).toMatchObject({
    id: 'm-tool',
    text: '[调用技能] read',
    toolCallId: 'c',
    externalImages: [],
    acknowledgesAssistantText: true,
  })
  expect(rest).toBe(callOnly)
})

test('the projection holds the tool calls of the current session', () => {
  const call = (toolCallId: string, sessionId?: string, rest = {}) => message({ toolCallId, sessionId, ...rest })
  const messages = [
    call('old', 'a'),
    call('1', 'b'),
    call('2'),
    message({ role: 'user' }),
    call(' 3 ', 'b', { acknowledgesAssistantText: true }),
  ]
  const projection = collectCommittedToolProjection(messages)
  expect(Object.values(projection).map((ids) => [...ids])).toEqual([['1', '2', '3'], ['3'], ['3']])
  expect([
    ...collectCommittedToolProjection([call('1'), message({ sessionBoundary: true }), call('2')]).toolCallIds,
  ]).toEqual(['2'])
  expect(areLiveToolEntriesCommitted(messages, [call('old'), call('3')])).toBe(true)
  expect([[], [call('')], [call('1'), call('9')]].map((live) => areLiveToolEntriesCommitted(messages, live))).toEqual([
    false,
    false,
    false,
  ])
})
