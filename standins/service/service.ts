import { mkdirSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { clientStateRoutes } from './account/client-state.ts'
import { DEMO_CODE, DEMO_PHONE, signInRoutes, signInScript } from './account/sign-in.ts'
import { secret } from './account/users.ts'
import { clientConfigRoutes } from './client-config/routes.ts'
import type { Route } from './core/router.ts'
import { newScript, scriptRoutes } from './core/script.ts'
import { answerRoute, apiHandler } from './core/server.ts'
import { matchRoute, sendEnvelope } from './core/router.ts'
import { openStore } from './core/store.ts'
import type { Upstream, World } from './core/world.ts'
import { modelRoutes } from './models/endpoint.ts'
import { seed } from './seed.ts'

export interface ServiceSettings {
  stateFolder: string
  /** 0 lets the system choose. */
  port: number
  control: boolean
  upstream: Upstream | undefined
  log(line: string): void
}

const ROUTES: Route[] = [...signInRoutes, ...clientStateRoutes, ...clientConfigRoutes, ...modelRoutes]

// Who knows the control address may give every command.
const SCRIPT_ROUTES: Route[] = [...scriptRoutes, ...signInScript].map((command) => ({ ...command, anyone: true }))

export async function startService(settings: ServiceSettings) {
  mkdirSync(settings.stateFolder, { recursive: true, mode: 0o700 })
  const store = openStore(path.join(settings.stateFolder, 'service.db'))
  const world: World = {
    store,
    script: newScript(),
    apiUrl: '',
    filesUrl: '',
    stateFolder: settings.stateFolder,
    upstream: settings.upstream,
    log: settings.log,
  }
  const controlPath = settings.control ? `/control/${secret()}` : undefined
  const api = apiHandler(world, ROUTES)
  const server = createServer((request, response) => {
    if (controlPath && request.url?.startsWith(`${controlPath}/`)) {
      const url = new URL(request.url.slice(controlPath.length), 'http://service')
      const match = matchRoute(SCRIPT_ROUTES, request.method ?? 'GET', url.pathname)
      if (!match || match === 'other-method') return sendEnvelope(response, 404, `no command ${url.pathname}`, null, 404)
      return void answerRoute(world, match, request, response, url.searchParams)
    }
    void api(request, response)
  })
  const port = await listen(server, settings.port)
  world.apiUrl = `http://127.0.0.1:${port}`
  world.filesUrl = `http://127.0.0.1:${port}`
  seed(world)

  return {
    world,
    ready: {
      service: world.apiUrl,
      modelEndpoint: `${world.apiUrl}/api/llm/openai/v1`,
      phone: DEMO_PHONE,
      code: DEMO_CODE,
      ...(controlPath ? { control: `${world.apiUrl}${controlPath}` } : {}),
    },
    async close() {
      await closeServer(server)
      store.close()
    },
  }
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
}

function closeServer(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve())
    server.closeAllConnections()
  })
}
