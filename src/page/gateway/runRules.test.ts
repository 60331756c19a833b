import { expect, test } from 'vitest'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { resolveAssistantTerminal } from '#shared/chat/runEnds.ts'
import {
  canReconcileUserMessageTransport,
  findAuthoritativeFinalForOptimistic,
  inspectChatRunHistory,
  isConversationHistoryAnchor,
  resolveSessionChangedTerminal,
  resolveUserMessageRunId,
  transportIdentitiesConflict,
} from './runRules.ts'

const NOW = 1_700_000_000_000
const message = (fields: Partial<PageChatMessage>) =>
  ({ role: 'assistant', text: 'x', toolKind: '', toolCallId: '', timestamp: NOW, ...fields }) as PageChatMessage
const user = (fields: Partial<PageChatMessage> = {}) => message({ role: 'user', ...fields })

test.each([
  [{ idempotencyKey: 'r1:user', runId: 'r2' }, 'r1'],
  [{ clientRunId: 'r1', runId: 'r2' }, 'r1'],
  [{ id: 'local-r1' }, 'r1'],
  [{ idempotencyKey: ':user', id: 'm' }, ''],
  [{ role: 'assistant' as const, runId: 'r1' }, ''],
])('the user message %j belongs to run "%s"', (fields, runId) => {
  expect(resolveUserMessageRunId(user(fields))).toBe(runId)
})

const pending = { id: 'local-' }
test.each([
  ['one run, an hour apart', { idempotencyKey: 'r1:user' }, { id: 'local-r1', timestamp: NOW + 3_600_000 }, true],
  ['two runs at once', { runId: 'r1' }, { runId: 'r2' }, false],
  ['15 s apart', {}, { timestamp: NOW + 15_000 }, true],
  ['more than 15 s apart', {}, { timestamp: NOW + 15_001 }, false],
  ['one time missing', {}, { timestamp: 0 }, true],
  ['two sessions', { sessionId: 'a' }, { sessionId: 'b' }, false],
  ['confirmed 2 s earlier', pending, { timestamp: NOW - 2_000 }, true],
  ['confirmed 2001 ms earlier', pending, { timestamp: NOW - 2_001 }, false],
  ['confirmed 119 s later', pending, { timestamp: NOW + 119_000 }, true],
  [
    'confirmed 16 s later in another session',
    { ...pending, sessionId: 'a' },
    { timestamp: NOW + 16_000, sessionId: 'b' },
    false,
  ],
  ['confirmed without a time', pending, { timestamp: 0 }, false],
  ['two pending ones, 100 s apart', pending, { ...pending, timestamp: NOW + 100_000 }, true],
  ['an assistant', {}, { role: 'assistant' as const }, false],
])('user messages, %s: %s', (_case, first, second, expected) => {
  expect(canReconcileUserMessageTransport(user(first), user(second))).toBe(expected)
  expect(canReconcileUserMessageTransport(user(second), user(first))).toBe(expected)
})

test('a window of 0 means the default, a negative one none', () => {
  const later = user({ timestamp: NOW + 1 })
  expect(canReconcileUserMessageTransport(user(), later, { defaultWindowMs: 0 })).toBe(true)
  expect(canReconcileUserMessageTransport(user(), later, { defaultWindowMs: -5 })).toBe(false)
})

test.each([
  [{ stopReason: 'end_turn' }, 'final'],
  [{ stopReason: 'Max Tokens' }, 'final'],
  [{ stopReason: 'tool_use' }, undefined],
  [{}, undefined],
  [{ stopReason: 'aborted', errorMessage: 'x' }, 'aborted'],
  [{ isError: true }, 'error'],
  [{ stopReason: 'stop', errorCode: 'E1' }, 'error'],
  [{ stopReason: 'stop', role: 'user' }, undefined],
])('the reply %j ends its run as %s', (fields, outcome) => {
  expect(resolveAssistantTerminal({ role: 'assistant', ...fields })?.outcome).toBe(outcome)
})

test('a run ends before the next question', () => {
  const question = (runId: string) => ({ role: 'user', idempotencyKey: `${runId}:user` })
  const end = { role: 'assistant', stopReason: 'stop' }
  expect(
    inspectChatRunHistory([question('r1'), { role: 'assistant', stopReason: 'toolUse' }, null, end], 'r1'),
  ).toMatchObject({ found: true, runId: 'r1', terminal: { outcome: 'final', messageIndex: 3 } })
  const history = [question('r1'), question('r2'), end]
  expect(inspectChatRunHistory(history, 'r1')).toEqual({ found: true, runId: 'r1' })
  expect(inspectChatRunHistory(history)).toMatchObject({ runId: 'r2', terminal: { outcome: 'final' } })
  expect(inspectChatRunHistory(history, 'r3')).toEqual({ found: false, runId: 'r3' })
})

test.each([
  [{ phase: 'start', runId: 'r' }, undefined],
  [{ phase: 'end' }, undefined],
  [{ phase: 'end', runId: 'r' }, 'final'],
  [{ phase: 'error', runId: 'r' }, 'error'],
  [{ phase: 'error', runId: 'r', abortedLastRun: true }, 'aborted'],
  [{ phase: 'end', runId: 'r', status: 'CANCELLED' }, 'aborted'],
  [{ phase: 'end', runId: 'r', status: 'timeout' }, 'error'],
])('the session event %j ends a run as %s', (payload, outcome) => {
  expect(resolveSessionChangedTerminal(payload)?.outcome).toBe(outcome)
})

const local = message({ optimisticFinal: true, runId: 'r1', sessionId: 's' })
const final = message({ text: 'final' })
const tool = message({ toolKind: 'result', toolCallId: 'c1' })
test.each([
  ['the last reply after the last tool', [user(), final, tool, final, final], 4],
  ['no reply before the latest question', [final, user()], -1],
  ['no reply of another run', [user(), message({ runId: 'r2' })], -1],
  ['no reply of another session', [user(), message({ sessionId: 't' })], -1],
  ['no reply 3 minutes away', [user(), message({ timestamp: NOW + 180_000 })], -1],
  ['no reply to a question that came later', [user({ timestamp: NOW + 3_000 }), final], -1],
  ['no empty reply', [user(), message({ text: ' ' })], -1],
])('a provisional final gives way to %s', (_case, messages, index) => {
  expect(findAuthoritativeFinalForOptimistic(messages, local)).toBe(index)
})

test('a provisional final stays while a tool call of its run is missing', () => {
  expect(findAuthoritativeFinalForOptimistic([user(), tool, final], local, { requiredToolCallIds: ['c1', ' '] })).toBe(
    2,
  )
  expect(findAuthoritativeFinalForOptimistic([user(), tool, final], local, { requiredToolCallIds: ['c1', 'c2'] })).toBe(
    -1,
  )
})

test('small rules', () => {
  expect(transportIdentitiesConflict(message({ runId: 'a' }), message({ runId: 'b', clientRunId: 'a' }))).toBe(false)
  expect(
    [
      tool,
      user({ text: '' }),
      user({ text: '', attachments: [{} as never] }),
      message({ compaction: true, text: '' }),
    ].map(isConversationHistoryAnchor),
  ).toEqual([false, false, true, true])
})
