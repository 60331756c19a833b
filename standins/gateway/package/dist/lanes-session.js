import { text } from './values.js'

/** The lane of a session, by its key or its id. */
function resolveSessionLane(session) {
  return `session:${text(session).toLowerCase()}`
}

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { resolveSessionLane as resolveSessionLane }
