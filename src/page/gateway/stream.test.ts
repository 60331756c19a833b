import { expect, test } from 'vitest'
import { buildChatStreamTextSlices, reconcileChatStreamProgress, resolveLatestChatStreamSnapshot } from './stream.ts'
import type { ChatStreamDelta } from './stream.ts'

const progress = (stream: string, streamSeq = 5, streamStartedAt = 7) => ({ stream, streamSeq, streamStartedAt })

test.each<[string, string, ChatStreamDelta, string, string]>([
  ['extends', 'P', { deltaText: 'D', fullText: 'PD' }, 'update', 'PD'],
  ['trusts the delta over a full text of that length', 'P', { deltaText: 'D', fullText: 'PX' }, 'update', 'PD'],
  ['takes another full text', 'P', { deltaText: 'D', fullText: 'QRS' }, 'replacement', 'QRS'],
  ['takes a longer full text', 'P', { deltaText: 'D', fullText: 'PCD' }, 'update', 'PCD'],
  ['ends in a blank that its full text lacks', 'one', { deltaText: 'two ', fullText: 'one two' }, 'update', 'one two'],
  ['begins', '', { deltaText: 'D' }, 'update', 'D'],
  ['begins with the full text', '', { deltaText: 'D', fullText: 'CD' }, 'update', 'CD'],
  ['replaces', 'P', { deltaText: 'PD', replace: true }, 'replacement', 'PD'],
  ['replaces by a full text', 'P', { fullText: 'PD', replace: true }, 'replacement', 'PD'],
  ['is late', 'P', { deltaText: 'D', sequence: 5 }, 'stale-sequence', 'P'],
  ['only counts on', 'P', { fullText: 'P', sequence: 6 }, 'sequence-only', 'P'],
  ['came twice', 'P', { fullText: 'P' }, 'duplicate-snapshot', 'P'],
  ['is empty', 'P', { sequence: 6 }, 'missing-payload', 'P'],
])('a delta that %s', (_case, stream, delta, reason, text) => {
  expect(reconcileChatStreamProgress(progress(stream), delta)).toMatchObject({ reason, text })
})

test('the patch holds only what changed', () => {
  expect(reconcileChatStreamProgress(progress('P'), { fullText: 'P', sequence: 6 }).patch).toEqual({ streamSeq: 6 })
  expect(reconcileChatStreamProgress(progress('P'), { deltaText: 'D' }).patch).toEqual({
    stream: 'PD',
    streamStartedAt: 7,
  })
  expect(reconcileChatStreamProgress(progress('', 0, 0), { deltaText: 'D', sequence: 1 }, { now: 9 }).patch).toEqual({
    stream: 'D',
    streamSeq: 1,
    streamStartedAt: 9,
  })
  expect(reconcileChatStreamProgress(progress('P'), {})).not.toHaveProperty('patch')
})

const segments = (...texts: string[]) => texts.map((text, index) => ({ text, ts: index + 1, toolCallId: `c${index}` }))

test('whole texts and texts since the last seal slice alike', () => {
  expect(buildChatStreamTextSlices(segments('A', 'A X', ' '), 'A X Y')).toEqual({
    sealed: [
      { text: 'A', ts: 1, sourceIndex: 0 },
      { text: 'X', ts: 2, sourceIndex: 1 },
    ],
    tail: 'Y',
  })
  const { sealed, tail } = buildChatStreamTextSlices(segments('A', 'B'), 'C')
  expect([...sealed.map(({ text }) => text), tail]).toEqual(['A', 'B', 'C'])
})

test('text that the history holds is not shown again', () => {
  const slices = buildChatStreamTextSlices(segments('A', 'AB', 'ABC'), 'ABC', { committedToolCallIds: [' c1 '] })
  expect(slices).toEqual({ sealed: [{ text: 'C', ts: 3, sourceIndex: 2 }], tail: '' })
})

test('the latest snapshot is the stream, else the last sealed text', () => {
  expect(resolveLatestChatStreamSnapshot({ ...progress(''), chatStreamSegments: segments('A', 'B', '') })).toBe('B')
  expect(resolveLatestChatStreamSnapshot({ ...progress(' '), chatStreamSegments: segments('A') })).toBe(' ')
  expect(resolveLatestChatStreamSnapshot(progress(''))).toBeUndefined()
})
