// @ts-check
import { ensureBrowser } from './browser.mjs'
import { runScript } from './with-node.mjs'

ensureBrowser()
await runScript('scripts/test.ts', process.argv.slice(2))
