/*
 * Turns a connect request into a grant of role, scopes and device id, or throws a GatewayError
 * whose details carry a code for programs to read. The checks build on each other: protocol range,
 * shared token, presence of a device, proof that the device holds its key, and last the stored
 * pairing. The pairing store is reached only after the signature has been verified, so an unproven
 * identity cannot file a pairing request. No state is kept between calls: the caller supplies the
 * nonce, and pairings are looked up for each request.
 */
import { createHash, createPublicKey, timingSafeEqual, verify } from 'node:crypto'
import { getPairedDevice, requestDevicePairing, scopesCover } from './device-pairing-store.js'
import { GatewayError, list, record, text } from './values.js'
import { PROTOCOL_VERSION } from './version.js'

const SIGNATURE_LIFETIME_MS = 10 * 60_000
// What RFC 8410 puts in front of the 32 raw bytes of every Ed25519 public key.
const ED25519_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')

const lowerAscii = (value) => text(value).replace(/[A-Z]/g, (letter) => letter.toLowerCase())
/**
 * Hashing brings both sides to 32 bytes, because timingSafeEqual throws when its buffers differ in
 * length.
 */
const digest = (value) => createHash('sha256').update(value).digest()

/**
 * Decides about a connect request. Answers what the connection may do, or throws the refusal.
 * @param {{ params: Record<string, any>, nonce: string, token: string }} attempt
 */
export async function authorizeConnect({ params, nonce, token }) {
  // The negated form also refuses missing bounds: Number(undefined) is NaN, and comparisons with
  // NaN are false.
  if (!(Number(params.minProtocol) <= PROTOCOL_VERSION && Number(params.maxProtocol) >= PROTOCOL_VERSION)) {
    throw refusal('INVALID_REQUEST', `protocol mismatch: this gateway speaks version ${PROTOCOL_VERSION}`, 'PROTOCOL_MISMATCH')
  }
  const given = text(params.auth?.token)
  // Without a configured token this check is skipped; the device checks below still apply.
  if (token && !timingSafeEqual(digest(given), digest(token))) {
    throw refusal('UNAUTHORIZED', given ? 'unauthorized: gateway token mismatch' : 'unauthorized: gateway token missing', given ? 'AUTH_TOKEN_MISMATCH' : 'AUTH_TOKEN_MISSING')
  }
  const role = text(params.role) || 'operator'
  // Order and duplicates stay as sent, because verifyDevice joins this list into the signed text.
  // Sorting it here would make good signatures fail.
  const scopes = list(params.scopes).map(text).filter(Boolean)
  // A probe without a device learns that the token is right, and can do nothing else.
  if (!params.device && scopes.length === 0) return { role, scopes, deviceId: '' }
  if (!params.device) throw refusal('NOT_PAIRED', 'device-required: scopes are granted only to a signed device', 'DEVICE_REQUIRED')

  const device = record(params.device)
  verifyDevice({ device, params, role, scopes, nonce, token: given })
  const paired = await getPairedDevice(text(device.id))
  // A device approved for operator.write fits when it asks for operator.read; asking for
  // operator.admin sends it through pairing again.
  const fits = paired && paired.publicKey === text(device.publicKey) && list(paired.roles).includes(role) && scopesCover(role, scopes, list(paired.scopes))
  if (!fits) {
    // The request is filed before the refusal, so that the error can name the requestId to
    // approve.
    const { request } = await requestDevicePairing({
      deviceId: device.id, publicKey: device.publicKey, role, scopes, platform: params.client?.platform,
      displayName: params.client?.displayName, clientId: params.client?.id, clientMode: params.client?.mode,
    })
    throw refusal('NOT_PAIRED', 'pairing required: approve this device first', 'PAIRING_REQUIRED', { requestId: request.requestId })
  }
  return { role, scopes, deviceId: text(device.id) }
}

function verifyDevice({ device, params, role, scopes, nonce, token }) {
  const fail = (reason) => refusal('UNAUTHORIZED', `device identity refused: ${reason}`, 'DEVICE_AUTH_INVALID', { reason })
  const publicKey = Buffer.from(text(device.publicKey), 'base64url')
  if (publicKey.length !== 32) throw fail('the public key is not an Ed25519 key')
  // The id is the hex SHA-256 of the raw key, which ties the two together before either is looked
  // up.
  if (createHash('sha256').update(publicKey).digest('hex') !== text(device.id)) throw fail('the device id does not belong to the public key')
  if (text(device.nonce) !== nonce) throw fail('the nonce is not the one of this connection')
  // The distance counts both ways: a time 9 minutes ahead passes, 11 minutes ahead or behind
  // fails, and a missing one becomes NaN and fails too.
  if (!(Math.abs(Date.now() - Number(device.signedAt)) <= SIGNATURE_LIFETIME_MS)) throw fail('the signature is too old')
  // Field order, separator and lower-casing must match what the client signed; any change here
  // invalidates its signatures.
  const signed = [
    'v3', device.id, text(params.client?.id), text(params.client?.mode), role, scopes.join(','), String(device.signedAt),
    token, nonce, lowerAscii(params.client?.platform), lowerAscii(params.client?.deviceFamily),
  ].join('|')
  // Node takes no bare 32-byte key in DER form, so the 12-byte prefix makes it a 44-byte SPKI
  // structure.
  const key = createPublicKey({ key: Buffer.concat([ED25519_PREFIX, publicKey]), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(signed), key, Buffer.from(text(device.signature), 'base64url'))) throw fail('the signature does not fit the request')
}

const refusal = (code, message, detail, more = {}) => new GatewayError(code, message, { details: { code: detail, ...more } })
