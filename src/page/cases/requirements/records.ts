/** Requirements: jobs that users post for a reward. The service calls them demands. */
import {
  isRecord,
  readExactId,
  readFirstText,
  readList,
  readNumber,
  readRecord,
  readText,
  type UnknownRecord,
} from '#shared/values.ts'
import { firstSet, formatDateDisplay, readMarketDay } from '../../market/recordUtils.ts'
import { useUserStore } from '../../session/user.ts'
import { units } from '../../text/amounts.ts'

export const DEMAND_STATUS = {
  PENDING_RESPONSE: 0,
  ONGOING: 1,
  PENDING_ACCEPTANCE: 2,
  COMPLETED: 3,
  CANCELLED: 4,
  CANCEL_COOPERATION_PENDING: 5,
  OPERATOR_OFF_SHELF: 6,
} as const

export const POINTS_REWARD = 1
export const CASH_REWARD = 2

type Tone = 'default' | 'primary' | 'success' | 'warning' | 'danger'
const STATUSES: readonly (readonly [label: string, tone: Tone])[] = [
  ['待响应', 'default'],
  ['进行中', 'primary'],
  ['待验收', 'warning'],
  ['已完成', 'success'],
  ['已取消', 'danger'],
  ['取消合作待确认', 'warning'],
  ['运营下架', 'danger'],
]
const UNKNOWN_STATUS = ['未知', 'default'] as const

/** As the service sends and takes it back: longer ids than numbers hold exactly stay digits. */
export type ServiceId = number | string

export interface Requirement {
  id: string
  demandId: ServiceId | undefined
  demandName: string
  /** Markdown. */
  demandDescription: string
  rewardType: number
  rewardTypeLabel: string
  rewardAmount: number
  /** Every digit of it: somebody is going to pay this. */
  rewardAmountDisplay: string
  isHighReward: boolean
  /** The reward as the service words it. */
  budgetText: string
  status: number
  statusLabel: string
  statusTone: Tone
  /** The publisher wants to call the work off, and the developer has not agreed yet. */
  isCancelPending: boolean
  publisherUserId: ServiceId | undefined
  publisherName: string
  publisherAvatar: string
  publisherPhone: string
  /** The developer who does the work. */
  winnerUserId: ServiceId | undefined
  isPublisher: boolean
  /** The user is the developer. */
  isMine: boolean
  createDate: string
  relativeTime: string
  showAcceptanceCountdown: boolean
  acceptanceCountdownText: string
  displayTag: string
  responseCount: number
  viewCount: number
}

export interface Responder {
  id: string
  userId: ServiceId | undefined
  name: string
  avatar: string
  phone: string
}
export interface RequirementDetail extends Requirement {
  responders: Responder[]
}

const numberOr = (value: unknown, fallback: number): number => (value == null ? fallback : readNumber(value))

/** The service can word a cancellation that waits for the developer before its status code says so. */
function isDemandCancelCooperationPending(entry: UnknownRecord): boolean {
  const text = readFirstText(entry.statusDesc, entry.statusLabel, entry.demandStatusDesc, entry.demandStatusLabel)
  return readNumber(entry.status) === DEMAND_STATUS.CANCEL_COOPERATION_PENDING || /取消.*待确认|待确认取消/s.test(text)
}

function isCurrentUser(id: ServiceId | undefined): boolean {
  const userId = readText(useUserStore().userId)
  return userId !== '' && userId === readText(id)
}

export function normalizeDemandMarketEntry(value: unknown, index = 0): Requirement {
  const entry = readRecord(value)
  const demandId = readExactId(firstSet(entry.demandId, entry.id))
  const status = readNumber(entry.status)
  const isCancelPending = isDemandCancelCooperationPending(entry)
  const [statusLabel, statusTone] =
    STATUSES[isCancelPending ? DEMAND_STATUS.CANCEL_COOPERATION_PENDING : status] ?? UNKNOWN_STATUS
  const rewardType = numberOr(entry.rewardType, POINTS_REWARD)
  const rewardAmount = readNumber(entry.rewardAmount)
  const [publisherUserId, winnerUserId] = [readExactId(entry.publisherUserId), readExactId(entry.winnerUserId)]
  return {
    id: `demand-${demandId ?? index + 1}`,
    demandId,
    demandName: readText(entry.demandName) || `需求 ${index + 1}`,
    demandDescription: readFirstText(entry.demandDescription, entry.demandIdea),
    rewardType,
    rewardTypeLabel: rewardType === CASH_REWARD ? '元' : '积分',
    rewardAmount,
    rewardAmountDisplay: units(rewardAmount),
    isHighReward:
      (rewardType === POINTS_REWARD && rewardAmount > 100_000) || (rewardType === CASH_REWARD && rewardAmount > 100),
    budgetText: readText(entry.budgetText),
    status,
    statusLabel,
    statusTone,
    isCancelPending,
    publisherUserId,
    publisherName: readFirstText(entry.publisherNickname, entry.publisherUsername),
    publisherAvatar: readText(entry.publisherAvatar),
    publisherPhone: readText(entry.publisherPhone),
    winnerUserId,
    isPublisher: isCurrentUser(publisherUserId),
    isMine: isCurrentUser(winnerUserId),
    createDate: formatDateDisplay(entry.createTime),
    relativeTime: readText(entry.relativeTime),
    showAcceptanceCountdown: status === DEMAND_STATUS.PENDING_ACCEPTANCE,
    acceptanceCountdownText: `剩余${resolveDemandAcceptanceRemainingDays(entry.lastAcceptTime)}天`,
    displayTag: readText(entry.displayTag),
    responseCount: readNumber(entry.responseCount),
    viewCount: readNumber(entry.viewCount),
  }
}

/** The service's detail wraps the entry, or is the entry itself. */
export function normalizeDemandMarketDetail(value: unknown): RequirementDetail {
  const answer = readRecord(value)
  const entry = isRecord(answer.demand) ? answer.demand : answer
  const publisher = {
    publisherAvatar: answer.publisherAvatar ?? entry.publisherAvatar,
    publisherNickname: answer.publisherNickname ?? entry.publisherNickname,
  }
  const responders = readList(answer.responders)
    .map(readRecord)
    .map((person, at) => {
      const userId = readExactId(person.userId)
      return {
        id: `responder-${userId ?? at + 1}`,
        userId,
        name: readFirstText(person.nickname, person.username),
        avatar: readText(person.avatar),
        phone: readText(person.phone),
      }
    })
  return { ...normalizeDemandMarketEntry({ ...entry, ...publisher }), responders }
}

/** Days in Beijing, where the service counts them, until the work counts as accepted: 8 on the day on which it was handed in. */
export function resolveDemandAcceptanceRemainingDays(lastAcceptTime: unknown): number {
  const [handedIn, today] = [readMarketDay(lastAcceptTime), readMarketDay(Date.now())]
  return handedIn && today ? Math.max(0, 8 - (Date.parse(today) - Date.parse(handedIn)) / 86_400_000) : 0
}

// ---- what can be done

export type RequirementAction =
  | 'edit'
  | 'cancel'
  | 'requestCancelCooperation'
  | 'approveCancelCooperation'
  | 'rejectCancelCooperation'
  | 'auditPass'
  | 'auditReject'
  | 'submitAcceptance'
  | 'respond'
  | 'assignDeveloper'
export interface ActionButton {
  text: string
  /** For dense cards and the detail, which has said already what it is about. */ label: string
  action: RequirementAction
  tone: 'primary' | 'success' | 'danger'
}

const button = (text: string, label: string, action: RequirementAction, tone: ActionButton['tone']): ActionButton => ({
  text,
  label,
  action,
  tone,
})
const PUBLISHER_BUTTONS: Readonly<Record<number, ActionButton[]>> = {
  [DEMAND_STATUS.PENDING_RESPONSE]: [
    button('编辑需求', '编辑', 'edit', 'primary'),
    button('取消发布', '取消', 'cancel', 'danger'),
  ],
  [DEMAND_STATUS.ONGOING]: [button('取消订单', '取消', 'requestCancelCooperation', 'danger')],
  [DEMAND_STATUS.PENDING_ACCEPTANCE]: [
    button('通过', '通过', 'auditPass', 'success'),
    button('驳回', '驳回', 'auditReject', 'danger'),
  ],
}
const AGREE_OR_REFUSE = [
  button('同意取消', '同意', 'approveCancelCooperation', 'success'),
  button('驳回', '驳回', 'rejectCancelCooperation', 'danger'),
]

/** The buttons of the user's own role; undefined for somebody who has none in it. */
function resolveOwnButtons({ isPublisher, isMine, status, isCancelPending }: Requirement): ActionButton[] | undefined {
  if (isPublisher) return isCancelPending ? [] : (PUBLISHER_BUTTONS[status] ?? [])
  if (!isMine) return undefined
  if (isCancelPending) return AGREE_OR_REFUSE
  return status === DEMAND_STATUS.ONGOING ? [button('发起验收', '验收', 'submitAcceptance', 'primary')] : []
}

/** On the market's cards and in the detail. */
export const resolveDemandActionButtons = (item: Requirement): ActionButton[] =>
  resolveOwnButtons(item) ??
  (item.status === DEMAND_STATUS.PENDING_RESPONSE ? [button('沟通', '沟通', 'respond', 'primary')] : [])

/** In the chat with somebody who has responded: only there a developer is named. */
export const resolveDemandChatActionButtons = (item: Requirement): ActionButton[] =>
  item.isPublisher && item.status === DEMAND_STATUS.PENDING_RESPONSE && !item.isCancelPending
    ? [button('指定为开发者', '指定', 'assignDeveloper', 'primary')]
    : (resolveOwnButtons(item) ?? [])
