import { createHash } from 'node:crypto'
import { clientPaths, ensureDiriDuzuHome } from './clientHome.ts'
import { parseOuterJson } from './looseJson.ts'
import { rememberSecret } from './redact.ts'
import { isPlainObject, readJsonForUpdate, writeJsonFileWithTrailingNewline } from './stateFiles.ts'
import { readAnyText } from './textFiles.ts'

/** "quelvar.json" in the client home: what the signed-in account gives the host, and the index of installed skills. */
export type HomeAuth = {
  API_KEY?: string
  TOKEN?: string
  recommendSkillsList?: string[]
  skills?: { installed?: unknown; [field: string]: unknown }
  /** Fingerprints of model keys that have left, as long as installed skills may still hold them. */
  formerKeys?: string[] | undefined
  /** Settings of skills whose key left with its account: the next account's key goes there. */
  keylessSkills?: string[] | undefined
  /** Where the account's models were when the gateway's configuration was last aligned. */
  modelEndpoint?: string
  /** Older forms of API_KEY and TOKEN. */
  apiKey?: string | undefined
  token?: string | undefined
  [field: string]: unknown
}

export const fingerprintOf = (key: string): string => createHash('sha256').update(key).digest('hex')

const noteSecrets = (auth: HomeAuth): HomeAuth => {
  for (const secret of [auth.API_KEY, auth.TOKEN, auth.apiKey, auth.token]) rememberSecret(secret)
  return auth
}

/** Never fails: without a readable file there is no account. */
export function readRuntimeAuthPayload(): HomeAuth {
  try {
    const value = parseOuterJson(readAnyText(clientPaths().QUELVAR_AUTH_PATH))
    return isPlainObject(value) ? noteSecrets(value) : {}
  } catch {
    return {}
  }
}

/** Puts the given fields over those of the file, at the top level only, and answers the whole. */
export function writeRuntimeAuthPayload(nextState: HomeAuth = {}): HomeAuth {
  ensureDiriDuzuHome()
  const { QUELVAR_AUTH_PATH } = clientPaths()
  const merged = {
    ...readJsonForUpdate(QUELVAR_AUTH_PATH, { salvage: parseOuterJson }),
    ...(isPlainObject(nextState) ? nextState : {}),
  }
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

/** For work that writes what belongs to an account after it has waited: the answered step fails once another one is signed in, or nobody. */
export function expectSameAccount(): () => void {
  const token = resolveRuntimeAuthToken()
  return () => {
    if (resolveRuntimeAuthToken() !== token) throw new Error('登录账号已变更，操作已取消')
  }
}
