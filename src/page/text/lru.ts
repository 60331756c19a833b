export interface ByteBoundedLruOptions<Value> {
  maxEntries?: number
  maxBytes?: number
  /** Measures one entry; by default the text of key and value. */
  sizeOf?: (value: Value, key: string) => number
}

export const estimateUtf16Bytes = (value: unknown): number => String(value ?? '').length * 2

const readLimit = (value: number) => (value >= 1 ? value : 1)

/** Keeps what was used last, within a number of entries and a number of bytes. */
export class ByteBoundedLruCache<Value> {
  readonly maxEntries: number
  readonly maxBytes: number
  private readonly sizeOf: (value: Value, key: string) => number
  /** In the order of their last use, oldest first. */
  private readonly entries = new Map<string, { value: Value; bytes: number }>()
  private totalBytes = 0

  constructor({ maxEntries = 128, maxBytes = 8 * 1024 * 1024, sizeOf }: ByteBoundedLruOptions<Value> = {}) {
    this.maxEntries = readLimit(maxEntries)
    this.maxBytes = readLimit(maxBytes)
    this.sizeOf = sizeOf ?? ((value, key) => estimateUtf16Bytes(key) + estimateUtf16Bytes(value))
  }

  get size(): number {
    return this.entries.size
  }

  get bytes(): number {
    return this.totalBytes
  }

  has(key: string): boolean {
    return this.entries.has(key)
  }

  get(key: string): Value | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    this.entries.delete(key)
    this.entries.set(key, entry)
    return entry.value
  }

  /** False when the entry does not fit; what the key held before is gone then, too. */
  set(key: string, value: Value): boolean {
    if (!key) return false
    this.delete(key)
    const size = this.sizeOf(value, key)
    const bytes = size > 0 && Number.isFinite(size) ? Math.ceil(size) : 1
    if (bytes > this.maxBytes) return false
    this.entries.set(key, { value, bytes })
    this.totalBytes += bytes
    this.prune()
    return true
  }

  delete(key: string): boolean {
    const entry = this.entries.get(key)
    if (!entry) return false
    this.totalBytes -= entry.bytes
    return this.entries.delete(key)
  }

  clear(): void {
    this.entries.clear()
    this.totalBytes = 0
  }

  prune(): void {
    for (const key of this.entries.keys()) {
      if (this.entries.size <= this.maxEntries && this.totalBytes <= this.maxBytes) return
      this.delete(key)
    }
  }
}
