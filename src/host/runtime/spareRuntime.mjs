// Waits to hear which script to run, and goes on as if it had been started with it. Plain script: types would take their time.
import 'node:child_process'
import 'node:crypto'
import fs from 'node:fs'
import { pathToFileURL } from 'node:url'

const order = fs.readFileSync(0, 'utf8')
// Nobody needed it, or the host is gone.
if (order === '') process.exit()
const { args, env } = JSON.parse(order)
for (const name of Object.keys(process.env)) if (!(name in env)) delete process.env[name]
Object.assign(process.env, env)
process.argv.splice(1, Infinity, ...args)
await import(pathToFileURL(args[0]).href)
