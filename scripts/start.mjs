// @ts-check
import { runScript } from './with-node.mjs'

runScript('scripts/start.ts', process.argv.slice(2))
