import { machine } from './machine.ts'

/** Grows whenever something changes what a report on this machine would say. */
let epoch = 0
export function invalidateDetectEnvCache(): void {
  epoch += 1
}

type Kept<Report> = { epoch: number; finishedAt: number; report: Promise<Report> }

/** Shares a report while it is being made and for a while after, until something has changed. */
export function createReportCache<Report>(ttlMs: number, inspect: () => Promise<Report>): () => Promise<Report> {
  let latest: Kept<Report> | undefined
  return () => {
    if (latest?.epoch === epoch && machine().steadyNow() - latest.finishedAt < ttlMs) return latest.report
    const report = inspect()
    // An inspection begins with repairs, which forget earlier reports but not this one.
    const kept: Kept<Report> = { epoch, finishedAt: Infinity, report }
    latest = kept
    report.then(
      () => {
        kept.finishedAt = machine().steadyNow()
      },
      () => {
        if (latest === kept) latest = undefined
      },
    )
    return report
  }
}
