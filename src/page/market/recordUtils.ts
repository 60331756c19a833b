/** How the records of the agent market are read. Half of their fields come and go with their state. */
import { isRecord, readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import { unwrapResult } from '../service/envelope.ts'
import { parseBeijingTime, readBeijingFields } from '../text/times.ts'

export { isRecord } from '#shared/values.ts'

export const REJECTED_AUDIT_STATUS = 2

export const unwrapMarketResult = (answer: unknown, fallback: string): unknown => unwrapResult(answer, fallback, 'msg')

/** The whole number at the start of the text. */
export function normalizeAuditStatus(value: unknown): number | undefined {
  const status = Number.parseInt(readText(value), 10)
  return Number.isNaN(status) ? undefined : status
}
export const normalizeAuditStatusValue = (value: unknown): number => normalizeAuditStatus(value) ?? 0

const labelOf =
  (approved: string, rejected: string, waiting: string) =>
  (status: unknown): string =>
    ({ 1: approved, [REJECTED_AUDIT_STATUS]: rejected })[normalizeAuditStatusValue(status)] ?? waiting
export const mapAuditStatusToCreatorLabel = labelOf('已发布', '审核不通过', '审核中')
export const mapAuditStatusToReviewLabel = labelOf('已通过', '未通过', '审核中')
export const mapMarketShelfStatusLabel = labelOf('已上架', '已下架', '已下架')

export function normalizeMarketVersionForUi(version: unknown): string {
  const text = readText(version)
  return /^\d+\.\d+\.\d+$/.test(text) ? text : '1.0.0'
}

export const resolveAgentVisibility = (relatedDemandId: unknown): 'SPECIFIC_REQUIREMENT' | 'PUBLIC' =>
  readText(relatedDemandId) ? 'SPECIFIC_REQUIREMENT' : 'PUBLIC'

// ---- times

/** The end of the year 9999. No calendar shows what lies behind it, and some fail over it: what never ends is often told by such a number. */
const LAST_INSTANT = 253_402_271_999_999

/** Milliseconds since the epoch, from those or from a Beijing time; 0 for what is neither. */
export function resolveDateTimestamp(value: unknown): number {
  const text = readText(value)
  if (Number(text) > LAST_INSTANT) return 0
  return Number(text) > 0 ? Number(text) : parseBeijingTime(text.replace(/^(\d{4})\/(\d{2})\/(\d{2})/, '$1-$2-$3')) || 0
}

/** The day as the calendar in Beijing shows it, "2026-01-05"; undefined for what is no time. */
export function readMarketDay(value: unknown): string | undefined {
  const instant = resolveDateTimestamp(value)
  if (!instant) return undefined
  const { year, month, day } = readBeijingFields(instant)
  return `${year}-${month}-${day}`
}
export const formatDateDisplay = (value: unknown): string => readMarketDay(value) ?? (readText(value) || '--')

export const sortVersionsByCreateTimeDesc = <Version extends { createTime?: unknown }>(
  versions: readonly Version[],
): Version[] =>
  versions.toSorted((one, other) => resolveDateTimestamp(other.createTime) - resolveDateTimestamp(one.createTime))

// ---- submissions and their snapshots

/** A field that was emptied on purpose counts, too. */
export const hasOwnValue = (record: unknown, key: string): record is UnknownRecord =>
  isRecord(record) && Object.hasOwn(record, key) && record[key] !== undefined

/** What the submission says goes before what stood there, whichever key it says it under. */
export function resolveSubmissionValue(submission: unknown, fallback: unknown, keys: readonly string[]): unknown {
  for (const record of [submission, fallback]) {
    const key = keys.find((name) => hasOwnValue(record, name))
    if (key !== undefined) return (record as UnknownRecord)[key]
  }
  return undefined
}

/** A record together with the snapshot that it wraps. */
export function unwrapSubmission(candidate: unknown, nestedKeys: readonly string[]): UnknownRecord | undefined {
  if (!isRecord(candidate)) return undefined
  const nested = nestedKeys.map((key) => candidate[key]).find(isRecord)
  return nested ? { ...candidate, ...nested } : candidate
}

export function hasMatchingVersionId(snapshot: UnknownRecord, versionId: unknown): boolean {
  const [expected, found] = [readText(versionId), readText(snapshot.versionId) || readText(snapshot.agentVersionId)]
  return !expected || !found || expected === found
}

/** Larger for a later revision. */
export function revisionSortValue({ id, revisionId, createTime, updateTime }: UnknownRecord): number {
  const text = readText(id) || readText(revisionId)
  return text && Number.isFinite(Number(text))
    ? Number(text)
    : resolveDateTimestamp(createTime) || resolveDateTimestamp(updateTime)
}

// ---- single fields

/** The first that is there, also when it is empty; the last one when none is. */
export const firstSet = (...values: unknown[]): unknown => values.find((value) => value != null) ?? values.at(-1)
/** The first that says something: neither 0 nor false nor empty; the last one when none does. */
export const firstFilled = (...values: unknown[]): unknown => values.find(Boolean) ?? values.at(-1)
/** Text, where 0 stands for nothing, as it does in most fields of the market. */
export const readFilledText = (value: unknown): string => (value ? readText(value) : '')

export function normalizePageNumber(value: unknown, fallback = 1): number {
  const number = readNumber(value)
  return number > 0 ? Math.floor(number) : fallback
}

export const splitTags = (tags: unknown): string[] =>
  (Array.isArray(tags) ? tags : readText(tags).split(',')).map(readText).filter(Boolean)

export function toFiniteNumberOrNull(value: unknown): number | null {
  const text = readText(value)
  return text && Number.isFinite(Number(text)) ? Number(text) : null
}

// ---- prices

export const POINTS_PRICE = 1
export const CASH_PRICE = 2

/** Points, unless the record names another kind. */
export const readPriceType = (value: unknown): number => readNumber(value) || POINTS_PRICE

/** In points or in yuan. A field that is there but empty names no price. */
export function resolveAgentMarketPrice({ priceType, price, priceAmountCent, pricePoints }: UnknownRecord): number {
  const type = readPriceType(priceType)
  const cents = type === CASH_PRICE ? toFiniteNumberOrNull(priceAmountCent) : null
  if (cents !== null) return cents / 100
  return (type === POINTS_PRICE ? toFiniteNumberOrNull(pricePoints) : null) ?? readNumber(price)
}
