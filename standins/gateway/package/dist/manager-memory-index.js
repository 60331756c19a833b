// The search index over an agent's memory: MEMORY.md and the notes under memory/ in its workspace.
import fs from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { resolveStateDir } from './paths-state.js'

const META_KEY = 'memory_index_meta_v1'
const CHUNK_LINES = 20
const managers = new Map()

/** One manager for each agent: it remembers what it wrote. */
export function getMemoryIndexManager(agent) {
  const known = managers.get(agent.id)
  if (known?.workspace === agent.workspace) return known
  known?.close()
  const manager = new MemoryIndexManager(agent)
  managers.set(agent.id, manager)
  return manager
}

export class MemoryIndexManager {
  constructor({ id, workspace }) {
    this.workspace = workspace
    this.databasePath = path.join(resolveStateDir(), 'memory', `${id}.sqlite`)
    fs.mkdirSync(path.dirname(this.databasePath), { recursive: true })
    this.lastMetaSerialized = null
    this.vectorDims = undefined
    this.db = new DatabaseSync(this.databasePath)
    this.ensureSchema()
  }

  ensureSchema() {
    this.db.exec(`
      CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
      CREATE TABLE IF NOT EXISTS chunks (path TEXT NOT NULL, first_line INTEGER NOT NULL, last_line INTEGER NOT NULL, text TEXT NOT NULL);
    `)
  }

  readMeta() {
    const row = this.db.prepare('SELECT value FROM meta WHERE key = ?').get(META_KEY)
    return row ? JSON.parse(row.value) : undefined
  }

  /** Writes only what changed. */
  writeMeta(meta) {
    const serialized = JSON.stringify(meta)
    if (serialized === this.lastMetaSerialized) return
    this.db.prepare('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)').run(META_KEY, serialized)
    this.lastMetaSerialized = serialized
  }

  resetVectorState() {
    this.vectorDims = undefined
  }

  status() {
    const meta = this.readMeta()
    return { files: meta?.files ?? 0, pausedReason: meta ? '' : 'index metadata is missing', outdated: meta ? meta.stamp !== this.describeFiles().stamp : false }
  }

  listFiles() {
    const notes = path.join(this.workspace, 'memory')
    const names = fs.existsSync(notes) ? fs.readdirSync(notes, { recursive: true }).map((name) => path.join('memory', String(name))) : []
    return ['MEMORY.md', ...names.sort()].filter((name) => name.endsWith('.md') && fs.existsSync(path.join(this.workspace, name)))
  }

  describeFiles() {
    const files = this.listFiles()
    const stamp = files.map((name) => {
      const { mtimeMs, size } = fs.statSync(path.join(this.workspace, name))
      return `${name}:${Math.round(mtimeMs)}:${size}`
    }).join('|')
    return { files: files.length, stamp }
  }

  /** Brings the index up to date; with `force` it is built anew. */
  async sync({ reason, force = false }) {
    if (force || !this.readMeta() || this.status().outdated) await this.runSafeReindex({ reason })
  }

  /** Builds a new index beside the live one and puts it in its place when it is whole. */
  async runSafeReindex({ reason }) {
    const temporaryPath = `${this.databasePath}.next`
    for (const suffix of ['', '-wal', '-shm', '-journal']) fs.rmSync(`${temporaryPath}${suffix}`, { force: true })
    const nextMeta = { version: 1, vectorDims: 0, ...this.describeFiles() }
    const live = this.db
    this.db = new DatabaseSync(temporaryPath)
    try {
      this.ensureSchema()
      this.indexFiles()
      this.writeMeta(nextMeta)
      this.db.close()
    } catch (error) {
      this.db.close()
      this.db = live
      throw new Error(`memory index (${reason}) failed: ${error.message}`, { cause: error })
    }
    live.close()
    this.db = this.swapIndexDatabase(temporaryPath)
    this.resetVectorState()
    this.ensureSchema()
    this.vectorDims = nextMeta?.vectorDims
  }

  swapIndexDatabase(temporaryPath) {
    fs.renameSync(temporaryPath, this.databasePath)
    return new DatabaseSync(this.databasePath)
  }

  indexFiles() {
    const insert = this.db.prepare('INSERT INTO chunks (path, first_line, last_line, text) VALUES (?, ?, ?, ?)')
    this.db.exec('BEGIN')
    for (const name of this.listFiles()) {
      const lines = fs.readFileSync(path.join(this.workspace, name), 'utf8').split('\n')
      for (let from = 0; from < lines.length; from += CHUNK_LINES) {
        const content = lines.slice(from, from + CHUNK_LINES).join('\n')
        if (content.trim()) insert.run(name, from + 1, Math.min(lines.length, from + CHUNK_LINES), content)
      }
    }
    this.db.exec('COMMIT')
  }

  /** Passages that share words with the query; the score is the share of the query's words that they hold. */
  async search(query, { maxResults = 8, minScore = 0.35 } = {}) {
    const wanted = termsOf(query)
    if (wanted.size === 0) return []
    return this.db.prepare('SELECT path, first_line AS firstLine, last_line AS lastLine, text FROM chunks').all()
      .map((chunk) => {
        const held = termsOf(chunk.text)
        return { ...chunk, score: [...wanted].filter((term) => held.has(term)).length / wanted.size }
      })
      .filter((chunk) => chunk.score >= minScore && chunk.score > 0)
      .sort((left, right) => right.score - left.score)
      .slice(0, maxResults)
  }

  close() {
    this.db.close()
  }
}

/** Words; scripts without blanks between words are taken as pairs of letters. */
function termsOf(source) {
  const terms = new Set()
  for (const [word] of source.toLowerCase().matchAll(/[\p{L}\p{N}]+/gu)) {
    if (!/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(word)) terms.add(word)
    else if (word.length === 1) terms.add(word)
    else for (let index = 0; index < word.length - 1; index += 1) terms.add(word.slice(index, index + 2))
  }
  return terms
}
