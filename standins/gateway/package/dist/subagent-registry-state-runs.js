import { openDiriDuzuStateDatabase } from './diriduzu-state-db-tables.js'

/** Sub-agents at work, by run id: { runId, childSessionKey, requesterSessionKey, createdAt }. */
const subagentRuns = new Map()

export function addSubagentRun(run) {
  subagentRuns.set(run.runId, run)
  openDiriDuzuStateDatabase().prepare('INSERT OR REPLACE INTO subagent_runs (run_id, child_session_key, requester_session_key, created_at) VALUES (?, ?, ?, ?)')
    .run(run.runId, run.childSessionKey, run.requesterSessionKey, run.createdAt)
}

export function removeSubagentRun(runId) {
  subagentRuns.delete(runId)
  openDiriDuzuStateDatabase().prepare('DELETE FROM subagent_runs WHERE run_id = ?').run(runId)
}

/** Runs do not outlive the process that ran them. */
export const forgetRunsOfEarlierProcesses = () => void openDiriDuzuStateDatabase().exec('DELETE FROM subagent_runs')

// The client looks this up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { subagentRuns as subagentRuns }
