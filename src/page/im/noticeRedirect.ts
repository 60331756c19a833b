import { isRecord, parseExactJson, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { createSlice } from '../look/slice.ts'

/** Where an official notice leads. */
export type NoticeRedirect =
  | { target: 'creatorCenter' }
  | { target: 'agentDetail'; agentId: string }
  | { target: 'caseDetail'; caseId: string }
  | { target: 'route'; path: string }
  | { target: 'external'; url: string }

export type NoticeActionResult =
  | { handled: true; target: string }
  | {
      handled: false
      target: string
      reason: 'missing-redirect' | 'unsupported-target' | 'invalid-params' | 'action-failed'
      error?: unknown
    }

export interface OfficialNoticeActions {
  /** `notify: false` leaves it to the caller to tell the user what went wrong. */
  openNotice(notice: unknown, options?: { notify?: boolean }): Promise<NoticeActionResult>
  openRedirect(redirect: NoticeRedirect, options?: { notify?: boolean }): Promise<NoticeActionResult>
}
export const officialNoticeActionsSlice = createSlice<OfficialNoticeActions>('official notice actions')

/** The service's older answers name their fields in another way. */
const firstKnown = (record: UnknownRecord, ...names: string[]) =>
  readAnyText(names.map((name) => record[name]).find((value) => value != null))
const readAnyText = (value: unknown) => (typeof value === 'number' ? String(value) : readText(value))

export function resolveNoticeRedirectParams(notice: unknown): UnknownRecord | undefined {
  const { redirectParams, redirect_params: older } = readRecord(notice)
  let params = redirectParams || older
  if (typeof params === 'string') {
    try {
      params = parseExactJson(params)
    } catch {
      return undefined
    }
  }
  return isRecord(params) && Object.keys(params).length > 0 ? params : undefined
}
export const hasStructuredNoticeRedirect = (notice: unknown): boolean =>
  resolveNoticeRedirectParams(notice) !== undefined

const toAgent = (agentId: string): NoticeRedirect | undefined =>
  agentId ? { target: 'agentDetail', agentId } : undefined
const toCase = (caseId: string): NoticeRedirect | undefined => (caseId ? { target: 'caseDetail', caseId } : undefined)

/** Structured parameters alone decide where there are some; else the kind of notice and its page link do. */
export function resolveOfficialNoticeRedirect(notice: unknown): NoticeRedirect | undefined {
  const params = resolveNoticeRedirectParams(notice)
  if (params) return resolveStructured(params)
  const record = readRecord(notice)
  const page = firstKnown(record, 'redirectPage', 'redirect_page', 'agentId', 'agentMarketId', 'marketAgentId')
  const type = Number(record.noticeType ?? record.notice_type ?? 0)
  if (type === 1) return { target: 'creatorCenter' }
  if ((type === 2 || type === 10) && page) return toAgent(page)
  if (type === 11 || type === 12) {
    return toCase(
      firstKnown(record, 'caseId', 'case_id', 'marketCaseId', 'market_case_id', 'targetId', 'target_id') ||
        extractCaseIdFromNoticePage(page),
    )
  }
  if (/^https?:\/\//i.test(page)) return { target: 'external', url: page }
  return page.startsWith('/') ? { target: 'route', path: page } : undefined
}

function resolveStructured(params: UnknownRecord): NoticeRedirect | undefined {
  const target = readText(params.target)
  if (target.startsWith('/')) return { target: 'route', path: target }
  if (target === 'creatorCenter') return { target }
  if (target === 'agentDetail') return toAgent(firstKnown(params, 'agentId', 'agent_id'))
  return target === 'caseDetail' ? toCase(firstKnown(params, 'caseId', 'case_id')) : undefined
}

/** From the query of an address, of a half address, or the bare id. */
function extractCaseIdFromNoticePage(page: string): string {
  for (const query of [URL.parse(page, 'https://page.invalid')?.search, page.slice(page.indexOf('?') + 1)]) {
    const values = new URLSearchParams(query)
    const found = ['caseId', 'case_id', 'marketCaseId', 'market_case_id']
      .map((name) => values.get(name)?.trim())
      .find(Boolean)
    if (found) return found
  }
  return /[/?#=&]/.test(page) ? '' : page
}
