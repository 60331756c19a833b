import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import path from 'node:path'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { isHeldFile } from '../core/heldFiles.ts'
import { machine } from '../core/machine.ts'
import { rememberSecret } from '../core/redact.ts'
import { isPlainObject, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'
import { textOf, textsOf } from './values.ts'

/** The key pair with which this client proves itself to the gateway. The id follows from the public key. */
export type GatewayDeviceIdentity = { deviceId: string; publicKeyPem: string; privateKeyPem: string }
export type GatewayIdentityState = { identity: GatewayDeviceIdentity; created: boolean; repaired: boolean }

/** What stands before the 32 bytes of every Ed25519 public key in its DER form (RFC 8410). */
const ED25519_SPKI_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')
const ED25519_KEY_BYTES = 32

export function deriveGatewayIdentityPublicKeyRaw(publicKeyPem: string): Buffer {
  const der = createPublicKey(publicKeyPem).export({ type: 'spki', format: 'der' })
  const isEd25519 =
    der.length === ED25519_SPKI_PREFIX.length + ED25519_KEY_BYTES &&
    der.subarray(0, ED25519_SPKI_PREFIX.length).equals(ED25519_SPKI_PREFIX)
  return isEd25519 ? der.subarray(ED25519_SPKI_PREFIX.length) : der
}

const deriveDeviceId = (publicKeyPem: string) =>
  createHash('sha256').update(deriveGatewayIdentityPublicKeyRaw(publicKeyPem)).digest('hex')

function createGatewayDeviceIdentity(): GatewayDeviceIdentity {
  const { publicKey: publicKeyPem, privateKey: privateKeyPem } = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  rememberSecret(privateKeyPem)
  return { deviceId: deriveDeviceId(publicKeyPem), publicKeyPem, privateKeyPem }
}

function writeGatewayDeviceIdentity(identity: GatewayDeviceIdentity, createdAtMs = machine().now()): void {
  const { DIRIDUZU_IDENTITY_PATH } = clientPaths()
  ensureDirSync(path.dirname(DIRIDUZU_IDENTITY_PATH))
  const { deviceId, publicKeyPem, privateKeyPem } = identity
  writeJsonFileWithTrailingNewline(DIRIDUZU_IDENTITY_PATH, {
    version: 1,
    deviceId,
    publicKeyPem,
    privateKeyPem,
    createdAtMs,
  })
}

/** Undefined when nobody can read it. Fails while it is only held: a new identity would take the place of a good one. */
function readIdentityText(): string | undefined {
  const { DIRIDUZU_IDENTITY_PATH } = clientPaths()
  try {
    return readAnyText(DIRIDUZU_IDENTITY_PATH)
  } catch (error) {
    if (isHeldFile(error, DIRIDUZU_IDENTITY_PATH)) throw error
    return undefined
  }
}

/** The stored identity, its id and version put right when they are wrong; undefined when the file is of no use. */
function readGatewayDeviceIdentity(): GatewayIdentityState | undefined {
  const text = readIdentityText()
  if (text === undefined) return undefined
  try {
    const stored: unknown = JSON.parse(text)
    if (!isPlainObject(stored)) return undefined
    const publicKeyPem = textOf(stored.publicKeyPem)
    const privateKeyPem = textOf(stored.privateKeyPem)
    if (publicKeyPem === '' || privateKeyPem === '') return undefined
    rememberSecret(privateKeyPem)
    const identity = { deviceId: deriveDeviceId(publicKeyPem), publicKeyPem, privateKeyPem }
    const repaired = stored.version !== 1 || textOf(stored.deviceId) !== identity.deviceId
    if (repaired)
      writeGatewayDeviceIdentity(
        identity,
        typeof stored.createdAtMs === 'number' && stored.createdAtMs ? stored.createdAtMs : undefined,
      )
    return { identity, created: false, repaired }
  } catch {
    return undefined
  }
}

/** A damaged file gives way to a new identity, which the gateway pairs anew. */
export function ensureGatewayDeviceIdentity(): GatewayIdentityState {
  const known = readGatewayDeviceIdentity()
  if (known) return known
  const identity = createGatewayDeviceIdentity()
  writeGatewayDeviceIdentity(identity)
  return { identity, created: true, repaired: false }
}

export type DeviceAuthFields = {
  deviceId: string
  clientId: string
  clientMode: string
  role: string
  scopes: string[]
  signedAtMs: number
  token?: string | null | undefined
  nonce: string
  platform?: unknown
  deviceFamily?: unknown
}

/** Only ASCII capitals change: the gateway does the same, whatever the language of the machine. */
const normalizeMetadata = (value: unknown) =>
  typeof value === 'string' ? value.trim().replace(/[A-Z]/g, (capital) => capital.toLowerCase()) : ''

/** The text that is signed. The gateway builds it again from the connect request, so every byte counts. */
export function buildGatewayDeviceAuthPayloadV3(fields: DeviceAuthFields): string {
  return [
    'v3',
    fields.deviceId,
    fields.clientId,
    fields.clientMode,
    fields.role,
    fields.scopes.join(','),
    String(fields.signedAtMs),
    fields.token ?? '',
    fields.nonce,
    normalizeMetadata(fields.platform),
    normalizeMetadata(fields.deviceFamily),
  ].join('|')
}

export type SignedDevicePayload = { id: string; publicKey: string; signature: string; signedAt: number; nonce: string }

export type SignOptions = {
  nonce: string
  identity?: GatewayDeviceIdentity | undefined
  clientId?: string | undefined
  clientMode?: string | undefined
  role?: string | undefined
  scopes?: unknown
  authToken?: string | undefined
  platform?: string | undefined
  deviceFamily?: string | undefined
}

/**
 * Answers the gateway's connect challenge; undefined when no identity can be had.
 * Client id, mode, role, scopes, token and platform must be those of the connect request.
 */
export function buildGatewaySignedDevicePayload(options: SignOptions): SignedDevicePayload | undefined {
  const identity = options.identity ?? ensureIdentityIfPossible()
  if (!identity) return undefined
  const nonce = textOf(options.nonce)
  if (nonce === '') throw new Error('gateway connect challenge missing nonce')
  const signedAt = machine().now()
  const text = buildGatewayDeviceAuthPayloadV3({
    deviceId: identity.deviceId,
    clientId: textOf(options.clientId) || 'webchat-ui',
    clientMode: textOf(options.clientMode) || 'webchat',
    role: textOf(options.role) || 'operator',
    scopes: textsOf(options.scopes),
    signedAtMs: signedAt,
    token: textOf(options.authToken),
    nonce,
    platform: textOf(options.platform) || machine().platform,
    deviceFamily: options.deviceFamily,
  })
  return {
    id: identity.deviceId,
    publicKey: deriveGatewayIdentityPublicKeyRaw(identity.publicKeyPem).toString('base64url'),
    signature: sign(null, Buffer.from(text, 'utf8'), createPrivateKey(identity.privateKeyPem)).toString('base64url'),
    signedAt,
    nonce,
  }
}

function ensureIdentityIfPossible(): GatewayDeviceIdentity | undefined {
  try {
    return ensureGatewayDeviceIdentity().identity
  } catch {
    return undefined
  }
}
