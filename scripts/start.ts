import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { ensureBrowser } from './browser.ts'
import { build } from './build.ts'
import { ROOT, say } from './prepare.mjs'

type ServiceReady = {
  service: string
  modelEndpoint: string
  staticConfig: string
  recommendedSkills: string
  certificateAuthority: string
  certificateAuthorityKeyHash: string
}

const children: ChildProcess[] = []
const startNode = (script: string, env: Record<string, string>, stdio: 'inherit' | 'pipe') => {
  const child = spawn(process.execPath, [path.join(ROOT, script)], {
    cwd: ROOT,
    env: { ...process.env, ...env },
    // The IPC channel tells each child when this process is gone, however it ended.
    stdio: ['ignore', stdio, 'inherit', 'ipc'],
  })
  children.push(child)
  return child
}

/** The maker's service cannot be reached from everywhere: without an address for it, a small one of our own stands in. */
async function startLocalService(): Promise<Record<string, string>> {
  const service = startNode('standins/service/main.ts', {}, 'pipe')
  const [line] = await Promise.race([
    once(createInterface({ input: service.stdout! }), 'line') as Promise<[string]>,
    once(service, 'exit').then(() => { throw new Error('The local service ended at its start.') }),
  ])
  const ready = JSON.parse(line) as ServiceReady
  return {
    VITE_API_BASE_URL: ready.service,
    VITE_LLM_API_BASE_URL: ready.modelEndpoint,
    CLIENT_STATIC_CONFIG_URL: ready.staticConfig,
    RECOMMENDED_SKILLS_PACKAGE_URL: ready.recommendedSkills,
    // The stand-in's storage is served over TLS; this run alone trusts its authority, by its key.
    NODE_EXTRA_CA_CERTS: ready.certificateAuthority,
    QUELVAR_BROWSER_ARGUMENTS: `--ignore-certificate-errors-spki-list=${ready.certificateAuthorityKeyHash}`,
  }
}

const endAll = () => { for (const child of children) child.kill('SIGTERM') }
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endAll)

const browser = ensureBrowser()
const [service] = await Promise.all([process.env.VITE_API_BASE_URL ? {} : startLocalService(), build()])
say('Opening Quelvar …')
const client = startNode('src/host/main.ts', { ...service, QUELVAR_BROWSER: browser }, 'inherit')
const [code] = (await once(client, 'exit')) as [number | null]
endAll()
process.exitCode = code ?? 1
