import { DatabaseSync } from 'node:sqlite'
import { fromJson, toJson } from './json.ts'

export type Id = string | number | bigint

export interface Collection<T extends { id: Id }> {
  get(id: unknown): T | undefined
  /** In the order in which the records were first put. */
  all(): T[]
  find(matches: (record: T) => boolean): T | undefined
  filter(matches: (record: T) => boolean): T[]
  put(record: T): T
  /** Writes the changed fields over the stored record. */
  change(id: unknown, fields: Partial<T>): T
  remove(id: unknown): boolean
}

export interface Store {
  of<T extends { id: Id }>(kind: string): Collection<T>
  nextId(): bigint
  /** All writes of `work` land, or none of them. */
  together<R>(work: () => R): R
  /** Stored addresses name the port of an earlier run: point them at the one of this run. */
  moveAddresses(from: string, to: string): void
  close(): void
}

// Ids count up from the milliseconds since this day, like those of the real service: 19 digits and sortable.
const FIRST_DAY = Date.UTC(2011, 0, 1)

export function openStore(path: string): Store {
  const db = new DatabaseSync(path)
  db.exec(`
    pragma journal_mode = wal;
    pragma synchronous = normal;
    create table if not exists records (
      place integer primary key, kind text not null, id text not null, data text not null, unique (kind, id)
    );
  `)
  const one = db.prepare('select data from records where kind = ? and id = ?')
  const many = db.prepare('select data from records where kind = ? order by place')
  const write = db.prepare(
    'insert into records (kind, id, data) values (?, ?, ?) on conflict (kind, id) do update set data = excluded.data',
  )
  const erase = db.prepare('delete from records where kind = ? and id = ?')
  const move = db.prepare('update records set data = replace(data, ?, ?)')
  let lastId = 0n
  let depth = 0

  return {
    of<T extends { id: Id }>(kind: string): Collection<T> {
      const read = (row: unknown) => fromJson((row as { data: string }).data) as T
      const collection: Collection<T> = {
        get(id) {
          const row = one.get(kind, String(id))
          return row && read(row)
        },
        all: () => many.all(kind).map(read),
        find: (matches) => collection.all().find(matches),
        filter: (matches) => collection.all().filter(matches),
        put(record) {
          write.run(kind, String(record.id), toJson(record))
          return record
        },
        change(id, fields) {
          const record = collection.get(id)
          if (!record) throw new Error(`no ${kind} ${String(id)}`)
          return collection.put({ ...record, ...fields })
        },
        remove: (id) => erase.run(kind, String(id)).changes > 0,
      }
      return collection
    },
    nextId() {
      const now = BigInt(Date.now() - FIRST_DAY) << 22n
      lastId = now > lastId ? now : lastId + 1n
      return lastId
    },
    together(work) {
      if (depth > 0) return work()
      db.exec('begin immediate')
      depth++
      try {
        const result = work()
        db.exec('commit')
        return result
      } catch (error) {
        db.exec('rollback')
        throw error
      } finally {
        depth--
      }
    },
    moveAddresses: (from, to) => void move.run(from, to),
    close: () => db.close(),
  }
}
