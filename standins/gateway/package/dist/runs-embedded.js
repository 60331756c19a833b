// The replies that are being written right now, by session.
import { listAgentRuns } from './agent-events-runs.js'
import { text } from './values.js'

const END_TIMEOUT_MS = 3000

/** The id of the session in which a reply for this session key is being written. */
function resolveActiveEmbeddedRunSessionId(sessionKey) {
  const key = text(sessionKey).toLowerCase()
  return listAgentRuns().find((run) => run.sessionKey === key && run.sessionId)?.sessionId
}

function isEmbeddedAgentRunActive(sessionId) {
  return listAgentRuns().some((run) => run.sessionId === sessionId)
}

export const findRuns = ({ sessionKey, agentId, runId }) => listAgentRuns().filter((run) => run.sessionKey === sessionKey
  && (sessionKey !== 'global' || !agentId || run.agentId === agentId) && (!runId || run.runId === runId))

/** Asks runs to stop. Answers the ids of those that were still going. */
export function abortRuns(wanted, reason = 'user') {
  const runs = findRuns(wanted).filter((run) => !run.controller.signal.aborted)
  for (const run of runs) run.controller.abort(new DOMException(reason, 'AbortError'))
  return runs.map((run) => run.runId)
}

/** Stops runs and waits, for a while, until they wrote their last words. */
export async function endRuns(wanted, reason) {
  for (const run of listAgentRuns().filter(wanted)) run.controller.abort(new DOMException(reason, 'AbortError'))
  const deadline = Date.now() + END_TIMEOUT_MS
  while (listAgentRuns().some(wanted) && Date.now() < deadline) await new Promise((resolve) => { setTimeout(resolve, 20) })
}

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { isEmbeddedAgentRunActive as isEmbeddedAgentRunActive, resolveActiveEmbeddedRunSessionId as resolveActiveEmbeddedRunSessionId }
