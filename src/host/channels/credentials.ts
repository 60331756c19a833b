import fs from 'node:fs'
import path from 'node:path'
import { memberOf, recordsOf, textOf, textsOf } from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { readJsonFileSafe, readJsonForUpdate, writeStateFile } from '../core/stateFiles.ts'

/** Who may write to a bot, and who asks to. The gateway reads and writes these files too. */

/** Ids become file names as they are, because the gateway looks for the same file. One that would lead elsewhere has none. */
// eslint-disable-next-line no-control-regex
const isFileName = (id: string) => !/[/\\\u0000-\u001f\u007f]/.test(id)

function credentialsPath(channelId: string, name: string): string {
  const channel = channelId.trim()
  return channel === '' || !isFileName(channel) || !isFileName(name) ? '' : path.join(clientPaths().CREDENTIALS_DIR, `${channel}-${name}.json`)
}

const getChannelAllowFromPath = (channelId: string, accountId = ''): string =>
  credentialsPath(channelId, `${accountId.trim() || 'default'}-allowFrom`)
const getChannelPairingStorePath = (channelId: string): string => credentialsPath(channelId, 'pairing')

const versionOf = (store: unknown): number => Number(memberOf(store, 'version')) || 1

const writeStore = (file: string, store: object) => writeStateFile(file, JSON.stringify(store, null, 2))

export function readChannelAllowFrom(channelId: string, accountId = ''): string[] {
  return textsOf(memberOf(readJsonFileSafe(getChannelAllowFromPath(channelId, accountId), {}), 'allowFrom'))
}

/** Answers whether the file was written. */
export function writeChannelAllowFrom(channelId: string, accountId: string, senders: readonly unknown[]): boolean {
  if (channelId.trim() === '') return false
  const file = getChannelAllowFromPath(channelId, accountId)
  if (file === '') throw new Error(`通道账号标识无效：${accountId}`)
  const allowFrom = [...new Set(textsOf(senders))]
  const stored = readJsonFileSafe(file, {})
  const known = textsOf(memberOf(stored, 'allowFrom'))
  if (fs.existsSync(file) && versionOf(stored) === 1 && known.length === allowFrom.length && known.every((sender, at) => sender === allowFrom[at])) return false
  ensureDirSync(path.dirname(file))
  writeStore(file, { ...readJsonForUpdate(file), version: 1, allowFrom })
  return true
}

/** Nobody may write to the account any more. An account without a file gets none. */
export function clearChannelAllowFrom(channelId: string, accountId: string): boolean {
  const file = getChannelAllowFromPath(channelId, accountId)
  return file !== '' && fs.existsSync(file) && writeChannelAllowFrom(channelId, accountId, [])
}

/** Forgets who waits to be let in at these accounts. */
export function removeChannelPairingRequests(channelId: string, accountIds: readonly string[]): boolean {
  const file = getChannelPairingStorePath(channelId)
  const removed = new Set(textsOf(accountIds))
  if (file === '' || removed.size === 0 || !fs.existsSync(file)) return false
  const store = readJsonFileSafe(file, {})
  const requests = recordsOf(memberOf(store, 'requests'))
  const kept = requests.filter((request) => !removed.has(textOf(memberOf(request.meta, 'accountId'))))
  if (kept.length === requests.length) return false
  writeStore(file, { ...readJsonForUpdate(file), version: versionOf(store), requests: kept })
  return true
}
