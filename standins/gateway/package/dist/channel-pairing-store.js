// Senders who wrote to a bot and wait to be let in, and those who were.
import { randomInt, randomUUID } from 'node:crypto'
import path from 'node:path'
import { readJsonFile, writeJsonAtomic } from './atomic-files.js'
import { resolveStateDir } from './paths-state.js'
import { list, record, text } from './values.js'

const DEFAULT_ACCOUNT = 'default'
// Without letters and digits that people mix up.
const CODE_LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const CODE_LENGTH = 8
const LIFETIME_MS = 60 * 60_000

const safe = (name) => text(name).replaceAll(/[\\/:*?"<>|]|\.\./g, '_')
const pairingPath = (channel, env) => path.join(resolveStateDir(env), 'credentials', `${safe(channel)}-pairing.json`)
const allowPath = (channel, account, env) => path.join(resolveStateDir(env), 'credentials', `${safe(channel)}-${safe(account) || DEFAULT_ACCOUNT}-allowFrom.json`)
const accountOf = (request) => text(request.meta?.accountId) || DEFAULT_ACCOUNT

function readRequests(channel, env) {
  const oldest = Date.now() - LIFETIME_MS
  return list(record(readJsonFile(pairingPath(channel, env), {})).requests).filter((request) => Date.parse(request.createdAt) > oldest)
}

const writeRequests = (channel, requests, env) => writeJsonAtomic(pairingPath(channel, env), { version: 1, requests })

export async function listChannelPairingRequests(channel, env = process.env, accountId = undefined) {
  return readRequests(channel, env).filter((request) => !text(accountId) || accountOf(request) === text(accountId))
}

/** Notes that a sender knocked. Answers the code with which the owner can let them in. */
export function upsertChannelPairingRequest({ channel, id, accountId, meta = {}, env = process.env }) {
  const requests = readRequests(channel, env)
  const now = new Date().toISOString()
  const known = requests.find((request) => request.id === id && accountOf(request) === (text(accountId) || DEFAULT_ACCOUNT))
  if (known) {
    known.lastSeenAt = now
    writeRequests(channel, requests, env)
    return { code: known.code, created: false }
  }
  const code = Array.from({ length: CODE_LENGTH }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join('')
  writeRequests(channel, [...requests, { id, code, requestId: randomUUID(), createdAt: now, lastSeenAt: now, meta: { ...meta, accountId: text(accountId) || DEFAULT_ACCOUNT } }], env)
  return { code, created: true }
}

/** Lets the sender with this code in; null when nobody waits with it. */
export async function approveChannelPairingCode({ channel, code, accountId, env = process.env }) {
  const wanted = text(code).toUpperCase()
  const requests = readRequests(channel, env)
  const request = requests.find((candidate) => candidate.code === wanted && (!text(accountId) || accountOf(candidate) === text(accountId)))
  if (!wanted || !request) return null
  const allowed = readAllowFrom(channel, accountOf(request), env)
  writeJsonAtomic(allowPath(channel, accountOf(request), env), { version: 1, allowFrom: [...new Set([...allowed, request.id])] })
  writeRequests(channel, requests.filter((candidate) => candidate !== request), env)
  return { id: request.id, entry: request }
}

export const readAllowFrom = (channel, accountId, env = process.env) => list(record(readJsonFile(allowPath(channel, accountId, env), {})).allowFrom).map(text).filter(Boolean)
