// Which devices may connect, for which roles and scopes. The client calls this module from its own
// process on the same state folder, so nothing here is cached.
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { readJsonFile, writeJsonAtomic } from './atomic-files.js'
import { resolveStateDir } from './paths-state.js'
import { list, record, text, withoutAbsent } from './values.js'

const REQUEST_LIFETIME_MS = 10 * 60_000

const pairedPath = (stateDir) => path.join(stateDir, 'devices', 'paired.json')
const pendingPath = (stateDir) => path.join(stateDir, 'devices', 'pending.json')
/**
 * Drops empty entries and duplicates but keeps the order of first appearance, so ['b', 'a', 'b']
 * becomes ['b', 'a'].
 */
const texts = (values) => [...new Set(list(values).map(text).filter(Boolean))]

/** Whether granted scopes cover the ones asked for: admin covers every operator scope, write covers read. */
export function scopesCover(role, requested, granted) {
  // An empty request is covered by any grant, since every() is true for an empty list; callers
  // that care about the role must check it themselves.
  return requested.every((scope) => {
    // Even a scope that was granted by name counts only under its own role: operator.read does not
    // help a device that asks with another role.
    if (granted.includes(scope)) return scope.startsWith(`${role}.`)
    if (role !== 'operator' || !scope.startsWith('operator.')) return false
    // The implication runs one way. Write gives read, but read does not give write, and other
    // operator scopes need admin or a grant by name.
    return granted.includes('operator.admin') || (scope === 'operator.read' && granted.includes('operator.write'))
  })
}

export async function getPairedDevice(deviceId, stateDir = resolveStateDir()) {
  return record(readJsonFile(pairedPath(stateDir), {}))[text(deviceId)] ?? null
}

/** Asks for a pairing. The same device asking for the same thing again keeps its request. */
export async function requestDevicePairing(asked, stateDir = resolveStateDir()) {
  const deviceId = text(asked?.deviceId)
  const publicKey = text(asked?.publicKey)
  if (!deviceId || !publicKey) throw new Error('a pairing request needs a device id and a public key')
  // Expired requests are already filtered out here, so the write below also clears them from the
  // file.
  const pending = readPending(stateDir)
  const wanted = withoutAbsent({
    deviceId, publicKey,
    displayName: text(asked.displayName) || undefined,
    platform: text(asked.platform) || undefined,
    deviceFamily: text(asked.deviceFamily) || undefined,
    clientId: text(asked.clientId) || undefined,
    clientMode: text(asked.clientMode) || undefined,
    role: text(asked.role) || 'operator',
    scopes: texts(asked.scopes),
    silent: asked.silent === true || undefined,
  })
  // Scopes are compared in order, so "a,b" and "b,a" count as different requests. A changed
  // display name or platform does not matter and simply replaces the old value.
  const same = Object.values(pending).find((request) => request.deviceId === deviceId && request.publicKey === publicKey
    && request.role === wanted.role && texts(request.scopes).join() === wanted.scopes.join())
  // The time is renewed with each ask: a device that retries every few minutes keeps one requestId
  // alive beyond the ten-minute lifetime.
  const request = { ...wanted, requestId: same?.requestId ?? randomUUID(), ts: Date.now() }
  writeJsonAtomic(pendingPath(stateDir), { ...pending, [request.requestId]: request })
  return { status: 'pending', request, created: !same }
}

/** Approves a request. The approver can give away only scopes that it holds itself. */
export async function approveDevicePairing(requestId, options, stateDir = resolveStateDir()) {
  const request = readPending(stateDir)[text(requestId)]
  // Null stands for an unknown or expired request. A forbidden answer, in contrast, leaves the
  // request pending for another approver.
  if (!request) return null
  const callerScopes = texts(options?.callerScopes)
  // A caller with operator.write can approve a request for operator.read, but not one for
  // operator.admin.
  if (!scopesCover(request.role, request.scopes, callerScopes)) {
    return { status: 'forbidden', reason: 'caller-missing-scope', requestId: request.requestId }
  }
  return grant(request, stateDir)
}

/** Approves a request within a fixed profile of roles and scopes. */
export async function approveBootstrapDevicePairing(requestId, profile, stateDir = resolveStateDir()) {
  const request = readPending(stateDir)[text(requestId)]
  if (!request) return null
  // The role needs its own check, because a request with no scopes would pass the scope check
  // under any role.
  if (!texts(profile?.roles).includes(request.role)) return { status: 'forbidden', reason: 'bootstrap-role-not-allowed', requestId: request.requestId }
  if (!scopesCover(request.role, request.scopes, texts(profile?.scopes))) {
    return { status: 'forbidden', reason: 'bootstrap-scope-not-allowed', requestId: request.requestId }
  }
  return grant(request, stateDir)
}

/**
 * Stores the device first and removes the request second. If the process ends between the two
 * writes, the request is still pending and can be approved again.
 */
function grant(request, stateDir) {
  const paired = record(readJsonFile(pairedPath(stateDir), {}))
  // Earlier grants carry over only while the public key is the same; another key under this id
  // starts from nothing.
  const known = paired[request.deviceId]?.publicKey === request.publicKey ? paired[request.deviceId] : undefined
  // Grants add up: a device with operator.read that is approved for operator.write holds both.
  // Approving does not take scopes away.
  const scopes = texts([...(known?.scopes ?? []), ...request.scopes])
  const now = Date.now()
  // These three belong to the request, not to the device, and stay out of the stored record.
  const { requestId, silent: _silent, ts: _ts, ...identity } = request
  const device = {
    ...identity, roles: texts([...(known?.roles ?? []), request.role]), scopes, approvedScopes: scopes,
    createdAtMs: known?.createdAtMs ?? now, approvedAtMs: now,
  }
  writeJsonAtomic(pairedPath(stateDir), { ...paired, [request.deviceId]: device })
  const pending = readPending(stateDir)
  delete pending[requestId]
  writeJsonAtomic(pendingPath(stateDir), pending)
  return { status: 'approved', requestId, device }
}

function readPending(stateDir) {
  const requests = record(readJsonFile(pendingPath(stateDir), {}))
  const oldest = Date.now() - REQUEST_LIFETIME_MS
  // A missing or non-numeric time becomes NaN, fails the comparison and counts as expired.
  return Object.fromEntries(Object.entries(requests).filter(([, request]) => Number(request?.ts) >= oldest))
}
