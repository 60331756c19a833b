import fs from 'node:fs'
import path from 'node:path'
import { memberOf, recordsOf, textOf, textsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { readJsonFileSafe, readJsonForUpdate, replaceStateFile, stampOfFile } from '../core/stateFiles.ts'

/** Who may write to a bot, and who asks to. The gateway reads and writes these files too. */

/** Ids become file names as they are, because the gateway looks for the same file. One that would lead elsewhere has none. */
// eslint-disable-next-line no-control-regex
const isFileName = (id: string) => !/[/\\\u0000-\u001f\u007f]/.test(id)

function credentialsPath(channelId: string, name: string): string {
  const channel = channelId.trim()
  return channel === '' || !isFileName(channel) || !isFileName(name)
    ? ''
    : path.join(clientPaths().CREDENTIALS_DIR, `${channel}-${name}.json`)
}

const getChannelAllowFromPath = (channelId: string, accountId = ''): string =>
  credentialsPath(channelId, `${accountId.trim() || 'default'}-allowFrom`)
const getChannelPairingStorePath = (channelId: string): string => credentialsPath(channelId, 'pairing')

const versionOf = (store: unknown): number => Number(memberOf(store, 'version')) || 1

const MOST_ATTEMPTS = 20

/** The gateway writes these files too: a change is made on what stands there now, again when that has changed meanwhile. */
function changeStore(file: string, change: (stored: JsonRecord) => JsonRecord | undefined): boolean {
  ensureDirSync(path.dirname(file))
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    const stamp = stampOfFile(file)
    const stored = readJsonForUpdate(file)
    const next = change(stored)
    if (!next) return false
    const content = JSON.stringify({ ...stored, ...next }, null, 2)
    if (replaceStateFile(file, content, { isCurrent: () => stampOfFile(file) === stamp })) return true
  }
  throw new Error('通道名单正被其他程序不断改写，请稍后重试')
}

export const readChannelAllowFrom = (channelId: string, accountId = ''): string[] =>
  textsOf(memberOf(readJsonFileSafe(getChannelAllowFromPath(channelId, accountId), {}), 'allowFrom'))

/** For a list that moves on and is then cleared: one that cannot be read right now fails the step, and nobody is lost. */
export function readMovingAllowFrom(channelId: string, accountId: string): string[] {
  const file = getChannelAllowFromPath(channelId, accountId)
  return file === '' ? [] : textsOf(readJsonForUpdate(file).allowFrom)
}

/** Decides from those who may write to a bot who may from now on. Answers whether the file was written. */
export function updateChannelAllowFrom(
  channelId: string,
  accountId: string,
  choose: (known: string[]) => readonly unknown[],
): boolean {
  const file = getChannelAllowFromPath(channelId, accountId)
  if (file === '') throw new Error(`通道账号标识无效：${accountId}`)
  return changeStore(file, (stored) => {
    const known = textsOf(stored.allowFrom)
    const allowFrom = [...new Set(textsOf(choose(known)))]
    const isSame = known.length === allowFrom.length && known.every((sender, at) => sender === allowFrom[at])
    return isSame && versionOf(stored) === 1 && fs.existsSync(file) ? undefined : { version: 1, allowFrom }
  })
}

/** Nobody may write to the account any more. An account without a file gets none. */
export function clearChannelAllowFrom(channelId: string, accountId: string): boolean {
  const file = getChannelAllowFromPath(channelId, accountId)
  return file !== '' && fs.existsSync(file) && updateChannelAllowFrom(channelId, accountId, () => [])
}

/** Forgets who waits to be let in at these accounts. */
export function removeChannelPairingRequests(channelId: string, accountIds: readonly string[]): boolean {
  const file = getChannelPairingStorePath(channelId)
  const removed = new Set(textsOf(accountIds))
  if (file === '' || removed.size === 0 || !fs.existsSync(file)) return false
  return changeStore(file, (stored) => {
    const requests = recordsOf(stored.requests)
    const kept = requests.filter((request) => !removed.has(textOf(memberOf(request.meta, 'accountId'))))
    return kept.length === requests.length ? undefined : { version: versionOf(stored), requests: kept }
  })
}
