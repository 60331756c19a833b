/*
 * Answers the page's questions about its own gateway connection: where to connect, whether the
 * device is paired, and how to sign the challenge. Signing first pairs through pairForPage, then
 * checks who serves the address, and only then hands out the token with the signed device payload.
 * The exported functions turn errors into answers with success false and empty fields, so the page
 * need not handle exceptions.
 */
import fs from 'node:fs'
import type {
  GatewayConnectionAnswer,
  GatewayPrimeAnswer,
  GatewaySignAnswer,
  GatewaySignRequest,
  GatewayPrimeRequest,
} from '#bridge/gateway.ts'
import { buildGatewaySignedDevicePayload, type GatewayDeviceIdentity } from '../config/deviceIdentity.ts'
import { ensureGatewayAuthTokenConfig } from '../config/gatewayToken.ts'
import { clientPaths } from '../core/clientHome.ts'
import type { LogStream } from '../core/launcherLog.ts'
import { messageOf } from '../core/failures.ts'
import { resolveDiriDuzuPackageRoot } from '../runtime/gatewayModules.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { primeGatewayConnectSecurity, type GatewayDevicePairingResult } from './devicePairing.ts'
import { logToFile } from './fileLog.ts'
import { FOREIGN_GATEWAY_TEXT, isServedByAnotherUser } from './portOwner.ts'

const log = (text: string, type?: LogStream) => logToFile(`[gateway-pairing] ${text}`, type)

/** Where the gateway listens and which token it expects, for the page's own connection. */
export function getGatewayConnection(): GatewayConnectionAnswer {
  try {
    // The token is ensured before the connection data is read, so a newly written one is already
    // in the answer. Without a home folder this is skipped, because a mere question should not
    // create one.
    if (fs.existsSync(clientPaths().DIRIDUZU_HOME)) ensureGatewayAuthTokenConfig()
    return { success: true, ...resolveGatewayConnectionInfo() }
  } catch (error) {
    return {
      success: false,
      error: messageOf(error),
      url: '',
      token: '',
      authMode: '',
      port: 0,
      tlsEnabled: false,
      bindMode: '',
      dashboardUrl: '',
    }
  }
}

/** Pairs the device ahead of the page's first connect. The private key stays here. */
export async function primeGatewayConnect(request?: GatewayPrimeRequest): Promise<GatewayPrimeAnswer> {
  try {
    // The identity is taken out of the rest and rebuilt from two named fields; spreading it whole
    // would send the private key along.
    const { identity, ...pairing } = await primeGatewayConnectSecurity(request ?? {})
    return {
      ...pairing,
      identity: identity ? { deviceId: identity.deviceId, publicKeyPem: identity.publicKeyPem } : null,
    }
  } catch (error) {
    return { success: false, error: messageOf(error), repaired: false, deviceId: '', scopes: [], identity: null }
  }
}

/** Signs the challenge of a new page connection. A pairing that fails does not stop it: the gateway decides whom it admits. */
export async function signGatewayConnect(request: GatewaySignRequest): Promise<GatewaySignAnswer> {
  try {
    // Undefined after a failed pairing, and the signing goes on with that.
    const identity = await pairForPage(request)
    const { token, url } = resolveGatewayConnectionInfo()
    // The port may have changed since the page connected.
    if (isServedByAnotherUser(request?.url || url)) {
      log(`refused: another user's program answers at ${request?.url || url}`, 'stderr')
      return { success: false, isRefused: true, error: FOREIGN_GATEWAY_TEXT, auth: {}, device: null }
    }
    // A missing nonce is passed as empty text, which the builder rejects with an error that ends
    // in the catch below.
    const device = buildGatewaySignedDevicePayload({
      ...request,
      nonce: request?.nonce ?? '',
      authToken: token,
      identity,
    })
    // Having no device payload is logged but is not a failure: the answer still has success true,
    // with device null.
    if (!device) {
      const exists = fs.existsSync(clientPaths().DIRIDUZU_IDENTITY_PATH) ? 'yes' : 'no'
      log(`device-signature-missing identityExists=${exists} runtimeUrl=${url || '<unknown>'}`, 'stderr')
    }
    return { success: true, auth: token === '' ? {} : { token }, device: device ?? null }
  } catch (error) {
    log(`sign-connect-error ${messageOf(error)}`, 'stderr')
    return { success: false, error: messageOf(error), auth: {}, device: null }
  }
}

async function pairForPage(request: GatewaySignRequest): Promise<GatewayDeviceIdentity | undefined> {
  const { DIRIDUZU_IDENTITY_PATH: identityPath } = clientPaths()
  // A function, so that the package root is looked up only when a log line needs it.
  const describePlaces = () => `identityPath=${identityPath} packageRoot=${resolveDiriDuzuPackageRoot() || '<missing>'}`
  try {
    const pairing = await primeGatewayConnectSecurity(request)
    logPairing(pairing, identityPath, describePlaces)
    // Returned even if the pairing reports no success, since an identity alone is enough to try
    // signing.
    return pairing.identity
  } catch (error) {
    log(`failed error=${messageOf(error)} ${describePlaces()}`, 'stderr')
    return undefined
  }
}

function logPairing(pairing: GatewayDevicePairingResult, identityPath: string, describePlaces: () => string): void {
  const { success, repaired, identity, identityCreated, identityRepaired, requestId, reason, scopes = [] } = pairing
  const device = pairing.deviceId || identity?.deviceId || '<unknown>'
  // If both flags are set, the line says created.
  if (identityCreated || identityRepaired)
    log(`identity-${identityCreated ? 'created' : 'repaired'} device=${device} path=${identityPath}`)
  // A pairing that succeeded without a repair writes nothing here, which keeps ordinary connects
  // out of the log.
  if (repaired) log(`repaired device=${device} request=${requestId || '<none>'} scopes=${scopes.join(',') || '<none>'}`)
  else if (!success) log(`skipped reason=${reason || 'unknown'} ${describePlaces()}`, 'stderr')
}
