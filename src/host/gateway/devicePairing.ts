import {
  GATEWAY_CHAT_CLIENT_ID,
  GATEWAY_CHAT_CLIENT_MODE,
  GATEWAY_OPERATOR_ROLE,
  GATEWAY_OPERATOR_SCOPES,
} from '#shared/gateway/protocol.ts'
import { readRecord } from '#shared/values.ts'
import {
  deriveGatewayIdentityPublicKeyRaw,
  ensureGatewayDeviceIdentity,
  type GatewayDeviceIdentity,
  type GatewayIdentityState,
} from '../config/deviceIdentity.ts'
import { textOf, textsOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import {
  functionExport,
  loadDiriDuzuModule,
  pickDiriDuzuModuleFunctionByName,
  type PackageFunction,
  type PackageModule,
} from './packageModules.ts'

export const GATEWAY_DEVICE_PAIRING_CACHE_TTL_MS = 300_000
const GATEWAY_PAGE_DISPLAY_NAME = 'quelvar 对话端'

export type PairingOptions = {
  role?: string | undefined
  scopes?: unknown
  platform?: string | undefined
  deviceFamily?: string | undefined
  displayName?: string | undefined
  clientId?: string | undefined
  clientMode?: string | undefined
}

type PairingOutcome = {
  success: boolean
  repaired?: boolean
  deviceId?: string
  scopes?: string[]
  requestId?: string
  reason?: string
  error?: string
}
export type GatewayDevicePairingResult = PairingOutcome & {
  identity?: GatewayDeviceIdentity
  identityCreated?: boolean
  identityRepaired?: boolean
}

// ── The gateway's own pairing module ───────────────────────────────────────

let modulePromise: Promise<PackageModule> | undefined

/** Loaded once for the host's life; a failed load is forgotten. */
export function loadDiriDuzuDevicePairingModule(): Promise<PackageModule> {
  return (modulePromise ??= loadDiriDuzuModule('device-pairing')
    .then((module) => {
      if (!module) throw new Error('未找到 DiriDuzu 设备配对模块')
      return module
    })
    .catch((error: unknown) => {
      modulePromise = undefined
      throw error
    }))
}

export type DevicePairingApi = {
  getPairedDevice(deviceId: string, stateDir: string): Promise<unknown>
  requestDevicePairing(request: object, stateDir: string): Promise<unknown>
  approveDevicePairingRequest(requestId: string, role: string, scopes: string[]): Promise<unknown>
  roleScopesAllow: typeof gatewayPairingRoleScopesAllow
}

export function resolveDiriDuzuDevicePairingApi(module: PackageModule): DevicePairingApi {
  const hasShortNames = ['a', 'n', 'p'].every((name) => functionExport(module, name))
  const find = (name: string, ...shortNames: Array<string | false>): PackageFunction | undefined =>
    functionExport(module, name) ??
    pickDiriDuzuModuleFunctionByName(module, [name]) ??
    shortNames.map((short) => (short ? functionExport(module, short) : undefined)).find((found) => found !== undefined)

  const getPairedDevice = find('getPairedDevice', hasShortNames ? 'a' : 'r')
  const requestDevicePairing = find('requestDevicePairing', hasShortNames && 'p', 's')
  const approveBootstrap = find('approveBootstrapDevicePairing', hasShortNames && 't')
  const approve = find('approveDevicePairing', 'n', !hasShortNames && 't')
  if (!getPairedDevice || !requestDevicePairing || !(approve ?? approveBootstrap)) {
    const missing = Object.entries({
      getPairedDevice,
      requestDevicePairing,
      approveDevicePairing: approve ?? approveBootstrap,
    })
      .filter(([, found]) => !found)
      .map(([name]) => name)
    throw new Error(`DiriDuzu 设备配对模块缺少接口：${missing.join(', ')}`)
  }
  // Older builds take no record of what the caller may grant.
  const takesCallerScopes =
    (approve?.length ?? 0) >= 3 ||
    Boolean(functionExport(module, 'approveDevicePairing') ?? functionExport(module, 'n'))
  return {
    getPairedDevice: async (deviceId, stateDir) => getPairedDevice(deviceId, stateDir),
    requestDevicePairing: async (request, stateDir) => requestDevicePairing(request, stateDir),
    async approveDevicePairingRequest(requestId, role, scopes) {
      const stateDir = clientPaths().DIRIDUZU_HOME
      if (!approve) return approveBootstrap!(requestId, { roles: role === '' ? [] : [role], scopes }, stateDir)
      return takesCallerScopes ? approve(requestId, { callerScopes: scopes }, stateDir) : approve(requestId, stateDir)
    },
    roleScopesAllow: gatewayPairingRoleScopesAllow,
  }
}

// ── Rules ──────────────────────────────────────────────────────────────────

export const normalizeGatewayScopeList = (scopes: unknown): string[] => [...new Set(textsOf(scopes))]

/** Whether a pairing with these scopes covers the requested ones. An operator's admin covers all, write covers read. */
export function gatewayPairingRoleScopesAllow(role: string, requestedScopes: unknown, allowedScopes: unknown): boolean {
  const requested = normalizeGatewayScopeList(requestedScopes)
  const allowed = normalizeGatewayScopeList(allowedScopes)
  if (requested.length === 0) return true
  if (allowed.length === 0 || role === '' || !requested.every((scope) => scope.startsWith(`${role}.`))) return false
  const isAllowed = (scope: string) => allowed.includes(scope)
  if (role !== 'operator') return requested.every(isAllowed)
  return (
    isAllowed('operator.admin') ||
    requested.every((scope) => isAllowed(scope) || (scope === 'operator.read' && isAllowed('operator.write')))
  )
}

export function buildGatewayDevicePairingCacheKey(
  deviceId: string,
  publicKey: string,
  role: string,
  scopes: unknown,
  platform: string,
  deviceFamily: string,
): string {
  return JSON.stringify({
    deviceId: deviceId.trim(),
    publicKey: publicKey.trim(),
    role: role.trim(),
    scopes: normalizeGatewayScopeList(scopes),
    platform: platform.trim(),
    deviceFamily: deviceFamily.trim(),
  })
}

// ── Pairing ────────────────────────────────────────────────────────────────

/** One entry: the host's own connection and the page ask for the same. Without an end the check is still under way. */
type CachedPairing = { key: string; expiresAt: number; check: Promise<PairingOutcome> }
let cachedGatewayDevicePairing: CachedPairing | undefined

type PairingRequest = Required<{ [Key in keyof Omit<PairingOptions, 'scopes'>]: string }> & {
  deviceId: string
  publicKey: string
  scopes: string[]
}

/** Makes sure that the gateway grants this client's device the role and scopes, without asking the user. */
export async function ensureGatewayDevicePairing(options: PairingOptions): Promise<GatewayDevicePairingResult> {
  let state: GatewayIdentityState
  try {
    state = ensureGatewayDeviceIdentity()
  } catch (error) {
    return { success: false, reason: 'identity-create-failed', error: messageOf(error) }
  }
  const { identity, created: identityCreated, repaired: identityRepaired } = state
  const scopes = normalizeGatewayScopeList(options.scopes)
  if (scopes.length === 0) return { success: false, reason: 'scopes-empty' }
  const outcome = await sharePairingCheck({
    deviceId: identity.deviceId,
    publicKey: deriveGatewayIdentityPublicKeyRaw(identity.publicKeyPem).toString('base64url'),
    scopes,
    role: textOf(options.role) || GATEWAY_OPERATOR_ROLE,
    platform: textOf(options.platform) || machine().platform,
    deviceFamily: textOf(options.deviceFamily),
    displayName: textOf(options.displayName) || GATEWAY_PAGE_DISPLAY_NAME,
    clientId: textOf(options.clientId) || GATEWAY_CHAT_CLIENT_ID,
    clientMode: textOf(options.clientMode) || GATEWAY_CHAT_CLIENT_MODE,
  })
  return { ...outcome, identity, identityCreated, identityRepaired }
}

function sharePairingCheck(request: PairingRequest): Promise<PairingOutcome> {
  const { deviceId, publicKey, role, scopes, platform, deviceFamily } = request
  const key = buildGatewayDevicePairingCacheKey(deviceId, publicKey, role, scopes, platform, deviceFamily)
  const known = cachedGatewayDevicePairing
  if (known?.key === key && machine().steadyNow() < known.expiresAt) return known.check

  const entry: CachedPairing = { key, expiresAt: Infinity, check: checkPairing(request) }
  cachedGatewayDevicePairing = entry
  const forget = () => {
    if (cachedGatewayDevicePairing === entry) cachedGatewayDevicePairing = undefined
  }
  entry.check.then(({ success }) => {
    if (!success) return forget()
    entry.expiresAt = machine().steadyNow() + GATEWAY_DEVICE_PAIRING_CACHE_TTL_MS
    cachedGatewayDevicePairing = entry
  }, forget)
  return entry.check
}

async function checkPairing(request: PairingRequest): Promise<PairingOutcome> {
  const { deviceId, role, scopes } = request
  const stateDir = clientPaths().DIRIDUZU_HOME
  const api = resolveDiriDuzuDevicePairingApi(await loadDiriDuzuDevicePairingModule())
  const paired = readPairedDevice(await api.getPairedDevice(deviceId, stateDir))
  if (paired && isPairingFit(paired, request))
    return { success: true, repaired: false, deviceId, scopes: paired.scopes }

  const { deviceFamily, ...fields } = request
  const answer = readRecord(
    await api.requestDevicePairing(
      { ...fields, ...(deviceFamily === '' ? {} : { deviceFamily }), silent: true },
      stateDir,
    ),
  )
  const requestId = textOf(readRecord(answer.request).requestId)
  if (requestId === '') return { success: false, reason: 'request-missing', deviceId }

  const approval = readRecord(await api.approveDevicePairingRequest(requestId, role, scopes))
  if (approval.status === 'forbidden') {
    return { success: false, reason: textOf(approval.reason) || 'approval-forbidden', deviceId, requestId, scopes }
  }
  const device = readRecord(approval.device)
  const approvedId = textOf(device.deviceId)
  return {
    success: approvedId !== '',
    repaired: true,
    deviceId: approvedId || deviceId,
    requestId,
    scopes: normalizeGatewayScopeList(device.approvedScopes ?? device.scopes ?? scopes),
  }
}

type PairedDevice = { publicKey: string; roles: string[]; scopes: string[]; platform: string; deviceFamily: string }

function readPairedDevice(value: unknown): PairedDevice | undefined {
  if (value == null) return undefined
  const device = readRecord(value)
  return {
    publicKey: textOf(device.publicKey),
    roles: textsOf(Array.isArray(device.roles) ? device.roles : [device.role]),
    scopes: normalizeGatewayScopeList(Array.isArray(device.scopes) ? device.scopes : device.approvedScopes),
    platform: textOf(device.platform),
    deviceFamily: textOf(device.deviceFamily),
  }
}

const isPairingFit = (
  paired: PairedDevice,
  { publicKey, role, scopes, platform, deviceFamily }: PairingRequest,
): boolean =>
  paired.publicKey === publicKey &&
  paired.roles.includes(role) &&
  gatewayPairingRoleScopesAllow(role, scopes, paired.scopes) &&
  paired.platform === platform &&
  paired.deviceFamily === deviceFamily

/** The same with the page's scopes when none are given. */
export function primeGatewayConnectSecurity(options: PairingOptions = {}): Promise<GatewayDevicePairingResult> {
  const scopes =
    Array.isArray(options.scopes) && options.scopes.length > 0 ? options.scopes : [...GATEWAY_OPERATOR_SCOPES]
  return ensureGatewayDevicePairing({ ...options, scopes })
}
