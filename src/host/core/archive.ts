import { isUtf8 } from 'node:buffer'
import fs from 'node:fs'
import path from 'node:path'
import { Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { callbackify } from 'node:util'
import zlib from 'node:zlib'
import yauzl from 'yauzl'
import yazl from 'yazl'
import { forEachAtOnce } from '#shared/async.ts'
import { decodeStrictly } from './encodings.ts'
import { replaceRefusedSigns } from './fileNames.ts'
import { isWindows, machine } from './machine.ts'
import { isSafeChildPath } from './paths.ts'

export class ArchiveError extends Error {
  readonly code: 'unsafe-path' | 'too-large' | 'no-space' | 'damaged'
  readonly entryName: string
  constructor(code: ArchiveError['code'], message: string, entryName = '') {
    super(message)
    this.code = code
    this.entryName = entryName
  }
}

export type ArchiveLimits = { maxBytes?: number; maxEntries?: number }
export type ExtractOptions = ArchiveLimits & {
  /** Where an entry goes inside the target folder, by its name; undefined leaves it out. */
  place?: (name: string) => string | undefined
}

// ── Reading ────────────────────────────────────────────────────────────────

const READ_AHEAD_BYTES = 512 * 1024
/** Up to here an entry is unpacked in one piece, which takes a millisecond at most. */
const SMALL_ENTRY_BYTES = 128 * 1024
const STREAM_PIECE_BYTES = 256 * 1024
const FILES_AT_ONCE = 16
/** What needs no trip to the disk must give way to others now and then. */
const ENTRIES_PER_TURN = 100
/** Preparing a small file for packing takes a quarter of a millisecond. */
const PACKED_PER_TURN = 32
const LOCAL_HEADER_BYTES = 30
/** Manifests are a few hundred bytes long. */
const MOST_TEXT_BYTES = 2 ** 20
/** What must stay free on the disk for everything else that the client and the gateway write. */
const SPARE_DISK_BYTES = 200 * 2 ** 20

/** The directory of a zip and its small files lie side by side: read ahead, they cost few trips to the disk. */
class ZipFileReader extends yauzl.RandomAccessReader {
  readonly #handle: fs.promises.FileHandle
  #ahead = { start: 0, bytes: Buffer.alloc(0) }

  constructor(handle: fs.promises.FileHandle) {
    super()
    this.#handle = handle
  }

  #findAhead(position: number, length: number): Buffer | undefined {
    const { start, bytes } = this.#ahead
    return position >= start && position + length <= start + bytes.length
      ? bytes.subarray(position - start, position - start + length)
      : undefined
  }

  async readBytes(position: number, length: number): Promise<Buffer> {
    const known = this.#findAhead(position, length)
    if (known) return known
    const size = Math.max(length, READ_AHEAD_BYTES)
    const { buffer, bytesRead } = await this.#handle.read(Buffer.allocUnsafe(size), 0, size, position)
    if (bytesRead < length) throw new ArchiveError('damaged', '压缩包不完整')
    this.#ahead = { start: position, bytes: buffer.subarray(0, bytesRead) }
    return buffer.subarray(0, length)
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    const known = this.#findAhead(position, length)
    if (known) {
      known.copy(buffer, offset)
      process.nextTick(callback, null)
      return
    }
    const copy = async () => {
      ;(await this.readBytes(position, length)).copy(buffer, offset)
    }
    callbackify(copy)(callback)
  }

  override _readStreamForRange(start: number, end: number): Readable {
    return fs.createReadStream('', {
      fd: this.#handle.fd,
      autoClose: false,
      start,
      end: end - 1,
      highWaterMark: STREAM_PIECE_BYTES,
    })
  }

  /** Where the data of an entry begins: its own header there may be longer than the directory says. */
  async findData(entry: yauzl.Entry): Promise<number> {
    const header = await this.readBytes(entry.relativeOffsetOfLocalHeader, LOCAL_HEADER_BYTES)
    if (header.readUInt32LE(0) !== 0x04034b50) throw new ArchiveError('damaged', '压缩包已损坏', nameOf(entry))
    return entry.relativeOffsetOfLocalHeader + LOCAL_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28)
  }
}

/** `name` is the entry's own with "/" between its parts. */
type NamedEntry = { entry: yauzl.Entry; name: string }
type OpenZip = { reader: ZipFileReader; entries: NamedEntry[] }

/** Opens a zip for one use of it, its whole directory read. */
async function withZip<Result>(
  file: string,
  maxEntries: number,
  use: (zip: OpenZip) => Promise<Result>,
): Promise<Result> {
  const handle = await fs.promises.open(file)
  const reader = new ZipFileReader(handle)
  try {
    const { size } = await handle.stat()
    // Names stay raw: the reader would refuse a whole archive for a leading "/", which some packers write.
    const zip = await yauzl
      .fromRandomAccessReaderPromise(reader, size, { autoClose: false, decodeStrings: false })
      .catch((error: Error) => {
        throw 'code' in error ? error : new ArchiveError('damaged', '压缩包已损坏，或不是 zip 文件')
      })
    const entries: NamedEntry[] = []
    for await (const entry of zip.eachEntry()) {
      if (entries.push({ entry, name: nameOf(entry) }) > maxEntries)
        throw new ArchiveError('too-large', '压缩包包含的文件过多')
      if (entries.length % ENTRIES_PER_TURN === 0) await nextTurn()
    }
    return await use({ reader, entries })
  } finally {
    await handle.close()
  }
}

const NAME_IN_UTF8 = 0x0800
const UNICODE_NAME = 0x7075
/** Packers of a Chinese Windows write names in its old code and say nothing of it; others write UTF-8 and say nothing either. */
function decodeName({ generalPurposeBitFlag: flags, fileNameRaw: name, extraFields }: yauzl.Entry): string {
  if (isUtf8(name)) return yauzl.getFileNameLowLevel(flags | NAME_IN_UTF8, name, extraFields, true)
  const hasOtherName = extraFields.some(({ id }) => id === UNICODE_NAME)
  return (
    (hasOtherName ? undefined : decodeStrictly(name, 'gbk')) ??
    yauzl.getFileNameLowLevel(flags, name, extraFields, true)
  )
}
const nameOf = (entry: yauzl.Entry) => decodeName(entry).replaceAll('\\', '/')
const isLink = (entry: yauzl.Entry) => ((entry.externalFileAttributes >>> 16) & 0o170000) === 0o120000

const STORED = 0
const DEFLATED = 8

function requireReadable(entry: yauzl.Entry): void {
  if (entry.isEncrypted() || (entry.compressionMethod !== STORED && entry.compressionMethod !== DEFLATED)) {
    throw new ArchiveError('damaged', `压缩包使用了不支持的加密或压缩方式：${nameOf(entry)}`, nameOf(entry))
  }
}

const damageError = (entry: yauzl.Entry) => new ArchiveError('damaged', `压缩包已损坏：${nameOf(entry)}`, nameOf(entry))

function inflate(entry: yauzl.Entry, packed: Buffer): Buffer {
  if (entry.compressionMethod === STORED) return packed
  try {
    // An entry that holds more than it says would otherwise fill the memory.
    return zlib.inflateRawSync(packed, { maxOutputLength: entry.uncompressedSize })
  } catch {
    throw damageError(entry)
  }
}

async function readEntry({ reader }: OpenZip, entry: yauzl.Entry): Promise<Buffer> {
  requireReadable(entry)
  if (entry.uncompressedSize === 0 && entry.crc32 === 0) return Buffer.alloc(0)
  const data = inflate(entry, await reader.readBytes(await reader.findData(entry), entry.compressedSize))
  if (data.length !== entry.uncompressedSize || zlib.crc32(data) !== entry.crc32) throw damageError(entry)
  return data
}

const expectContent = (entry: yauzl.Entry) => {
  let bytes = 0
  let checksum = 0
  return new Transform({
    transform(piece: Buffer, _encoding, done) {
      bytes += piece.length
      checksum = zlib.crc32(piece, checksum)
      done(bytes > entry.uncompressedSize ? damageError(entry) : null, piece)
    },
    flush(done) {
      done(bytes === entry.uncompressedSize && checksum === entry.crc32 ? null : damageError(entry))
    },
  })
}

async function writeEntry(zip: OpenZip, entry: yauzl.Entry, target: string): Promise<void> {
  const mode = (entry.externalFileAttributes >>> 16) & 0o111 ? 0o755 : 0o644
  if (entry.uncompressedSize <= SMALL_ENTRY_BYTES && entry.compressedSize <= SMALL_ENTRY_BYTES) {
    await fs.promises.writeFile(target, await readEntry(zip, entry), { mode })
    return
  }
  requireReadable(entry)
  const start = await zip.reader.findData(entry)
  const packed = zip.reader._readStreamForRange(start, start + entry.compressedSize)
  const unpacked = entry.compressionMethod === STORED ? [] : [zlib.createInflateRaw({ chunkSize: STREAM_PIECE_BYTES })]
  await pipeline([
    packed,
    ...unpacked,
    expectContent(entry),
    fs.createWriteStream(target, { mode, highWaterMark: STREAM_PIECE_BYTES }),
  ])
}

/** Names of all entries, with "/" between their parts; folders end with one. */
export const listZip = (file: string): Promise<string[]> =>
  withZip(file, Infinity, async ({ entries }) => entries.map(({ name }) => name))

/** The text of the first entry with this name; undefined when there is none. */
export const readZipText = (file: string, wanted: string): Promise<string | undefined> =>
  withZip(file, Infinity, async (zip) => {
    const found = zip.entries.find(({ name }) => name === wanted)
    if (found && Math.max(found.entry.uncompressedSize, found.entry.compressedSize) > MOST_TEXT_BYTES) {
      throw new ArchiveError(
        'too-large',
        `${path.posix.basename(wanted)} 超过 ${MOST_TEXT_BYTES / 2 ** 20}MB，无法读取`,
        wanted,
      )
    }
    return found && (await readEntry(zip, found.entry)).toString('utf8')
  })

type Plan = {
  folders: Set<string>
  files: Map<string, { entry: yauzl.Entry; name: string; target: string }>
  bytes: number
}

const inMegabytes = (bytes: number) => `${Math.ceil(bytes / 2 ** 20)}MB`

/** The folder itself need not be there yet. A disk that does not tell its room is taken at its word. */
async function requireRoom(folder: string, bytes: number): Promise<void> {
  let place = path.resolve(folder)
  while (!fs.existsSync(place) && path.dirname(place) !== place) place = path.dirname(place)
  const disk = await fs.promises.statfs(place).catch(() => undefined)
  const free = disk && disk.blocks > 0 ? disk.bavail * disk.bsize : Infinity
  if (bytes + SPARE_DISK_BYTES > free) {
    throw new ArchiveError(
      'no-space',
      `磁盘空间不足：解压需要 ${inMegabytes(bytes + SPARE_DISK_BYTES)}，目前可用 ${inMegabytes(free)}`,
    )
  }
}

/**
 * A name from another system that Windows refuses would fail the whole archive. All else of it stays, since other files name
 * this one by it. Places that lead out are left for the check that follows.
 */
const nameForWindows = (name: string) =>
  /^[A-Za-z]:/.test(name)
    ? name
    : name
        .split('/')
        .map((part) => (/^\.{0,2}$/.test(part) ? part : replaceRefusedSigns(part) || '_'))
        .join('/')

/** Decides for every entry before anything is written, so that an unsafe archive leaves no trace. */
async function planExtraction(
  entries: NamedEntry[],
  targetDir: string,
  place: (name: string) => string | undefined,
  maxBytes: number,
): Promise<Plan> {
  const plan: Plan = { folders: new Set([targetDir]), files: new Map(), bytes: 0 }
  const ignoresCase = machine().platform !== 'linux'
  for (const [index, { entry, name: entryName }] of entries.entries()) {
    if (index % ENTRIES_PER_TURN === 0) await nextTurn()
    const wanted = place(entryName)
    if (wanted === undefined) continue
    const name = isWindows() ? nameForWindows(wanted) : wanted
    const target = path.join(targetDir, name)
    if (name.startsWith('/') || /^[A-Za-z]:/.test(name) || name.includes('\0') || !isSafeChildPath(targetDir, target)) {
      throw new ArchiveError('unsafe-path', `压缩包包含不安全的路径：${entryName}`, entryName)
    }
    if (isLink(entry)) continue
    if (name.endsWith('/')) {
      plan.folders.add(target)
      continue
    }
    plan.bytes += entry.uncompressedSize
    if (plan.bytes > maxBytes) throw new ArchiveError('too-large', `压缩包过大：解压后超过 ${inMegabytes(maxBytes)}`)
    plan.folders.add(path.dirname(target))
    // Of two entries for one file the later one counts; written at once they would mix.
    plan.files.set(ignoresCase ? target.normalize('NFC').toLowerCase() : target, { entry, name, target })
  }
  return plan
}

/**
 * Unpacks a zip into a folder. An entry that would land outside it fails the whole archive; links are left out,
 * since one of them could lead a later entry outside. Answers the files that it wrote.
 */
export async function extractZip(file: string, targetDir: string, options: ExtractOptions = {}): Promise<string[]> {
  const { maxBytes = 2 ** 31, maxEntries = 100_000, place = (name: string) => name } = options
  return withZip(file, maxEntries, async (zip) => {
    const { folders, files, bytes } = await planExtraction(zip.entries, targetDir, place, maxBytes)
    await requireRoom(targetDir, bytes)
    await forEachAtOnce(folders, FILES_AT_ONCE, (folder) => fs.promises.mkdir(folder, { recursive: true }))
    await forEachAtOnce(files.values(), FILES_AT_ONCE, ({ entry, target }) => writeEntry(zip, entry, target))
    return [...files.values()].map(({ name }) => name)
  })
}

// ── Writing ────────────────────────────────────────────────────────────────

/** Packed already: packing these again takes long and gains nothing. */
export const PACKED_FORMATS = new Set([
  '.png',
  '.jpg',
  '.jpeg',
  '.gif',
  '.webp',
  '.avif',
  '.heic',
  '.mp3',
  '.m4a',
  '.aac',
  '.ogg',
  '.flac',
  '.mp4',
  '.mov',
  '.webm',
  '.mkv',
  '.avi',
  '.zip',
  '.gz',
  '.tgz',
  '.7z',
  '.rar',
  '.xz',
  '.bz2',
  '.docx',
  '.xlsx',
  '.pptx',
  '.woff2',
])

type FileToPack = { file: string; name: string; compress: boolean }

/** The files of a folder in the order of their names, with "/" in their names; folders without content end with one. */
async function listFilesToPack(
  sourceDir: string,
  keep: (relativePath: string) => boolean,
): Promise<{ files: FileToPack[]; emptyFolders: string[] }> {
  const files: FileToPack[] = []
  const emptyFolders: string[] = []
  const add = async (folder: string): Promise<void> => {
    const entries = await fs.promises.readdir(path.join(sourceDir, folder), { withFileTypes: true })
    if (entries.length === 0 && folder !== '') emptyFolders.push(folder)
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const name = folder === '' ? entry.name : `${folder}/${entry.name}`
      if (!keep(name)) continue
      if (entry.isDirectory()) await add(name)
      else if (entry.isFile())
        files.push({
          file: path.join(sourceDir, name),
          name,
          compress: !PACKED_FORMATS.has(path.extname(name).toLowerCase()),
        })
    }
  }
  await add('')
  return { files, emptyFolders }
}

/** Adds small files many at once, each in one piece; large ones follow them and flow through one after the other. */
async function packFiles(zip: yazl.ZipFile, files: FileToPack[]): Promise<void> {
  const large: FileToPack[] = []
  for (let start = 0; start < files.length; start += PACKED_PER_TURN) {
    const batch = files.slice(start, start + PACKED_PER_TURN)
    const read = new Map<FileToPack, { data: Buffer; stats: fs.Stats }>()
    await forEachAtOnce(batch, FILES_AT_ONCE, async (item) => {
      const stats = await fs.promises.stat(item.file)
      if (stats.size <= SMALL_ENTRY_BYTES) read.set(item, { stats, data: await fs.promises.readFile(item.file) })
    })
    for (const item of batch) {
      const small = read.get(item)
      if (small)
        zip.addBuffer(small.data, item.name, {
          compress: item.compress,
          mtime: small.stats.mtime,
          mode: small.stats.mode,
        })
      else large.push(item)
    }
  }
  for (const { file, name, compress } of large) zip.addFile(file, name, { compress })
}

/** Packs a folder, its content at the root of the zip. `keep` decides by the path inside the folder, with "/". */
export async function createZip(
  sourceDir: string,
  file: string,
  keep: (relativePath: string) => boolean = () => true,
  options: { emptyFolders?: boolean } = {},
): Promise<void> {
  const { files, emptyFolders } = await listFilesToPack(sourceDir, keep)
  const zip = new yazl.ZipFile()
  const output = zip.outputStream as Readable
  zip.on('error', (error: Error) => output.destroy(error))
  if (options.emptyFolders !== false) for (const folder of emptyFolders) zip.addEmptyDirectory(folder)
  const packed = packFiles(zip, files).then(
    () => zip.end(),
    (error: Error) => {
      output.destroy(error)
    },
  )
  await Promise.all([pipeline(output, fs.createWriteStream(file)), packed])
}
