import fs from 'node:fs'
import { clientPaths, ensureDiriDuzuHome } from './clientHome.ts'
import { safeParseJson } from './looseJson.ts'
import { rememberSecret } from './redact.ts'
import { isPlainObject, keepDamagedCopy, writeJsonFileWithTrailingNewline } from './stateFiles.ts'

/** "quelvar.json" in the client home: what the signed-in account gives the host, and the index of installed skills. */
export type HomeAuth = {
  API_KEY?: string
  TOKEN?: string
  recommendSkillsList?: string[]
  skills?: { installed?: unknown; [field: string]: unknown }
  /** Older forms of API_KEY and TOKEN. */
  apiKey?: string
  token?: string
  [field: string]: unknown
}

function parseHomeAuth(text: string): HomeAuth | undefined {
  const value = safeParseJson(text)
  return isPlainObject(value) ? value : undefined
}

const noteSecrets = (auth: HomeAuth): HomeAuth => {
  for (const secret of [auth.API_KEY, auth.TOKEN, auth.apiKey, auth.token]) rememberSecret(secret)
  return auth
}

/** Never fails: without a readable file there is no account. */
export function readRuntimeAuthPayload(): HomeAuth {
  try {
    return noteSecrets(parseHomeAuth(fs.readFileSync(clientPaths().QUELVAR_AUTH_PATH, 'utf8')) ?? {})
  } catch {
    return {}
  }
}

/** The record that a write builds on: a file that cannot be read now must not be replaced by an almost empty one. */
function readForUpdate(filePath: string): HomeAuth {
  let text: string
  try {
    text = fs.readFileSync(filePath, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
  const auth = parseHomeAuth(text)
  if (!auth && text.trim() !== '') keepDamagedCopy(filePath)
  return auth ?? {}
}

/** Puts the given fields over those of the file, at the top level only, and answers the whole. */
export function writeRuntimeAuthPayload(nextState: HomeAuth = {}): HomeAuth {
  ensureDiriDuzuHome()
  const { QUELVAR_AUTH_PATH } = clientPaths()
  const merged = { ...readForUpdate(QUELVAR_AUTH_PATH), ...(isPlainObject(nextState) ? nextState : {}) }
  writeJsonFileWithTrailingNewline(QUELVAR_AUTH_PATH, merged)
  return noteSecrets(merged)
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

export function resolveRuntimeAuthToken(explicitToken: unknown = ''): string {
  const given = trimmed(explicitToken)
  if (given) return given
  const auth = readRuntimeAuthPayload()
  return trimmed(auth.TOKEN) || trimmed(auth.token)
}

export function resolveRuntimeApiKey(explicitKey: unknown = ''): string {
  const given = trimmed(explicitKey)
  if (given) return given
  const auth = readRuntimeAuthPayload()
  return trimmed(auth.API_KEY) || trimmed(auth.apiKey)
}
