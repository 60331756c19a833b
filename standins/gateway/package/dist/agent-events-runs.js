// What runs now, and what happens in it. The gateway forwards these events to its clients.
const runs = new Map()
const listeners = new Set()

/** @param {string} runId */
function getAgentRunContext(runId) {
  return runs.get(runId)
}

export const registerAgentRun = (runId, context) => void runs.set(runId, context)
export const forgetAgentRun = (runId) => void runs.delete(runId)
export const listAgentRuns = () => [...runs.values()]

/** @param {(event: string, payload: Record<string, any>) => void} listener */
export function onAgentEvent(listener) {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function emitAgentEvent(event, payload) {
  for (const listener of listeners) listener(event, payload)
}

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { getAgentRunContext as getAgentRunContext }
