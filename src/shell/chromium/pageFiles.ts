import { readdir, readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import path from 'node:path'
import { typeOf } from './fileTypes.ts'

/** The builder writes a hash of the content into these names. */
const NAMED_BY_CONTENT = /-[\w-]{8}\.\w+$/

/** The client's own page, in memory: an update of the client takes its files away while the window is open. */
export function createPageFiles() {
  const source = Promise.withResolvers<{ folder: string; entry: string }>()
  const contents = new Map<string, Promise<Buffer>>()
  const read = (file: string) => {
    const content = contents.get(file) ?? readFile(file)
    contents.set(file, content)
    content.catch(() => contents.delete(file))
    return content
  }
  return {
    serve: (folder: string, entry: string) => source.resolve({ folder: path.resolve(folder), entry }),
    /** Reads what the page has not asked for yet. */
    hold: async () => {
      const { folder } = await source.promise
      for (const name of await readdir(folder, { recursive: true }))
        await read(path.join(folder, name)).catch(() => undefined)
    },
    /** Rejects when there is no such file. */
    answer: async (response: ServerResponse, pathname: string) => {
      const { folder, entry } = await source.promise
      const file = path.join(folder, pathname === '/' ? entry : decodeURIComponent(pathname))
      if (!file.startsWith(folder + path.sep)) throw new Error('Outside of the page')
      const content = await read(file)
      response.writeHead(200, {
        'content-type': typeOf(file),
        'content-length': content.length,
        'x-content-type-options': 'nosniff',
        'cache-control': NAMED_BY_CONTENT.test(file) ? 'max-age=31536000, immutable' : 'no-cache',
      })
      response.end(content)
    },
  }
}
