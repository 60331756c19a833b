/** What the maker's service tells one user: reviews, payouts, complaints, news. */
import { readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { parseBeijingTime, readBeijingFields } from '../../text/times.ts'
import { resolveNoticeRedirectParams } from '../noticeRedirect.ts'

/** 1 light, 2 medium, 3 heavy: how it is shown, and whether it may be read together with others. */
export type NoticeLevel = 1 | 2 | 3
export type NoticeAlertStyle = 'info' | 'warning' | 'error'

export interface OfficialNotice extends UnknownRecord {
  id: string
  noticeType: number
  noticeTitle: string
  /** Rich text, not cleaned yet, or plain text. */
  noticeContent: string
  redirectParams?: UnknownRecord | undefined
  readStatus: 0 | 1
  /** Milliseconds, or a time of the service. */
  createTime: unknown
  messageLevel: NoticeLevel
  alertStyle: NoticeAlertStyle
}

interface NoticeType {
  label: string
  icon: string
  level: NoticeLevel
  style: NoticeAlertStyle
}
const type = (label: string, icon: string, level: NoticeLevel, style: NoticeAlertStyle = 'info'): NoticeType => ({
  label,
  icon,
  level,
  style,
})
const NOTICE_TYPE_CONFIG: Record<number, NoticeType> = {
  1: type('审核通知', 'done', 2),
  2: type('发布上线', 'bell', 1),
  3: type('提现到账', 'money', 3),
  4: type('投诉处理', 'warn', 3, 'warning'),
  5: type('需求验收', 'done', 2),
  6: type('系统公告', 'bell', 2),
  10: type('徽章与评价', 'bell', 1),
  11: type('案例审核', 'done', 2),
  12: type('案例互动', 'bell', 1),
  13: type('需求下架', 'warn', 2, 'warning'),
}
const OTHER_TYPE = type('系统通知', 'bell', 1)
export const describeNoticeType = (noticeType: number): NoticeType => NOTICE_TYPE_CONFIG[noticeType] ?? OTHER_TYPE

const readLevel = (value: unknown): NoticeLevel | undefined =>
  ([1, 2, 3] as const).find((level) => level === readNumber(value))
const readStyle = (value: unknown): NoticeAlertStyle | undefined =>
  (['info', 'warning', 'error'] as const).find((style) => style === readText(value).toLowerCase())

/** A record of the service, whose older answers write its names in another way. What is normalized stays as it is. */
export function normalizeOfficialNotice(value: unknown): OfficialNotice {
  const record = readRecord(value)
  const noticeType = readNumber(record.noticeType ?? record.notice_type)
  const { level, style } = describeNoticeType(noticeType)
  return {
    ...record,
    id: readText(record.id ?? record.noticeId ?? record.notice_id),
    noticeType,
    noticeTitle: readText(record.noticeTitle ?? record.notice_title),
    noticeContent: readText(record.noticeContent ?? record.notice_content),
    redirectPage: record.redirectPage ?? record.redirect_page,
    redirectParams: resolveNoticeRedirectParams(record),
    readStatus: readNumber(record.readStatus ?? record.read_status) === 1 ? 1 : 0,
    createTime: record.createTime ?? record.create_time ?? Date.now(),
    messageLevel: readLevel(record.messageLevel ?? record.message_level) ?? level,
    alertStyle: readStyle(record.alertStyle ?? record.alert_style) ?? style,
  }
}

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

/** "刚刚", "5分钟前", and from three days on the date. What is no time is shown as it came. */
export function formatNoticeTime(time: unknown, now = Date.now()): string {
  if (!time) return ''
  const instant = typeof time === 'number' ? time : parseBeijingTime(time)
  if (Number.isNaN(instant)) return readText(time)
  const past = now - instant
  if (past < MINUTE_MS) return '刚刚'
  if (past < HOUR_MS) return `${Math.floor(past / MINUTE_MS)}分钟前`
  if (past < DAY_MS) return `${Math.floor(past / HOUR_MS)}小时前`
  if (past < 3 * DAY_MS) return `${Math.floor(past / DAY_MS)}天前`
  const { year, month, day } = readBeijingFields(instant)
  return `${year}-${month}-${day}`
}
