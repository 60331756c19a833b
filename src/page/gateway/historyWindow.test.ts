import { expect, test } from 'vitest'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { planGatewaySessionMetaRefresh, stabilizeChatPresentationOrder } from './historyWindow.ts'

const at = (timestamp: number | undefined, sessionId = '', fields: Partial<PageChatMessage> = {}) =>
  ({ role: 'user', timestamp, sessionId, ...fields }) as PageChatMessage

test.each([
  [{ gatewayMessageCount: 59 }, { force: false, includeCurrentCursor: false, shouldRefresh: false }],
  [{ gatewayMessageCount: 60 }, { force: false, includeCurrentCursor: true, shouldRefresh: true }],
  [
    { gatewayMessageCount: 3, sessionChanged: true },
    { force: true, includeCurrentCursor: false, shouldRefresh: true },
  ],
  [
    { gatewayMessageCount: 3, storePath: ' ' },
    { force: true, includeCurrentCursor: false, shouldRefresh: true },
  ],
])('after a history answer of %j the session meta follows %j', (input, plan) => {
  expect(planGatewaySessionMetaRefresh({ storePath: 'p', sessionId: 's', historyLimit: 60, ...input })).toEqual(plan)
})

test.each([
  ['one session', [at(10), at(30), at(20)], [10, 20, 30]],
  ['a border between', [at(10), at(30), at(undefined, '', { sessionBoundary: true }), at(20)], [10, 30, undefined, 20]],
  ['two sessions', [at(50, 'a'), at(10, 'b'), at(5)], [50, 5, 10]],
  ['no time', [at(undefined), at(5)], [5, undefined]],
])('messages are shown in time order: %s', (_case, messages, times) => {
  expect(stabilizeChatPresentationOrder(messages).map(({ timestamp }) => timestamp)).toEqual(times)
})

test('a list in order keeps its identity', () => {
  const messages = [at(50, 'a'), at(50, 'a'), at(10, 'b'), at(undefined, 'b')]
  expect(stabilizeChatPresentationOrder(messages)).toBe(messages)
})
