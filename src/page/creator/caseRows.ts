/** Where the creator's own cases stand with the market, and what can be done with them. */
import { readNumber, readText } from '#shared/values.ts'
import type { MarketCase } from '../cases/caseApi.ts'
import { REJECTED_AUDIT_STATUS } from '../market/recordUtils.ts'

const ON_SHELF = 1
const IN_REVIEW = 2
const STATES = {
  onShelf: { label: '已上架', tone: 'success' },
  inReview: { label: '审核中', tone: 'warning' },
  rejected: { label: '未通过', tone: 'danger' },
  offShelf: { label: '已下架', tone: 'info' },
} as const
const KINDS: Record<number, string> = { 2: '视频', 3: '网页' }

/** Null is what the service says of a revision that nobody has looked at yet. */
const auditOf = ({ latestAuditStatus }: MarketCase): number | undefined =>
  latestAuditStatus === null || latestAuditStatus === ''
    ? 0
    : readText(latestAuditStatus) === ''
      ? undefined
      : Number(latestAuditStatus)

export function readCaseState(item: MarketCase) {
  const status = readNumber(item.status)
  const hasPendingRevision = readText(item.pendingRevisionId) !== '' && auditOf(item) === 0
  const isRejected = auditOf(item) === REJECTED_AUDIT_STATUS
  const isAuditing = status === IN_REVIEW || hasPendingRevision
  const isOnShelf = status === ON_SHELF
  return {
    ...STATES[
      hasPendingRevision
        ? 'inReview'
        : isRejected
          ? 'rejected'
          : isOnShelf
            ? 'onShelf'
            : status === IN_REVIEW
              ? 'inReview'
              : 'offShelf'
    ],
    isAuditing,
    isOnShelf,
    // Back on the shelf goes only what was approved once.
    canToggle: isOnShelf || (status === 0 && readText(item.latestRevisionId) !== ''),
    rejection: isRejected ? readText(item.latestAuditRemark) : '',
    kind: KINDS[readNumber(item.mediaType)] ?? '轮播图',
  }
}
