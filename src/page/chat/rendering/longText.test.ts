import { expect, it } from 'vitest'
import { cutAtLines, joinBlocks } from './longText.ts'

it.each(['', 'one', 'one\n', '\n\n\n', 'one\n\ntwo\nthree is longer\n\n'])('pieces of %j are the whole text', (text) => {
  const parts = cutAtLines(text, 4)
  expect(parts.map((part) => part.text).join('')).toBe(text)
  expect(parts.slice(0, -1).every((part) => part.text.endsWith('\n'))).toBe(true)
})

it('joins the blocks of a long document without losing the last ones', () => {
  expect(joinBlocks(['a', 'b', 'c', 'd', 'e'], 2)).toEqual(['ab', 'cd', 'e'])
})
