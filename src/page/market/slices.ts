import type { UnknownRecord } from '#shared/values.ts'
import { createSlice } from '../look/slice.ts'
import type { BoughtAgent } from './boughtAgents.ts'

export type HiringWork = 'hire' | 'install' | 'refund'

/**
 * Buys, installs, updates and gives back agents of the market. It outlives whatever screen asked, tells the user how it went, and has
 * every screen that follows the market (`followMarket`) read anew before it does. Each answers true when it was done.
 */
export interface Hiring {
  /** What is under way with this agent of the market; one thing at a time. */
  workOn(marketAgentId: string): HiringWork | undefined
  isRefunding(): boolean
  /** A market item; then the user is led to the agent, if they like. */
  hire(item: UnknownRecord): Promise<boolean>
  /** What was bought: anew, or brought up to date where it is. */
  install(item: UnknownRecord): Promise<boolean>
  /** Its local copy goes with it. */
  refund(bought: BoughtAgent): Promise<boolean>
}
export const hiringSlice = createSlice<Hiring>('hiring')
