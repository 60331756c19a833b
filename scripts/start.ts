import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { ensureBrowser } from './browser.ts'
import { build } from './build.ts'
import { startLocalService, startProgram } from './localService.ts'
import { say } from './prepare.mjs'

const programs: ChildProcess[] = []
const endAll = () => { for (const program of programs) program.kill('SIGTERM') }
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endAll)

async function prepareService(): Promise<Record<string, string>> {
  if (process.env.VITE_API_BASE_URL) return {}
  const { program, clientEnv } = await startLocalService()
  programs.push(program)
  return clientEnv
}

const browser = ensureBrowser()
const [serviceEnv] = await Promise.all([prepareService(), build()])
say('Opening Quelvar …')
const client = startProgram('src/host/main.ts', { ...serviceEnv, QUELVAR_BROWSER: browser }, 'inherit')
programs.push(client)
const [code] = (await once(client, 'exit')) as [number | null]
endAll()
process.exitCode = code ?? 1
