/*
 * Pins down the helpers for message ids, times, document text and web addresses by calling each
 * directly with fixed inputs. Bad input has a fixed answer too, such as 0 for a time that cannot
 * be read. The tests share no state, so their order does not matter.
 */
import { expect, test } from 'vitest'
import { measureComputing } from '../../../test/computingTime.ts'
import { normalizePublicHttpsUrl } from '../url.ts'
import { hashChatMessageIdentity } from './identity.ts'
import { normalizeDocumentText } from './text.ts'
import { normalizeChatTimestamp, resolveChatMessageTimestamp } from './time.ts'

test('the identity hash keeps the ids of stored messages', () => {
  expect(['abc', '', '你好'].map(hashChatMessageIdentity)).toEqual(['7aigaz', 'ztntfp', '1nuxeg6'])
})

test.each([
  [1_700_000_000, 1_700_000_000_000],
  [1_700_000_000_000, 1_700_000_000_000],
  ['1700000000', 1_700_000_000_000],
  ['2024-01-02', Date.UTC(2024, 0, 2)],
  ['Tue, 02 Jan 2024 00:00:00 GMT', Date.UTC(2024, 0, 2)],
  [0, 0],
  [-5, 0],
  ['-5', 0],
  ['', 0],
  ['abc', 0],
  [null, 0],
  [Number.NaN, 0],
  [{}, 0],
])('the time %j is %d', (value, time) => {
  expect(normalizeChatTimestamp(value)).toBe(time)
})

test('a later time field counts only when the earlier ones tell nothing', () => {
  // `timestamp` reads as 0, so `createdAt` is next: 5 seconds make 5000, and `time` is not
  // reached.
  expect(resolveChatMessageTimestamp({ timestamp: 'abc', createdAt: 5, time: 9 })).toBe(5000)
  expect(resolveChatMessageTimestamp({})).toBe(0)
})

test('line ends and blank lines are tidied, long runs of blanks included', () => {
  expect(normalizeDocumentText(' a \t\r\nb\r\r\n\n\n c ')).toBe('a\nb\n\n c')
  // Blanks inside a line are kept, hence 200_000 plus two letters; the time limit catches a
  // pattern that rescans the run from each blank.
  expect(
    measureComputing(() => expect(normalizeDocumentText(`a${' '.repeat(200_000)}b`)).toHaveLength(200_002)),
  ).toBeLessThan(5_000)
})

test.each([
  [' http://a.example:80/x.png ', 'https://a.example/x.png'],
  ['//a.example/x', 'https://a.example/x'],
  ['http://a.example:8080', 'https://a.example:8080/'],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ['no address', 'no address'],
  [undefined, ''],
])('%j becomes %j', (value, expected) => {
  expect(normalizePublicHttpsUrl(value)).toBe(expected)
})
