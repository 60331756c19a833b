// Transcripts are JSON Lines: a head record, then messages and marks in the order in which they happened.
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { VERSION } from './version.js'

const CHUNK_BYTES = 256 * 1024
const LINE_FEED = 10

export function appendRecord(file, record) {
  const id = record.id ?? randomUUID()
  const line = `${JSON.stringify({ ...record, id, timestamp: record.timestamp ?? new Date().toISOString() })}\n`
  fs.mkdirSync(path.dirname(file), { recursive: true })
  const handle = fs.openSync(file, 'a+', 0o600)
  try {
    const { size } = fs.fstatSync(handle)
    if (size === 0) {
      fs.writeSync(handle, `${JSON.stringify({ type: 'session', version: 3, id: path.basename(file, '.jsonl'), timestamp: new Date().toISOString(), gateway: VERSION })}\n`)
    } else {
      // A crash can leave half a line. The next record must not be glued to it.
      const last = Buffer.alloc(1)
      fs.readSync(handle, last, 0, 1, size - 1)
      if (last[0] !== LINE_FEED) fs.writeSync(handle, '\n')
    }
    fs.writeSync(handle, line)
  } finally {
    fs.closeSync(handle)
  }
  return id
}

export const appendMessage = (file, message, more = {}) => appendRecord(file, { type: 'message', ...more, message })

/** The newest records for which `wanted` holds, oldest first; reads backwards and stops when it has enough. */
export function readNewestRecords(file, limit, wanted = () => true) {
  let handle
  try {
    handle = fs.openSync(file, 'r')
  } catch (error) {
    if (error.code === 'ENOENT') return []
    throw error
  }
  try {
    const found = []
    let end = fs.fstatSync(handle).size
    let rest = Buffer.alloc(0)
    while (end > 0 && found.length < limit) {
      const start = Math.max(0, end - CHUNK_BYTES)
      const chunk = Buffer.alloc(end - start)
      fs.readSync(handle, chunk, 0, chunk.length, start)
      end = start
      const block = Buffer.concat([chunk, rest])
      // Without the start of the file, the first line of the block is not whole yet.
      const cut = start === 0 ? 0 : block.indexOf(LINE_FEED) + 1
      if (start > 0 && cut === 0) { rest = block; continue }
      rest = block.subarray(0, cut)
      const lines = block.subarray(cut).toString('utf8').split('\n')
      for (let index = lines.length - 1; index >= 0 && found.length < limit; index -= 1) {
        const record = parseLine(lines[index])
        if (record && wanted(record)) found.push(record)
      }
    }
    return found.reverse()
  } finally {
    fs.closeSync(handle)
  }
}

function parseLine(line) {
  if (!line.trim()) return null
  try {
    const record = JSON.parse(line)
    return typeof record === 'object' ? record : null
  } catch {
    return null
  }
}

export const isMessageRecord = (record) => Boolean(record.message) || record.type === 'compaction'

/** What the model still has to see: the last summary, and everything since. */
export function readModelContext(file) {
  const records = readNewestRecords(file, Number.POSITIVE_INFINITY, isMessageRecord)
  const last = records.findLastIndex((record) => record.type === 'compaction')
  const compaction = records[last]
  const kept = compaction?.firstKeptId ? records.findIndex((record) => record.id === compaction.firstKeptId) : -1
  return { summary: compaction?.summary ?? '', messages: records.slice(kept >= 0 ? kept : last + 1).filter((record) => record.message) }
}
