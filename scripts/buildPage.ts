import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ROOT } from './prepare.mjs'

const PAGE = join(ROOT, 'out/page')
const STAMP = join(ROOT, '.cache/page-build')
const SOURCES = ['src/page', 'src/shared', 'src/bridge', 'vite.config.ts', 'package-lock.json', 'package.json']

/**
 * Builds the page into out/page and answers that folder. Nothing happens when no source changed
 * since the last build.
 */
export async function buildPage(): Promise<string> {
  const sources = await fingerprintSources()
  if (existsSync(join(PAGE, 'index.html')) && existsSync(STAMP) && readFileSync(STAMP, 'utf8') === sources) return PAGE

  // Built aside and then put in place, so that a client that is starting never finds half a page.
  const aside = join(ROOT, `out/page-${process.pid}`)
  const { build } = await import('vite')
  try {
    await build({ configFile: join(ROOT, 'vite.config.ts'), logLevel: 'warn', build: { outDir: aside } })
    await rm(PAGE, { recursive: true, force: true })
    await rename(aside, PAGE)
  } finally {
    await rm(aside, { recursive: true, force: true })
  }
  await mkdir(dirname(STAMP), { recursive: true })
  await writeFile(STAMP, sources)
  return PAGE
}

async function fingerprintSources(): Promise<string> {
  const hash = createHash('sha256')
  const add = async (path: string): Promise<void> => {
    const full = join(ROOT, path)
    const entry = await stat(full).catch(() => undefined)
    if (entry?.isDirectory()) {
      for (const name of (await readdir(full)).sort()) await add(`${path}/${name}`)
    } else if (entry && !path.endsWith('.test.ts')) {
      hash.update(`${path}\0${entry.size}\0${entry.mtimeMs}\n`)
    }
  }
  for (const path of SOURCES) await add(path)
  // Build settings come from the environment too.
  for (const name of Object.keys(process.env).filter((name) => name.startsWith('VITE_')).sort()) hash.update(`${name}=${process.env[name]}\n`)
  return hash.digest('hex')
}

if (import.meta.main) {
  const started = Date.now()
  await buildPage()
  console.log(`The page is ready in out/page (${((Date.now() - started) / 1000).toFixed(1)} s)`)
}
