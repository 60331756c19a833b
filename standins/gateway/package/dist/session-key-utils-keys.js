import { text } from './values.js'

export const DEFAULT_AGENT_ID = 'main'

/** Agent ids are compared, and used as folder names, in lower case. */
export const normalizeAgentId = (value) => text(value).toLowerCase()

export const isSafeAgentId = (id) => /^[a-z0-9][a-z0-9._-]{0,127}$/.test(id) && !id.includes('..')

/** "agent:<id>:<rest>" taken apart, or null for a key of another form. */
function parseAgentSessionKey(key) {
  const match = /^agent:([^:]+):(.+)$/.exec(text(key).toLowerCase())
  return match ? { agentId: match[1], rest: match[2] } : null
}

export const isSubagentSessionKey = (key) => text(key).toLowerCase().includes(':subagent:')

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { parseAgentSessionKey as parseAgentSessionKey }
