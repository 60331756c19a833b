import { readNumber, readRecord } from '#shared/values.ts'
import { noteSession, useAct } from '../../look/act.ts'
import { toast } from '../../look/toast.ts'
import { checkIn } from '../../service/account.ts'
import { emitBenefitCenterStateChanged, markCheckedInToday } from '../../session/dayMarks.ts'
import type { PointsDisplay } from '../../session/slices.ts'
import { useUserStore } from '../../session/user.ts'
import { formatVideoRewardPoints } from '../rewards/tasks.ts'

export interface CheckInOutcome {
  isCheckedIn: boolean
  /** What this check-in earned; 0 when there was nothing to earn any more. */
  points: number
  expireAt: unknown
}

const POINTS = [
  'points',
  'earnedPoints',
  'rewardPoints',
  'deltaPoints',
  'gainedPoints',
  'addedPoints',
  'addPoints',
  'amount',
]
const EXPIRIES = ['rewardExpireAt', 'expireAt', 'rewardExpiresAt', 'expiresAt']
const isFilled = (value: unknown) => value != null && String(value).trim() !== ''

export function readCheckInReply(value: unknown): CheckInOutcome {
  const reply = readRecord(value)
  const points = POINTS.map((name) => reply[name]).find((found) => isFilled(found) && Number.isFinite(Number(found)))
  return {
    isCheckedIn: Boolean(reply.checkedInToday),
    points: reply.rewardGranted ? Math.max(0, readNumber(points)) : 0,
    expireAt: EXPIRIES.map((name) => reply[name]).find(isFilled),
  }
}

export type CheckIn = ReturnType<typeof useCheckIn>

/**
 * Today's check-in. The benefit centre may close and open again while it runs: there is one request at a time, and what it
 * earned reaches the balance exactly once, seen or unseen.
 */
export function useCheckIn({ refreshRewardBalance }: Pick<PointsDisplay, 'refreshRewardBalance'>) {
  const user = useUserStore()
  let show: ((outcome: CheckInOutcome) => void) | undefined
  let pointsUnderWay = 0

  function land(): void {
    if (pointsUnderWay > 0) void refreshRewardBalance()
    pointsUnderWay = 0
  }
  /** The wheel, which is gone until tomorrow, could not tell it any more. */
  function landUnseen(): void {
    if (pointsUnderWay > 0 && user.isLoggedIn)
      toast.success(`签到成功，+${formatVideoRewardPoints(pointsUnderWay)} 积分`)
    land()
  }

  const asking = useAct('签到失败', async () => {
    const { userId } = user
    const isSameUser = noteSession()
    const outcome = readCheckInReply(await checkIn())
    if (!isSameUser()) return undefined
    if (outcome.isCheckedIn) {
      markCheckedInToday(userId)
      emitBenefitCenterStateChanged({ userId, signedIn: true })
    }
    pointsUnderWay = outcome.points
    if (show) show(outcome)
    else landUnseen()
    if (outcome.points > 0) return undefined
    // An answer that told of points may have been lost on its way, and the check-in asked for once more.
    void refreshRewardBalance()
    return outcome.isCheckedIn ? '今日已签到，明天再来转一次吧' : '签到成功'
  })

  return {
    asking,
    land,
    landUnseen,
    /** Nobody has seen them arrive yet. */
    arePointsUnderWay: () => pointsUnderWay > 0,
    /** Whoever shows how it went. Once they leave, what is still under way lands. */
    showTo(listener: (outcome: CheckInOutcome) => void): () => void {
      show = listener
      return () => {
        if (show === listener) show = undefined
        landUnseen()
      }
    },
  }
}
