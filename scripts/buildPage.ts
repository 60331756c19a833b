import { rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { buildWhenStale } from './freshness.ts'
import { ROOT } from './prepare.mjs'
import { describeSettings } from './releaseSettings.ts'

const PAGE = join(ROOT, 'out/page')
const BRIDGE = join(ROOT, 'out/bridge')

/** Builds the page into out/page and answers that folder. */
export async function buildPage(): Promise<string> {
  await buildWhenStale(
    {
      name: 'page',
      result: 'out/page/index.html',
      sources: ['src/page', 'src/shared', 'src/bridge', 'resources/legal', 'vite.config.ts', 'package-lock.json'],
      // Build settings come from the environment too.
      alsoFrom: [
        ...describeSettings(),
        ...Object.entries(process.env)
          .filter(([name]) => name.startsWith('VITE_'))
          .map(([name, value]) => `${name}=${value}`)
          .sort(),
      ],
    },
    async () => {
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
    },
  )
  return PAGE
}

/** Builds the script that gives the page its `launcher`; answers the file. */
export async function buildBridgeScript(): Promise<string> {
  await buildWhenStale(
    { name: 'bridge', result: 'out/bridge/launcher.js', sources: ['src/bridge', 'src/shared'] },
    async () => {
      const { build } = await import('vite')
      await build({
        configFile: false,
        root: ROOT,
        logLevel: 'warn',
        build: {
          outDir: BRIDGE,
          minify: true,
          reportCompressedSize: false,
          lib: {
            entry: join(ROOT, 'src/bridge/inject.ts'),
            formats: ['iife'],
            name: 'quelvarBridge',
            fileName: () => 'launcher.js',
          },
        },
      })
    },
  )
  return join(BRIDGE, 'launcher.js')
}

if (import.meta.main) {
  const started = Date.now()
  await Promise.all([buildPage(), buildBridgeScript()])
  console.log(`The page is ready in out/page (${((Date.now() - started) / 1000).toFixed(1)} s)`)
}
