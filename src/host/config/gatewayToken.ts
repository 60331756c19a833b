import { randomBytes } from 'node:crypto'
import { rememberSecret } from '../core/redact.ts'
import { repairRuntimeConfig } from './runtimeConfig.ts'
import { createEdit, textOf, type RuntimeConfig } from './values.ts'

export type GatewayToken = { token: string; changed: boolean }

export function createGatewayAuthToken(): string {
  const token = randomBytes(24).toString('hex')
  rememberSecret(token)
  return token
}

/** Puts the gateway into token mode, in place. A stored token always stays: running clients hold it. */
export function applyGatewayAuthTokenConfig(config: RuntimeConfig, preferredToken: unknown = ''): GatewayToken {
  const edit = createEdit()
  const auth = edit.section(config, 'gateway', 'auth')
  if (textOf(auth.mode).toLowerCase() !== 'token') edit.set(auth, 'mode', 'token')
  const stored = typeof auth.token === 'string' ? auth.token.trim() : ''
  const token = stored || textOf(preferredToken) || createGatewayAuthToken()
  if (token !== stored) edit.set(auth, 'token', token)
  rememberSecret(token)
  return { token, changed: edit.changed }
}

export function ensureGatewayAuthTokenConfig(options: { preferredToken?: string } = {}): GatewayToken {
  let state: GatewayToken | undefined
  repairRuntimeConfig(
    (config) => (state = applyGatewayAuthTokenConfig(config, state?.token ?? options.preferredToken)).changed,
  )
  return state!
}
