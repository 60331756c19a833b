/** How those who show official notices hear of news, and of what somebody else has read. */
import { readText, type UnknownRecord } from '#shared/values.ts'
import { listen } from '../../look/listen.ts'

export type NoticeStateChange = { source: 'runtime' | 'im' } & (
  | { reason: 'read'; noticeId: string }
  /** Notices of these levels were read at once. */
  | { reason: 'read-all' | 'read-light-on-open'; readLevels: number[]; readCount: number }
  | { reason: 'sync' }
)

declare global {
  interface WindowEventMap {
    /** A push carries the notice beside its `eventType`. */
    'quelvar:official-notice-system-event': CustomEvent<UnknownRecord>
    'quelvar:official-notice-state-changed': CustomEvent<NoticeStateChange>
  }
}

export const OFFICIAL_NOTICE_PUSH = 'OFFICIAL_NOTICE_PUSH'
export const OFFICIAL_NOTICE_CHANGED = 'OFFICIAL_NOTICE_CHANGED'
export const isOfficialNoticeEvent = ({ eventType }: UnknownRecord): boolean =>
  [OFFICIAL_NOTICE_PUSH, OFFICIAL_NOTICE_CHANGED].includes(readText(eventType))

export const dispatchOfficialNoticeSystemEvent = (detail: UnknownRecord) =>
  window.dispatchEvent(new CustomEvent('quelvar:official-notice-system-event', { detail }))
export const dispatchOfficialNoticeStateChanged = (detail: NoticeStateChange) =>
  window.dispatchEvent(new CustomEvent('quelvar:official-notice-state-changed', { detail }))

/** Whoever reads notices hears only of what the other one has read. */
export const onOfficialNoticeStateChanged = (
  own: NoticeStateChange['source'],
  hear: (change: NoticeStateChange) => void,
) =>
  listen(window, 'quelvar:official-notice-state-changed', ({ detail }) => {
    if (detail.source !== own) hear(detail)
  })
