// @ts-check
import { runScript } from './with-node.mjs'

runScript('scripts/start.ts', process.argv.slice(2), { isTied: true })

// A killed npm cannot pass on that it was killed.
const npm = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => { if (process.ppid !== npm) process.exit(1) }, 500).unref()
