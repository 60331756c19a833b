import path from 'node:path'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import { pagePlugins } from '../../vite.config.ts'

const ROOT = path.resolve(import.meta.dirname, '../..')
export const hasDisplay = Boolean(process.env['DISPLAY'])

/** Builds `<name>Stage.html` as the client's page is built, and has a browser for it. */
export async function prepareStage(name: string) {
  const outDir = path.join(ROOT, 'out', name)
  const input = path.join(ROOT, 'bench', `${name}Stage.html`)
  await build({
    configFile: false,
    logLevel: 'error',
    root: ROOT,
    publicDir: false,
    base: './',
    plugins: pagePlugins({ importStyle: 'css' }),
    build: { outDir, emptyOutDir: true, rolldownOptions: { input } },
  })
  const server = await preview({
    configFile: false,
    logLevel: 'error',
    root: ROOT,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1' },
  })
  const browser = await chromium.launch({
    executablePath: process.env['QUELVAR_BROWSER'] ?? '/usr/bin/chromium',
    headless: !hasDisplay,
    ignoreDefaultArgs: ['--hide-scrollbars'],
  })
  return {
    browser,
    address: `${server.resolvedUrls!.local[0]}bench/${name}Stage.html`,
    async close() {
      await browser.close()
      await server.close()
    },
  }
}
