import { createHash } from 'node:crypto'
import os from 'node:os'
import path from 'node:path'
import { normalizeAgentId } from './session-key-utils-keys.js'
import { text } from './values.js'

/** A path as people write it: "~" is the user's home. */
export const expandHome = (given) => (/^~(?=$|[\\/])/.test(given) ? path.join(os.homedir(), given.slice(1)) : given)

/** The folder in which the gateway keeps all of its state. */
function resolveStateDir(env = process.env) {
  const given = text(env.DIRIDUZU_STATE_DIR)
  return given ? path.resolve(expandHome(given)) : path.join(os.homedir(), '.diriduzu')
}

export function resolveConfigPath(env = process.env) {
  const given = text(env.DIRIDUZU_CONFIG_PATH) || text(env.DUZUDBOT_CONFIG_PATH)
  return given ? path.resolve(expandHome(given)) : path.join(resolveStateDir(env), 'diriduzu.json')
}

const resolveSessionsDir = (agentId) => path.join(resolveStateDir(), 'agents', normalizeAgentId(agentId), 'sessions')

/** The index of an agent's sessions. */
function resolveStorePath(agentId) {
  return path.join(resolveSessionsDir(agentId), 'sessions.json')
}

/** The transcript of a session; an index entry may name a file of its own. */
function resolveSessionFilePath(sessionId, entry, agentId) {
  const folder = resolveSessionsDir(agentId)
  const named = text(entry?.sessionFile)
  return named ? path.resolve(folder, named) : path.join(folder, `${sessionId}.jsonl`)
}

/** One gateway for each configuration file: the lock's name follows from its path. */
export function resolveLockPath(env = process.env) {
  const digest = createHash('sha256').update(resolveConfigPath(env)).digest('hex')
  return path.join(os.tmpdir(), 'diriduzu', `gateway.${digest.slice(0, 8)}.lock`)
}

export const isInside = (folder, file) => {
  const relative = path.relative(folder, file)
  return relative === '' || (!relative.startsWith(`..${path.sep}`) && relative !== '..' && !path.isAbsolute(relative))
}

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { resolveStateDir as resolveStateDir, resolveStorePath as resolveStorePath, resolveSessionFilePath as resolveSessionFilePath }
