import fs from 'node:fs'

export const VERSION = String(JSON.parse(fs.readFileSync(new URL('../package.json', import.meta.url), 'utf8')).version)
export const PROTOCOL_VERSION = 4
