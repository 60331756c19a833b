import type { UnknownRecord } from '#shared/values.ts'
import type { MarketCase } from '../../cases/caseApi.ts'

/** What the market shows over the personal centre. Without a view for them, cases are there to be seen, not opened. */
export interface MarketViews {
  /** `showAgent` is for the agent that a case names. */
  openCase?(item: MarketCase, showAgent: (agentId: unknown) => void): void
  openAgent?(agent: UnknownRecord): void
}
