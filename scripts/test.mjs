// @ts-check
import { runScript } from './with-node.mjs'

runScript('scripts/test.ts', process.argv.slice(2))
