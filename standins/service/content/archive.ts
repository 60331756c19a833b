/*
 * Turns a folder or a set of in-memory files into a zip held in one buffer. `readFiles` produces
 * the same path-to-content map that `archive` takes, so the two can be chained or generated files
 * merged in between.
 */
import { readFileSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'

/** Path inside the archive to its content. */
export type Files = Record<string, string | Buffer>

// The same files give the same bytes.
const MADE_AT = new Date(Date.UTC(2026, 2, 1))

export function archive(files: Files): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), name, { mtime: MADE_AT })
  // No entry can be added after this call, and without it the output stream would never finish.
  zip.end()
  return buffer(zip.outputStream)
}

export function readFiles(folder: string, prefix = ''): Files {
  const files: Files = {}
  for (const entry of readdirSync(folder, { withFileTypes: true, recursive: true })) {
    if (!entry.isFile()) continue
    const file = path.join(entry.parentPath, entry.name)
    // Keys use forward slashes on every platform. The prefix is joined as it is, so a folder
    // prefix must bring its own trailing slash.
    files[prefix + path.relative(folder, file).split(path.sep).join('/')] = readFileSync(file)
  }
  return files
}
