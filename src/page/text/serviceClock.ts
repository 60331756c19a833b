/** The service's clock, as its answers tell it: this machine's may be wrong by days, and be put right at any time. */
let told: { instant: number; steady: number; local: number } | undefined

/** The `Date` of an answer. Some answers do not tell it. */
export function noteServiceDate(date: string | null): void {
  const instant = Date.parse(date ?? '')
  if (instant > 0) told = { instant, steady: performance.now(), local: Date.now() }
}

/** The machine's own time until the service has told better. */
export function readServiceTime(): number {
  if (!told) return Date.now()
  // The steady clock stands still while the machine sleeps, the other one jumps when it is set back.
  return told.instant + Math.max(performance.now() - told.steady, Date.now() - told.local)
}
