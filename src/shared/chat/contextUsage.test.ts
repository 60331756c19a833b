/*
 * Checks how missing figures of a usage are filled in, and that normalizing a result again changes
 * nothing.
 */
import { expect, test } from 'vitest'
import { normalizeAgentChatContextUsage } from './contextUsage.ts'

// The token counts settle what a value up to 1 means: 5 of 1000 is 0.5 percent, so 0.5 stays,
// while 500 of 1000 is 50 percent, so 0.5 becomes 50.
test.each([
  [{ percentUsed: 0.5 }, 50],
  [{ percentUsed: 1 }, 100],
  [{ percentUsed: 1.5 }, 1.5],
  [{ percentUsed: 250 }, 100],
  [{ percentUsed: 33.333 }, 33.3],
  [{ percentUsed: 0, contextTokens: 1000, usedTokens: 250 }, 25],
  [{ percentUsed: 0.5, contextTokens: 1000, usedTokens: 500 }, 50],
  [{ percentUsed: 0.5, contextTokens: 1000, usedTokens: 5 }, 0.5],
  [{ percentUsed: 0.01, contextTokens: 1000, usedTokens: 10 }, 1],
])('%j is %d percent, however often it is read', (usage, percent) => {
  const once = normalizeAgentChatContextUsage(usage)
  expect(once?.percentUsed).toBe(percent)
  expect(normalizeAgentChatContextUsage(once)).toEqual(once)
})

test('missing counts follow from the others', () => {
  expect(normalizeAgentChatContextUsage({ totalTokens: 1200, contextTokens: 1000 })).toMatchObject({
    usedTokens: 1200,
    remainingTokens: 0,
    totalTokensFresh: true,
  })
  // A count of 0 is a real count, and `totalTokens` does not replace it.
  expect(normalizeAgentChatContextUsage({ usedTokens: 0, totalTokens: 1200 })).toMatchObject({ usedTokens: 0 })
  expect(normalizeAgentChatContextUsage(null)).toBeNull()
})
