import fs from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import yauzl from 'yauzl'
import yazl from 'yazl'
import { isSafeChildPath } from './paths.ts'

export class ArchiveError extends Error {
  readonly code: 'unsafe-path' | 'too-large' | 'damaged'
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

const openZip = (file: string) => new Promise<yauzl.ZipFile>((resolve, reject) => {
  // Names stay raw: the reader would refuse a whole archive for a leading "/", which some packers write.
  yauzl.open(file, { lazyEntries: true, autoClose: true, decodeStrings: false }, (error, zip) => (error ? reject(error) : resolve(zip)))
})

/** Walks a zip in its own order; the walk goes on when the visitor has finished with an entry. */
async function eachEntry(file: string, visit: (entry: yauzl.Entry, zip: yauzl.ZipFile) => Promise<void>): Promise<void> {
  const zip = await openZip(file)
  await new Promise<void>((resolve, reject) => {
    zip.on('error', reject)
    zip.on('end', resolve)
    zip.on('entry', (entry: yauzl.Entry) => {
      visit(entry, zip).then(() => zip.readEntry(), (error: unknown) => { zip.close(); reject(error) })
    })
    zip.readEntry()
  })
}

const nameOf = (entry: yauzl.Entry) =>
  yauzl.getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, true).replaceAll('\\', '/')
const openEntry = (entry: yauzl.Entry, zip: yauzl.ZipFile) => new Promise<NodeJS.ReadableStream>((resolve, reject) => {
  zip.openReadStream(entry, (error, stream) => (error ? reject(error) : resolve(stream)))
})
const isLink = (entry: yauzl.Entry) => ((entry.externalFileAttributes >>> 16) & 0o170000) === 0o120000

/** Names of all entries, with "/" between their parts; folders end with one. */
export async function listZip(file: string): Promise<string[]> {
  const names: string[] = []
  await eachEntry(file, async (entry) => { names.push(nameOf(entry)) })
  return names
}

/** The text of the first entry with this name; undefined when there is none. */
export async function readZipText(file: string, wanted: string): Promise<string | undefined> {
  let text: string | undefined
  await eachEntry(file, async (entry, zip) => {
    if (text !== undefined || nameOf(entry) !== wanted) return
    const chunks: Buffer[] = []
    for await (const chunk of await openEntry(entry, zip)) chunks.push(chunk as Buffer)
    text = Buffer.concat(chunks).toString('utf8')
  })
  return text
}

/**
 * Unpacks a zip into a folder. An entry that would land outside it fails the whole archive; links are left out,
 * since one of them could lead a later entry outside.
 */
export async function extractZip(file: string, targetDir: string, options: ExtractOptions = {}): Promise<string[]> {
  const { maxBytes = 2 ** 31, maxEntries = 100_000, place = (name: string) => name } = options
  const written: string[] = []
  let bytes = 0
  await eachEntry(file, async (entry, zip) => {
    const name = place(nameOf(entry))
    if (name === undefined) return
    const target = path.join(targetDir, name)
    if (name.startsWith('/') || /^[A-Za-z]:/.test(name) || name.includes('\0') || !isSafeChildPath(targetDir, target)) {
      throw new ArchiveError('unsafe-path', `压缩包包含不安全的路径：${nameOf(entry)}`, nameOf(entry))
    }
    if (isLink(entry)) return
    if (name.endsWith('/')) {
      await fs.promises.mkdir(target, { recursive: true })
      return
    }
    bytes += entry.uncompressedSize
    if (bytes > maxBytes || written.length >= maxEntries) throw new ArchiveError('too-large', '压缩包过大')
    await fs.promises.mkdir(path.dirname(target), { recursive: true })
    const source = await openEntry(entry, zip)
    const mode = (entry.externalFileAttributes >>> 16) & 0o111 ? 0o755 : 0o644
    await pipeline(source, fs.createWriteStream(target, { mode }))
    written.push(name)
  })
  return written
}

/** Packs a folder, its content at the root of the zip. `keep` decides by the path inside the folder, with "/". */
export async function createZip(sourceDir: string, file: string, keep: (relativePath: string) => boolean = () => true): Promise<void> {
  const zip = new yazl.ZipFile()
  const failure = new Promise<never>((_resolve, reject) => zip.on('error', reject))
  const add = async (folder: string): Promise<void> => {
    const entries = await fs.promises.readdir(path.join(sourceDir, folder), { withFileTypes: true })
    if (entries.length === 0 && folder !== '') zip.addEmptyDirectory(folder)
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const relative = folder === '' ? entry.name : `${folder}/${entry.name}`
      if (!keep(relative)) continue
      if (entry.isDirectory()) await add(relative)
      else if (entry.isFile()) zip.addFile(path.join(sourceDir, relative), relative)
    }
  }
  await add('')
  zip.end()
  await Promise.race([pipeline(zip.outputStream, fs.createWriteStream(file)), failure])
}
