import { isPlainObject } from '../core/stateFiles.ts'

/** The gateway's configuration, or a section of it. What stands in it came from a file that others write too. */
export type JsonRecord = Record<string, unknown>
export type RuntimeConfig = JsonRecord

export const textOf = (value: unknown): string =>
  value == null || typeof value === 'object' ? '' : String(value).trim()

/** The first text that is not blank. */
export const firstTextOf = (...values: unknown[]): string => values.map(textOf).find((text) => text !== '') ?? ''

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const recordsOf = (value: unknown): JsonRecord[] => listOf(value).filter(isPlainObject)

/** Trimmed texts of a list without blanks. */
export const textsOf = (value: unknown): string[] =>
  listOf(value)
    .map(textOf)
    .filter((text) => text !== '')

/** The leading decimal digits of a value; NaN when there are none. */
export const wholeNumberOf = (value: unknown): number => Number.parseInt(textOf(value), 10)

/** A member of the record's own: a key from outside never reaches what every object inherits. */
export const memberOf = (record: unknown, key: string): unknown =>
  isPlainObject(record) && Object.hasOwn(record, key) ? record[key] : undefined

/** The section under a path of keys, or an empty record that belongs to nobody. */
export function readSection(record: unknown, ...keys: string[]): JsonRecord {
  let section = record
  for (const key of keys) section = memberOf(section, key)
  return isPlainObject(section) ? section : {}
}

/** Members of a section that are records themselves, with their keys, in stored order. */
export const recordEntriesOf = (section: unknown): Array<[string, JsonRecord]> =>
  isPlainObject(section)
    ? Object.entries(section).filter((entry): entry is [string, JsonRecord] => isPlainObject(entry[1]))
    : []

/** Edits a configuration in place and knows whether anything became different. */
export function createEdit() {
  const edit = {
    changed: false,
    set(target: JsonRecord, key: string, value: unknown): void {
      if (Object.hasOwn(target, key) && target[key] === value) return
      // Defined, not assigned: a key named "__proto__" is a member like any other.
      Object.defineProperty(target, key, { value, writable: true, enumerable: true, configurable: true })
      edit.changed = true
    },
    remove(target: JsonRecord, key: string): void {
      if (!Object.hasOwn(target, key)) return
      delete target[key]
      edit.changed = true
    },
    /** The section under a path of keys. What is missing or no record becomes an empty one. */
    section(target: JsonRecord, ...keys: string[]): JsonRecord {
      let section = target
      for (const key of keys) {
        if (!isPlainObject(memberOf(section, key))) edit.set(section, key, {})
        section = section[key] as JsonRecord
      }
      return section
    },
  }
  return edit
}

const DEEPEST_LEVEL = 8

/** A copy that holds only what JSON can hold, down to eight levels; undefined when nothing is left. */
export function sanitizeJsonValue(value: unknown, depth = 0): unknown {
  if (depth > DEEPEST_LEVEL) return undefined
  if (value === null || typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean')
    return value
  if (Array.isArray(value))
    return value.map((item) => sanitizeJsonValue(item, depth + 1)).filter((item) => item !== undefined)
  if (!isPlainObject(value)) return undefined
  return Object.fromEntries(
    Object.entries(value)
      .map(([key, member]) => [key, sanitizeJsonValue(member, depth + 1)] as const)
      .filter(([, member]) => member !== undefined),
  )
}
