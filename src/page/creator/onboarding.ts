/** What the service says of a creator, and what that means on their pages. */
import { isRecord, readFirstText, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { normalizeAuditStatus } from '../market/recordUtils.ts'

/** The permission to the platform that pays creators. Codes that nobody knows are treated like `unavailable`. */
export const PAYROLL = { unavailable: -1, open: 0, inReview: 1, approved: 2, rejected: 3 } as const

export interface CreatorPayrollAuth {
  authStatus: number
  authorized: boolean
  withdrawClickable: boolean
  qrcodeUrl: string
  rejectReason: string
  statusHint: string
}

export interface CreatorOnboardingRecord extends UnknownRecord {
  realnameVerified: boolean
  /** 1: name, number and phone are still to be told. 0: everything has been. */
  currentStep: 0 | 1
  payrollAuthStatus: number
  payrollAuthorized: boolean
  payrollWithdrawClickable: boolean
  payrollQrcodeUrl: string | null
  payrollRejectReason: string | null
  payrollStatusHint: string
}

const YES = ['true', '1', 'yes', 'y', 'success']
const NO = ['false', '0', 'no', 'n', 'none', 'failed']

export function normalizeCreatorBoolean(value: unknown, fallback = false): boolean {
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return value === 1
  const word = readText(value).toLowerCase()
  return YES.includes(word) || (!NO.includes(word) && fallback)
}

export const normalizeCreatorAuditStatus = (value: unknown): number =>
  normalizeAuditStatus(value) ?? PAYROLL.unavailable

export function normalizeCreatorOnboardingRecord(answer: unknown): CreatorOnboardingRecord | null {
  if (!isRecord(answer)) return null
  // A field that is there decides, also when it is null.
  const realnameVerified = Object.hasOwn(answer, 'realnameVerified')
    ? normalizeCreatorBoolean(answer.realnameVerified)
    : normalizeCreatorAuditStatus(answer.auditStatus) === 1
  const step = readText(answer.currentStep) && Number(answer.currentStep)
  const payrollAuthStatus = normalizeCreatorAuditStatus(answer.payrollAuthStatus)
  return {
    ...answer,
    realnameVerified,
    currentStep: step === 0 || step === 1 ? step : realnameVerified ? 0 : 1,
    payrollAuthStatus,
    payrollAuthorized: normalizeCreatorBoolean(answer.payrollAuthorized, payrollAuthStatus === PAYROLL.approved),
    payrollWithdrawClickable: normalizeCreatorBoolean(answer.payrollWithdrawClickable),
    payrollQrcodeUrl: readText(answer.payrollQrcodeUrl) || null,
    payrollRejectReason: readText(answer.payrollRejectReason) || null,
    payrollStatusHint: readText(answer.payrollStatusHint),
  }
}

export const isCreatorOnboardingComplete = (record: CreatorOnboardingRecord | null | undefined): boolean =>
  record?.currentStep === 0

/** The payroll platform's news, laid over what was known. What it leaves out is unknown again. */
export function applyPayrollAuth(record: CreatorOnboardingRecord, status: UnknownRecord): CreatorOnboardingRecord {
  const { authStatus, authorized, withdrawClickable, qrcodeUrl, rejectReason, statusHint } = status
  return normalizeCreatorOnboardingRecord({
    ...record,
    payrollAuthStatus: authStatus,
    payrollAuthorized: authorized,
    payrollWithdrawClickable: withdrawClickable,
    payrollQrcodeUrl: qrcodeUrl,
    payrollRejectReason: rejectReason,
    payrollStatusHint: statusHint,
  })!
}

export const readPayrollAuth = (record: CreatorOnboardingRecord | null | undefined): CreatorPayrollAuth => ({
  authStatus: record?.payrollAuthStatus ?? PAYROLL.unavailable,
  authorized: record?.payrollAuthorized ?? false,
  withdrawClickable: record?.payrollWithdrawClickable ?? false,
  qrcodeUrl: record?.payrollQrcodeUrl ?? '',
  rejectReason: record?.payrollRejectReason ?? '',
  statusHint: record?.payrollStatusHint ?? '',
})

export interface CreatorAccessState {
  currentStep: 0 | 1
  prefillRealName: string
  prefillIdNo: string
  prefillPhone: string
}

export const buildCreatorAccessState = (
  record: CreatorOnboardingRecord | null | undefined,
  phone: string,
): CreatorAccessState => ({
  currentStep: record?.currentStep ?? 1,
  prefillRealName: readText(
    isRecord(record?.realnameInfo) ? readRecord(record.realnameInfo).realName : record?.realName,
  ),
  prefillIdNo: readText(record?.idNo),
  prefillPhone: readFirstText(record?.phone, phone),
})

export interface CreatorOverview {
  badge: string
  subtitle: string
}

export function describeCreator(record: CreatorOnboardingRecord | null | undefined): CreatorOverview {
  if (!record)
    return { badge: '未认证创作者', subtitle: '完成一次实名认证，即可解锁人民币定价、收益展示和完整创作者权益。' }
  return isCreatorOnboardingComplete(record)
    ? { badge: '创作者认证已通过', subtitle: '统一管理你的智能体、审核结果、交易流水与收益表现，持续优化作品转化。' }
    : {
        badge: '待实名认证',
        subtitle: readText(record.currentStepHint) || '完成一次实名认证，即可开启完整创作者权益。',
      }
}
