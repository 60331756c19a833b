/**
 * Types the plain JavaScript guard that judges from a task's fields and outside evidence whether
 * its executor is gone.
 */
export type CollaborationTask = {
  taskId?: string
  runId?: string
  runtime?: string
  taskKind?: string
  childSessionKey?: string
  status?: string
  createdAt?: number
  startedAt?: number
  lastEventAt?: number
}
export type SubagentOrphanGuard = {
  isCandidate(task: CollaborationTask): boolean
  setAuthoritative(value: boolean): void
  isOrphan(task: CollaborationTask): boolean
}
export function createSubagentOrphanGuard(options: {
  /**
   * Only an exact false means no evidence; any other result, or a throw, keeps the task from being
   * an orphan.
   */
  hasExecutionEvidence: (task: CollaborationTask, now: number) => unknown
  now?: () => number
}): SubagentOrphanGuard
/** Works inside the gateway only. */
export function hasQuelvarSubagentExecutionEvidence(task: CollaborationTask, now: number): boolean
