import fs from 'node:fs'
import path from 'node:path'
import { DEFAULT_DIRIDUZU_PROVIDER_BASE_URL } from '#shared/buildSettings.ts'
import { machine } from './machine.ts'
import { readSetting } from './release.ts'
import { shellIfAny } from './shellAccess.ts'

/** The client knows the mode of a release alone; a run from the source tree reads the other mode's files after it. */
function resolveEnvFileCandidates(): string[] {
  const names = [
    '.env.production.local',
    '.env.production',
    '.env.local',
    '.env',
    '.env.development.local',
    '.env.development',
  ]
  return names.map((name) => path.join(machine().workDir, name))
}

export const stripTrailingSlashes = (value: unknown = '') =>
  String(value ?? '')
    .trim()
    .replace(/\/+$/, '')

/**
 * The first non-empty definition in the environment files of the working folder.
 * A packaged client may be started in any folder, and a foreign project's file would then receive the login token:
 * only a run from the source tree reads them.
 */
function readFromEnvFiles(key: string): string {
  if (shellIfAny()?.app.isPackaged) return ''
  const line = new RegExp(`^[ \\t]*${key}[ \\t]*=(.*)$`, 'm')
  for (const file of resolveEnvFileCandidates()) {
    try {
      const value =
        line
          .exec(fs.readFileSync(file, 'utf8'))?.[1]
          ?.trim()
          .replace(/^["']|["']$/g, '') ?? ''
      if (value) return value
    } catch {
      // Missing or unreadable: the next one may say it.
    }
  }
  return ''
}

const readApiBaseUrlFromEnvFile = () => stripTrailingSlashes(readFromEnvFiles('VITE_API_BASE_URL'))
const readLlmApiBaseUrlFromEnvFile = () => readFromEnvFiles('VITE_LLM_API_BASE_URL')

/** Where the gateway's model provider is expected. Read anew on every call. */
export function resolveExpectedDiriDuzuProviderBaseUrl(): string {
  return (
    stripTrailingSlashes(readSetting('VITE_LLM_API_BASE_URL')) ||
    stripTrailingSlashes(readLlmApiBaseUrlFromEnvFile()) ||
    DEFAULT_DIRIDUZU_PROVIDER_BASE_URL
  )
}

export function deriveApiBaseUrlFallback(): string {
  const named = stripTrailingSlashes(readSetting('VITE_API_BASE_URL')) || readApiBaseUrlFromEnvFile()
  if (named) return named
  try {
    return new URL(resolveExpectedDiriDuzuProviderBaseUrl()).origin
  } catch {
    return ''
  }
}

/** The REST base address: the caller's own, else the run's, else the origin of the model provider. */
export const resolveRemoteApiBaseUrl = (explicitBaseUrl: unknown = '') =>
  stripTrailingSlashes(explicitBaseUrl) || deriveApiBaseUrlFallback()

/** A path with a leading slash keeps only the origin of the base; one without keeps the base's own path. */
export const resolveApiAddress = (baseUrl: string, reference: string) =>
  new URL(reference, `${stripTrailingSlashes(baseUrl)}/`)

export function buildApiAuthHeaders(token: unknown = ''): Record<string, string> {
  const value = typeof token === 'string' ? token.trim() : ''
  return value ? { Authorization: `Bearer ${value}`, satoken: value } : {}
}
