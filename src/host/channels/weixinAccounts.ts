import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import {
  firstTextOf,
  listOf,
  memberOf,
  readSection,
  textOf,
  textsOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { rememberSecret } from '../core/redact.ts'
import {
  isPlainObject,
  readJsonFileSafe,
  readJsonForUpdate,
  writeJsonFileWithTrailingNewline,
} from '../core/stateFiles.ts'
import { bindingsOf, readBinding, toPlainId, WEIXIN_CHANNEL_ID } from './bindings.ts'
import { readMovingAllowFrom } from './credentials.ts'

/** The Weixin bots that this client has signed in. The gateway's plugin reads the same files. */

const MOST_LOCAL_TOKENS = 10

export const normalizeWeixinAccountId = (id: unknown): string => toPlainId(id, 'default')
const distinctAccountIds = (ids: readonly unknown[]) => [...new Set(textsOf(ids).map(normalizeWeixinAccountId))]

const resolveWeixinStateDir = () => path.join(clientPaths().DIRIDUZU_HOME, WEIXIN_CHANNEL_ID)
const resolveWeixinAccountIndexPath = () => path.join(resolveWeixinStateDir(), 'accounts.json')
export const resolveWeixinAccountPath = (accountId: string, ending = '.json') =>
  path.join(resolveWeixinStateDir(), 'accounts', `${normalizeWeixinAccountId(accountId)}${ending}`)

// ── The index ──────────────────────────────────────────────────────────────

/** In the order of their binding, the newest last. */
export const listIndexedWeixinAccountIds = (): string[] => {
  const index = readJsonFileSafe(resolveWeixinAccountIndexPath(), [])
  return Array.isArray(index) ? distinctAccountIds(index) : []
}

/** Answers whether the index was written. One that cannot be read right now fails the change: a new one would list no other bot. */
function changeIndex(change: (known: string[]) => string[]): boolean {
  const file = resolveWeixinAccountIndexPath()
  const parse = (text: string) => {
    const ids: unknown = JSON.parse(text)
    return Array.isArray(ids) ? { ids } : undefined
  }
  const known = distinctAccountIds(listOf(readJsonForUpdate(file, { parse }).ids))
  const next = change(known)
  if (next.length === known.length) return false
  ensureDirSync(resolveWeixinStateDir())
  writeJsonFileWithTrailingNewline(file, next)
  return true
}

export function registerWeixinAccountId(accountId: string): boolean {
  const id = normalizeWeixinAccountId(accountId)
  return changeIndex((known) => (known.includes(id) ? known : [...known, id]))
}

export function removeWeixinAccountIdsFromIndex(accountIds: readonly string[]): boolean {
  const removed = new Set(distinctAccountIds(accountIds))
  return removed.size > 0 && changeIndex((known) => known.filter((id) => !removed.has(id)))
}

// ── One account ────────────────────────────────────────────────────────────

type WeixinAccount = { token: string; baseUrl: string; userId: string; savedAt: string }
type Credentials = Omit<WeixinAccount, 'savedAt'>

function toAccount(stored: JsonRecord): WeixinAccount {
  const account = {
    token: textOf(stored.token),
    baseUrl: textOf(stored.baseUrl),
    userId: textOf(stored.userId),
    savedAt: textOf(stored.savedAt),
  }
  rememberSecret(account.token)
  return account
}

export function loadWeixinAccountData(accountId: string): WeixinAccount | undefined {
  const stored = readJsonFileSafe(resolveWeixinAccountPath(accountId), null)
  return isPlainObject(stored) ? toAccount(stored) : undefined
}

/** What an update leaves empty stays as it was. Answers whether anything was written. */
export function saveWeixinAccountData(accountId: string, update: Partial<Credentials>): boolean {
  const file = resolveWeixinAccountPath(accountId)
  const stored = toAccount(readJsonForUpdate(file))
  const token = firstTextOf(update.token, stored.token)
  const baseUrl = firstTextOf(update.baseUrl, stored.baseUrl)
  const userId = firstTextOf(update.userId, stored.userId)
  if (fs.existsSync(file) && stored.token === token && stored.baseUrl === baseUrl && stored.userId === userId)
    return false
  rememberSecret(token)
  ensureDirSync(path.dirname(file))
  const account = { token, savedAt: token === '' ? '' : new Date(machine().now()).toISOString(), baseUrl, userId }
  writeJsonFileWithTrailingNewline(
    file,
    Object.fromEntries(Object.entries(account).filter(([, value]) => value !== '')),
  )
  return true
}

/** An exchanged bot waits for its person to come back, but not for longer than its agent lives. Binding it again forgets this. */
export function noteFormerAgent(accountId: string, agentId: string): void {
  const file = resolveWeixinAccountPath(accountId)
  if (fs.existsSync(file))
    writeJsonFileWithTrailingNewline(file, { ...readJsonForUpdate(file), formerAgentId: agentId })
}

export const listExchangedWeixinAccountIds = (agentId: string): string[] =>
  listIndexedWeixinAccountIds().filter(
    (id) => memberOf(readJsonFileSafe(resolveWeixinAccountPath(id), null), 'formerAgentId') === agentId,
  )

/** Other accounts of the same person, or of the same bot. */
export function findWeixinDuplicateAccountIds(
  accountId: string,
  { userId = '', token = '' }: Partial<Credentials>,
): string[] {
  const own = normalizeWeixinAccountId(accountId)
  return listIndexedWeixinAccountIds().filter((id) => {
    const account = id === own ? undefined : loadWeixinAccountData(id)
    return (
      account !== undefined &&
      ((userId !== '' && account.userId === userId) || (token !== '' && account.token === token))
    )
  })
}

/** Deletes the files of accounts, those of the plugin too. */
export function removeWeixinAccountArtifacts(accountIds: readonly string[]): boolean {
  const files = distinctAccountIds(accountIds)
    .flatMap((id) =>
      ['.json', '.sync.json', '.context-tokens.json'].map((ending) => resolveWeixinAccountPath(id, ending)),
    )
    .filter((file) => fs.existsSync(file))
  for (const file of files) fs.rmSync(file, { force: true })
  return files.length > 0
}

export const collectWeixinAllowFromAccountIds = (accountIds: readonly string[]): string[] => [
  ...new Set(distinctAccountIds(accountIds).flatMap((id) => readMovingAllowFrom(WEIXIN_CHANNEL_ID, id))),
]

/** Tokens of the newest accounts: by them the service knows which bots this client has already. */
export const getLocalWeixinBotTokenList = (): string[] =>
  listIndexedWeixinAccountIds()
    .reverse()
    .map((id) => loadWeixinAccountData(id)?.token ?? '')
    .filter((token) => token !== '')
    .slice(0, MOST_LOCAL_TOKENS)

// ── In the gateway's configuration ─────────────────────────────────────────

/** Leads the service's requests for an account; the channel's own holds where the account has none. */
export function loadWeixinRouteTag(accountId: string): string {
  const channel = readSection(loadDiriDuzuRuntimeConfig(), 'channels', WEIXIN_CHANNEL_ID)
  return firstTextOf(
    accountId === '' ? '' : memberOf(readSection(channel, 'accounts', accountId), 'routeTag'),
    channel.routeTag,
  )
}

/** The Weixin bot that answers for an agent; empty when it has none. */
export function resolveBoundWeixinAccountId(config: RuntimeConfig, agentId: string): string {
  const bound =
    agentId.trim() === ''
      ? undefined
      : bindingsOf(config)
          .map(readBinding)
          .find(
            (binding) =>
              binding.agentId === agentId.trim() && binding.channelId === WEIXIN_CHANNEL_ID && binding.accountId !== '',
          )
  return bound ? normalizeWeixinAccountId(bound.accountId) : ''
}
