import { isRecord, readNumber } from '../values.ts'

/** How much of the model's context window a session has used. */
export interface ContextUsage {
  usedTokens: number
  /** Size of the context window. */
  contextTokens: number
  /** 0 to 100, one decimal. */
  percentUsed: number
  remainingTokens: number
  inputTokens: number
  outputTokens: number
  /** False when the gateway has not counted since the last turn. */
  totalTokensFresh: boolean
  updatedAt: number
}

const readCount = (value: unknown) => Math.max(0, Math.round(readNumber(value)))

/**
 * A value up to 1 can be a fraction or a small percentage, and a usage is normalized more than once on its way.
 * The reading that lies nearer to the token counts is the right one.
 */
export function resolvePercentUsed(value: unknown, usedTokens: number, contextTokens: number): number {
  const counted = contextTokens > 0 ? (usedTokens / contextTokens) * 100 : 0
  const given = readNumber(value)
  const isPercentage =
    given > 1 || (usedTokens > 0 && contextTokens > 0 && Math.abs(given - counted) < Math.abs(given * 100 - counted))
  const percent = given <= 0 ? counted : isPercentage ? given : given * 100
  return Math.round(Math.min(100, percent) * 10) / 10
}

export function normalizeAgentChatContextUsage(usage: unknown): ContextUsage | null {
  if (!isRecord(usage)) return null
  const usedTokens = readCount(usage.usedTokens ?? usage.totalTokens)
  const contextTokens = readCount(usage.contextTokens)
  const remaining = usage.remainingTokens === undefined ? Number.NaN : Number(usage.remainingTokens)
  return {
    usedTokens,
    contextTokens,
    percentUsed: resolvePercentUsed(usage.percentUsed, usedTokens, contextTokens),
    remainingTokens:
      Number.isFinite(remaining) && remaining >= 0 ? Math.round(remaining) : Math.max(0, contextTokens - usedTokens),
    inputTokens: readCount(usage.inputTokens),
    outputTokens: readCount(usage.outputTokens),
    totalTokensFresh: usage.totalTokensFresh !== false,
    updatedAt: readNumber(usage.updatedAt),
  }
}
