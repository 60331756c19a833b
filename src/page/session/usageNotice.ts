import { readRecord, readText } from '#shared/values.ts'

/** Which version of the notice a user has accepted on this machine. */

export const USAGE_NOTICE_CONTENT_VERSION = 2
const USAGE_NOTICE_STORAGE_PREFIX = 'quelvar:usage-notice-acceptance:v1:'

export interface UsageNoticeState {
  schemaVersion: 1
  /** The new user's video is behind them, or they have accepted a notice. */
  eligible: boolean
  eligibleAt: string
  acceptedContentVersion: number
  acceptedAt: string
}

const keyOf = (userId: string) => (userId.trim() ? USAGE_NOTICE_STORAGE_PREFIX + encodeURIComponent(userId.trim()) : '')
const readVersion = (value: unknown) => Math.max(Number.parseInt(String(value ?? '').trim(), 10) || 0, 0)

function readStored(key: string): unknown {
  try {
    return key ? JSON.parse(localStorage.getItem(key) ?? '') : undefined
  } catch {
    return undefined
  }
}

export function readUsageNoticeState(userId: string): UsageNoticeState {
  const { eligible, eligibleAt, acceptedContentVersion, acceptedAt } = readRecord(readStored(keyOf(userId)))
  return {
    schemaVersion: 1,
    eligible: Boolean(eligible),
    eligibleAt: readText(eligibleAt),
    acceptedContentVersion: readVersion(acceptedContentVersion),
    acceptedAt: readText(acceptedAt),
  }
}

function writeUsageNoticeState(userId: string, changes: Partial<UsageNoticeState>): boolean {
  const key = keyOf(userId)
  if (!key) return false
  try {
    localStorage.setItem(key, JSON.stringify({ ...readUsageNoticeState(userId), ...changes }))
    return true
  } catch {
    return false
  }
}

export const markUsageNoticeEligible = (userId: string): boolean =>
  readUsageNoticeState(userId).eligible ||
  writeUsageNoticeState(userId, { eligible: true, eligibleAt: new Date().toISOString() })

export const isUsageNoticeRequired = (
  userId: string,
  contentVersion: unknown = USAGE_NOTICE_CONTENT_VERSION,
): boolean => userId.trim() !== '' && readUsageNoticeState(userId).acceptedContentVersion < readVersion(contentVersion)

/** False when it could not be kept, so that the notice must stay. */
export function acceptUsageNotice(userId: string, contentVersion: unknown = USAGE_NOTICE_CONTENT_VERSION): boolean {
  const version = readVersion(contentVersion)
  if (version === 0 || !markUsageNoticeEligible(userId)) return false
  const accepted = Math.max(version, readUsageNoticeState(userId).acceptedContentVersion)
  return writeUsageNoticeState(userId, { acceptedContentVersion: accepted, acceptedAt: new Date().toISOString() })
}
