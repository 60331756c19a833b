/** The records of a zip around the data of its files. */

export const STORED = 0
export const DEFLATED = 8

export type ZipRecord = {
  name: Buffer
  mode: number
  modified: Date
  method: typeof STORED | typeof DEFLATED
  checksum: number
  packedSize: number
  size: number
  /** Its sizes need more than 32 bits. Known before its data is written, since its header stands before them. */
  isHuge: boolean
  /** Where its header begins in the archive. */
  start: number
}

const [MOST_16, MOST_32] = [2 ** 16 - 1, 2 ** 32 - 1]
export const isHugeSize = (bytes: number): boolean => bytes >= MOST_32

type Field = readonly [bytes: 2 | 4 | 8, value: number]
function write(...fields: readonly Field[]): Buffer {
  const record = Buffer.alloc(fields.reduce((sum, [bytes]) => sum + bytes, 0))
  let place = 0
  for (const [bytes, value] of fields) {
    if (bytes === 8) record.writeBigUInt64LE(BigInt(value), place)
    else record.writeUIntLE(value, place, bytes)
    place += bytes
  }
  return record
}

/** What 32 bits don't hold stands behind the name. */
const writeLarge = (values: readonly number[]) =>
  (values.length === 0 ? Buffer.alloc(0) : write([2, 1], [2, 8 * values.length], ...values.map((value) => [8, value] as const)))

const VERSION = 45
const NAMES_IN_UTF8 = 0x0800
function describe({ modified, method, checksum, packedSize, size, isHuge, name }: ZipRecord, extra: Buffer): readonly Field[] {
  const time = modified.getHours() << 11 | modified.getMinutes() << 5 | modified.getSeconds() >> 1
  const date = Math.max(0, modified.getFullYear() - 1980) << 9 | (modified.getMonth() + 1) << 5 | modified.getDate()
  return [
    [2, VERSION], [2, NAMES_IN_UTF8], [2, method], [2, time], [2, date & MOST_16], [4, checksum],
    [4, isHuge ? MOST_32 : packedSize], [4, isHuge ? MOST_32 : size], [2, name.length], [2, extra.length],
  ]
}

/** Stands before the data of a file. */
export function writeHeader(record: ZipRecord): Buffer {
  const extra = writeLarge(record.isHuge ? [record.size, record.packedSize] : [])
  return Buffer.concat([write([4, 0x04034b50], ...describe(record, extra)), record.name, extra])
}

const MADE_ON_UNIX = 3 << 8
function writeDirectoryEntry(record: ZipRecord): Buffer {
  const isFar = record.start >= MOST_32
  const extra = writeLarge([...(record.isHuge ? [record.size, record.packedSize] : []), ...(isFar ? [record.start] : [])])
  const fields = write([4, 0x02014b50], [2, MADE_ON_UNIX | VERSION], ...describe(record, extra), [2, 0], [2, 0], [2, 0], [2, 0], [2, record.mode], [4, isFar ? MOST_32 : record.start])
  return Buffer.concat([fields, record.name, extra])
}

/** The end of the archive, which names all of its files. `start` is where it begins. */
export function writeDirectory(records: readonly ZipRecord[], start: number): Buffer {
  const entries = Buffer.concat(records.map(writeDirectoryEntry))
  const [count, end] = [records.length, start + entries.length]
  const isLarge = count >= MOST_16 || end >= MOST_32
  const large = isLarge ? write(
    [4, 0x06064b50], [8, 44], [2, MADE_ON_UNIX | VERSION], [2, VERSION], [4, 0], [4, 0], [8, count], [8, count], [8, entries.length], [8, start],
    [4, 0x07064b50], [4, 0], [8, end], [4, 1],
  ) : Buffer.alloc(0)
  const [shownCount, shownSize, shownStart] = isLarge ? [MOST_16, MOST_32, MOST_32] : [count, entries.length, start]
  return Buffer.concat([entries, large, write([4, 0x06054b50], [2, 0], [2, 0], [2, shownCount], [2, shownCount], [4, shownSize], [4, shownStart], [2, 0])])
}
