import { expect, test } from 'vitest'
import type { PageChatMessage } from '#shared/chat/record.ts'
import {
  canApplyGatewayHistoryRefresh, planGatewaySessionMetaRefresh, prependTranscriptHistoryPrefix, resolveGatewayCurrentPagingState,
  stabilizeChatPresentationOrder,
} from './historyWindow.ts'

const at = (timestamp: number | undefined, sessionId = '', fields: Partial<PageChatMessage> = {}) =>
  ({ role: 'user', timestamp, sessionId, ...fields }) as PageChatMessage

test('older transcript messages stay in front of a new window, each once', () => {
  const older = (timestamp: number, id: string, sessionId = 's') => at(timestamp, sessionId, { id, historySource: 'transcript' })
  const window = [at(10, 's'), at(0)]
  const first = older(1, 'a')
  const previous = [first, older(1, 'a'), older(10, 'b'), older(0, 'c'), older(2, 'd', 'other'), at(3, 's', { historySource: 'gateway' })]
  expect(prependTranscriptHistoryPrefix(window, previous, 's')).toEqual([first, ...window])
  const untimed = [at(0)]
  expect(prependTranscriptHistoryPrefix(untimed, previous, 's')).toBe(untimed)
  expect(prependTranscriptHistoryPrefix(window, [], 's')).toBe(window)
})

test.each([
  [{ gatewayMessageCount: 59 }, { force: false, includeCurrentCursor: false, shouldRefresh: false }],
  [{ gatewayMessageCount: 60 }, { force: false, includeCurrentCursor: true, shouldRefresh: true }],
  [{ gatewayMessageCount: 3, sessionChanged: true }, { force: true, includeCurrentCursor: false, shouldRefresh: true }],
  [{ gatewayMessageCount: 3, storePath: ' ' }, { force: true, includeCurrentCursor: false, shouldRefresh: true }],
])('after a history answer of %j the session meta follows %j', (input, plan) => {
  expect(planGatewaySessionMetaRefresh({ storePath: 'p', sessionId: 's', historyLimit: 60, ...input })).toEqual(plan)
})

test('a refresh is dropped once anything has moved on', () => {
  const state = { agentId: 'a', sessionKey: 'k', sessionId: 's' }
  const guard = { requestGeneration: 1, currentGeneration: 1, requestAgentId: 'a', activeAgentId: 'a', requestState: state, currentState: state }
  expect(canApplyGatewayHistoryRefresh(guard)).toBe(true)
  expect(canApplyGatewayHistoryRefresh({ ...guard, requestState: { ...state, sessionId: '' }, currentState: { ...state, sessionId: 't' } })).toBe(true)
  for (const change of [
    { currentGeneration: 2 }, { activeAgentId: 'b' }, { requestAgentId: '' },
    ...['agentId', 'sessionKey', 'sessionId'].map((field) => ({ currentState: { ...state, [field]: 'other' } })),
  ]) expect(canApplyGatewayHistoryRefresh({ ...guard, ...change })).toBe(false)
})

test('the paging cursor of the current session carries over', () => {
  const latestState = { currentNextCursor: '', hasMoreCurrent: true }
  const metaState = { currentNextCursor: 'meta', hasMoreCurrent: false, sessionId: 's' }
  const resolve = (input: object) => Object.values(resolveGatewayCurrentPagingState({ latestState, metaState, expectedSessionId: 's', ...input }))
  expect(resolve({ preserveLatestCursor: true })).toEqual(['', true])
  expect(resolve({})).toEqual(['meta', false])
  expect(resolve({ expectedSessionId: 't' })).toEqual(['', true])
  expect(resolve({ expectedSessionId: 't', sessionChanged: true })).toEqual(['', false])
  expect(resolve({ metaState: null, latestState: null, baseState: { currentNextCursor: ' base ' } })).toEqual(['base', false])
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
