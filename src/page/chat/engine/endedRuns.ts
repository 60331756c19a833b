/** Runs whose late words are not heard. */
import type { Conversation, EndedRun } from './types.ts'

const ENDED_RUN_MS = 60_000
const ENDED_RUNS = 64

type Known = Pick<Conversation, 'endedRuns'>

export const findEnded = ({ endedRuns }: Known, runId: string, at: number) =>
  endedRuns.find((run) => run.runId === runId && at - run.at <= ENDED_RUN_MS)

export function rememberEnd({ endedRuns }: Known, runId: string, at: number, how: Partial<EndedRun> = {}): Known {
  if (!runId) return { endedRuns }
  const known = endedRuns.find((run) => run.runId === runId)
  const others = endedRuns.filter((run) => run !== known && at - run.at <= ENDED_RUN_MS)
  return { endedRuns: [...others, { isAborted: false, ...known, ...how, runId, at }].slice(-ENDED_RUNS) }
}

/** A history holds these to their end, which may have gone unheard. */
export function rememberStored(
  endedRuns: readonly EndedRun[],
  stored: ReadonlySet<string>,
  at: number,
): readonly EndedRun[] {
  const known = new Set(endedRuns.map(({ runId }) => runId))
  const unheard = [...stored]
    .filter((runId) => !known.has(runId))
    .map((runId) => ({ runId, at, isAborted: false, isStored: true }))
  return [
    ...unheard,
    ...endedRuns.map((ended) => (stored.has(ended.runId) && !ended.isStored ? { ...ended, isStored: true } : ended)),
  ]
}
