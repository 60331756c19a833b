import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { ROOT } from './prepare.mjs'

/** What is built from these files and folders of the project, told by sizes and times, as `make` does. */
function fingerprint(sources: string[], alsoFrom: string[]): string {
  const hash = createHash('sha256')
  const add = (path: string): void => {
    const full = join(ROOT, path)
    const entry = statSync(full, { throwIfNoEntry: false })
    if (entry?.isDirectory()) {
      for (const name of readdirSync(full).sort()) add(`${path}/${name}`)
    } else if (entry && !path.endsWith('.test.ts')) {
      hash.update(`${path}\0${entry.size}\0${entry.mtimeMs}\n`)
    }
  }
  for (const path of sources) add(path)
  for (const text of alsoFrom) hash.update(`${text}\n`)
  return hash.digest('hex')
}

/** Builds again only when a source changed, or `result` is gone. */
export async function buildWhenStale(
  { name, result, sources, alsoFrom = [] }: { name: string; result: string; sources: string[]; alsoFrom?: string[] },
  build: () => Promise<void>,
): Promise<void> {
  const stamp = join(ROOT, '.cache', `built-${name}`)
  const current = fingerprint(sources, alsoFrom)
  if (existsSync(join(ROOT, result)) && existsSync(stamp) && readFileSync(stamp, 'utf8') === current) return
  await build()
  mkdirSync(dirname(stamp), { recursive: true })
  writeFileSync(stamp, current)
}
