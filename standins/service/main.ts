/**
 * A small online service for a client that cannot reach the maker's: `node standins/service/main.ts`.
 *
 * When it is ready it prints one line of JSON with its addresses; everything for people goes to the
 * error stream. It ends on SIGTERM, SIGINT, and with the process that started it over an IPC channel.
 *
 * Settings, all optional:
 *   QUELVAR_SERVICE_STATE    folder of its database, uploads and certificates
 *   QUELVAR_SERVICE_PORT     port of the REST API; else the one of the last run, else any free one
 *   QUELVAR_SERVICE_FILES_HOST
 *                            host name of the object storage, files.quelvar.localhost by default
 *   QUELVAR_SERVICE_PAGE_ORIGIN
 *                            origin of the client's page; pages of other origins may then not read answers
 *   QUELVAR_SERVICE_CONTROL  "1" adds the control address that tests use
 *   QUELVAR_MODEL_BASE_URL, QUELVAR_MODEL_API_KEY, QUELVAR_MODEL_NAMES
 *                            a model endpoint compatible with the OpenAI API that answers the chats
 */
import { homedir } from 'node:os'
import path from 'node:path'
import type { Upstream } from './core/world.ts'
import { startService } from './service.ts'

const setting = (name: string): string => process.env[name]?.trim() ?? ''

function upstream(): Upstream | undefined {
  const baseUrl = setting('QUELVAR_MODEL_BASE_URL').replace(/\/+$/, '')
  const models = setting('QUELVAR_MODEL_NAMES')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)
  if (!baseUrl) return undefined
  if (!models.length) throw new Error('QUELVAR_MODEL_NAMES must name the models of QUELVAR_MODEL_BASE_URL')
  return { baseUrl, apiKey: setting('QUELVAR_MODEL_API_KEY'), models }
}

const log = (line: string): void => void process.stderr.write(`[service] ${line}\n`)

const service = await startService({
  stateFolder: path.resolve(setting('QUELVAR_SERVICE_STATE') || path.join(homedir(), '.quelvar-service')),
  port: Number(setting('QUELVAR_SERVICE_PORT')) || 0,
  filesHost: setting('QUELVAR_SERVICE_FILES_HOST') || 'files.quelvar.localhost',
  pageOrigin: setting('QUELVAR_SERVICE_PAGE_ORIGIN'),
  control: setting('QUELVAR_SERVICE_CONTROL') === '1',
  upstream: upstream(),
  log,
})

let ending = false
const end = async () => {
  if (ending) return
  ending = true
  await service.close()
  process.exit(0)
}
process.on('SIGTERM', () => void end())
process.on('SIGINT', () => void end())
if (process.channel) process.on('disconnect', () => void end())
// Whoever waited for the ready line is gone already.
process.stdout.on('error', () => void end())

process.stdout.write(`${JSON.stringify({ event: 'ready', ...service.ready })}\n`)
log(`The local service is ready: sign in with phone number ${service.ready.phone} and code ${service.ready.code}`)
log(`A phone to scan and pay with: ${service.ready.demoPhone}`)
