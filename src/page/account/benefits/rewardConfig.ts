import { DOWNLOAD_SITE } from '#shared/buildSettings.ts'
import { readRecord, readText } from '#shared/values.ts'
import { parseBeijingTime, readBeijingFields } from '../../text/times.ts'

/** What the service pays for invitations and check-ins, and how the benefit centre tells it. */

const readDays = (value: unknown): number => Math.max(0, Number.parseInt(readText(value), 10) || 0)

export type RewardConfig = ReturnType<typeof readRewardConfig>
export function readRewardConfig(value: unknown) {
  const {
    inviteRewardText,
    inviteeRewardEnabled,
    inviteeRewardText,
    checkInRewardOptions,
    registerRewardExpireDays,
    checkInRewardExpireDays,
  } = readRecord(value)
  return {
    inviterReward: readText(inviteRewardText),
    inviteeReward: inviteeRewardEnabled === false ? '' : readText(inviteeRewardText),
    prizes: checkInRewardOptions,
    registerDays: readDays(registerRewardExpireDays),
    checkInDays: readDays(checkInRewardExpireDays),
  }
}

export function describeInvitation(config: RewardConfig | undefined, isPending: boolean): string {
  if (isPending) return '正在同步活动奖励配置。'
  const rewards = [
    ['邀请人奖励', config?.inviterReward],
    ['被邀请人奖励', config?.inviteeReward],
  ].filter(([, reward]) => reward)
  return rewards.length > 0
    ? `邀请好友注册，${rewards.map((reward) => reward.join('：')).join('；')}。`
    : '邀请好友注册，奖励以活动规则为准。'
}

/** Leads to the download with the code already filled in. */
export function buildInvitation(code: string): string {
  const site = new URL('/', DOWNLOAD_SITE).href
  return `quelvar 下载地址：${code ? `${site}?code=${encodeURIComponent(code)}` : site}\n邀请码：${code || '暂无邀请码'}`
}

/** "3/7 09:05" in Beijing; empty for what is no time. Some answers carry it as year, month, day, hour, minute, second. */
export function formatRewardExpireTime(value: unknown): string {
  const [year, ...rest] = Array.isArray(value) && value.length > 2 ? value : []
  const [month, day, ...clock] = [...rest, 0, 0, 0].slice(0, 5).map((part) => String(part).padStart(2, '0'))
  const instant = parseBeijingTime(rest.length > 0 ? `${year}-${month}-${day}T${clock.join(':')}` : value)
  if (Number.isNaN(instant)) return ''
  const shown = readBeijingFields(instant)
  return `${Number(shown.month)}/${Number(shown.day)} ${shown.hour}:${shown.minute}`
}

export function describeValidity(days: number, expireAt: unknown): string {
  if (days > 0) return `积分 ${days} 日有效`
  const time = formatRewardExpireTime(expireAt)
  return time ? `积分有效期至 ${time}` : '积分有效期以活动规则为准'
}
