import { rename, rm } from 'node:fs/promises'
import path from 'node:path'
import type { Plugin } from 'vite'
import { buildWhenStale } from './freshness.ts'
import { ROOT } from './prepare.mjs'
import { describeSettings, releaseSettings } from './releaseSettings.ts'

const HOST = path.join(ROOT, 'out/host')

/** Modules know threads, scripts and texts by their place in the source tree, and find them there from the built files too. */
const placesOfModules: Plugin = {
  name: 'quelvar:places-of-modules',
  transform: {
    filter: { id: /\.ts$/, code: /import\.meta\.(?:url|dirname)/ },
    handler: (code, id) => {
      const module = path.relative(HOST, id).split(path.sep).join('/')
      return {
        code: code
          .replaceAll('import.meta.url', `new URL(${JSON.stringify(module)}, import.meta.url).href`)
          .replaceAll(
            'import.meta.dirname',
            `(import.meta.dirname + ${JSON.stringify(`/${path.posix.dirname(module)}`)})`,
          ),
        map: null,
      }
    },
  },
}

/** The host in a few files: one by one its three hundred modules take as long to load as the browser takes to start. */
export async function buildHost(): Promise<void> {
  await buildWhenStale(
    {
      name: 'host',
      result: 'out/host/main.js',
      sources: ['src/host', 'src/shell', 'src/shared', 'src/bridge', 'scripts/buildHost.ts', 'package-lock.json'],
      alsoFrom: describeSettings(),
    },
    async () => {
      // Built aside and then put in place, so that a client that is starting never finds half a host.
      const aside = path.join(ROOT, `out/host-${process.pid}`)
      const { build } = await import('vite')
      try {
        await build({
          configFile: false,
          root: ROOT,
          logLevel: 'warn',
          publicDir: false,
          plugins: [releaseSettings, placesOfModules],
          build: {
            ssr: 'src/host/main.ts',
            outDir: aside,
            target: 'node24',
            minify: false,
            reportCompressedSize: false,
            rolldownOptions: { output: { entryFileNames: 'main.js', chunkFileNames: '[name].js' } },
          },
        })
        await rm(HOST, { recursive: true, force: true })
        await rename(aside, HOST)
      } finally {
        await rm(aside, { recursive: true, force: true })
      }
    },
  )
}
