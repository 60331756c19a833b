import fs from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { resolveStateDir } from './paths-state.js'

let open = null

/** The database of running work. A crash loses at most the change that was being written. */
function openDiriDuzuStateDatabase() {
  const file = path.join(resolveStateDir(), 'state', 'diriduzu.sqlite')
  if (open?.file === file) return open.db
  fs.mkdirSync(path.dirname(file), { recursive: true })
  const db = new DatabaseSync(file)
  db.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA busy_timeout = 5000;
    CREATE TABLE IF NOT EXISTS subagent_runs (
      run_id TEXT PRIMARY KEY, child_session_key TEXT NOT NULL, requester_session_key TEXT NOT NULL, created_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS task_runs (
      task_id TEXT PRIMARY KEY, runtime TEXT NOT NULL, status TEXT NOT NULL, run_id TEXT, child_session_key TEXT,
      created_at INTEGER NOT NULL, started_at INTEGER, last_event_at INTEGER, record TEXT NOT NULL
    );
  `)
  open = { file, db }
  return db
}

// The client looks this up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { openDiriDuzuStateDatabase as openDiriDuzuStateDatabase }
