import { announce } from '../core/announce.ts'

/** Where the gateway's console answers now, normally with the gateway token in the fragment; empty when unknown. */
let current = ''

export const currentDashboardUrl = (): string => current

/** Answers the new address. A blank one changes nothing. */
export function updateCurrentDashboardUrl(address: string, options: { announce?: boolean } = {}): string {
  const next = address.trim().replace(/\/$/, '')
  if (next === '') return ''
  current = next
  if (options.announce !== false) announce('onDashboardUrl', next)
  return next
}

/** For a stop, and before each launch: the next gateway tells its own address. */
export function clearCurrentDashboardUrl(): void {
  current = ''
}

/** As log lines show an address: the token stands in its fragment. */
export const toLoggedAddress = (address: string): string => address.split('#', 1)[0]!
