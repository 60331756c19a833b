import { expect, test } from 'vitest'
import {
  buildCollaborationActivityKeys,
  buildCollaborationTaskSignature,
  formatCollaborationTime,
  isCollaborationTaskActive,
  mergeCollaborationActivityTail,
  resolveCollaborationActivityTailKey,
} from './collaboration.ts'

test('a status means the same in every spelling', () => {
  expect(
    ['pending', '', ' In-Progress ', 'succeeded', 'lost'].map((status) => isCollaborationTaskActive({ status })),
  ).toEqual([true, true, true, false, false])
  expect(
    buildCollaborationTaskSignature([
      { taskId: 'a  b', status: 'canceled', updatedAt: 1_700_000_000 },
      { status: 'running' },
      { id: 2 },
    ]),
  ).toBe('a b:cancelled:1700000000000|2:queued:0')
})

test('activity is filed under every key, and its tail never grows', () => {
  const identity = { taskId: 't', runId: 'r', sessionKey: 'r' }
  expect(buildCollaborationActivityKeys(identity)).toEqual(['t', 'r'])
  expect(resolveCollaborationActivityTailKey({ taskId: 't', runId: ' ' })).toBe('t')
  expect(mergeCollaborationActivityTail('ab\n', ' cdefg', 5)).toBe('…defg')
  expect(mergeCollaborationActivityTail('x'.repeat(180), 'y')).toHaveLength(180)
  expect(mergeCollaborationActivityTail('123', '😀456', 5)).toBe('…456')
})

test('the panel', () => {
  expect(formatCollaborationTime(0)).toBe('')
  expect(formatCollaborationTime(new Date(2026, 0, 2, 3, 4))).toBe('01/02 03:04')
})
