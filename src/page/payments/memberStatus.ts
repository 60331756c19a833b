import { isRecord, readList, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { parseBeijingTime } from '../text/times.ts'

/** What the service says of a membership, and how screens tell it. */

const isMissing = (value: unknown) => value == null || value === ''

function nonNegativeInteger(value: unknown, fallback = 0): number {
  const count = isMissing(value) ? Number.NaN : Number(value)
  return Number.isSafeInteger(count) && count >= 0 ? count : fallback
}
function optionalNonNegativeNumber(value: unknown): number | undefined {
  const amount = isMissing(value) ? Number.NaN : Number(value)
  return Number.isFinite(amount) && amount >= 0 ? amount : undefined
}
const readAnyText = (value: unknown) => (isMissing(value) ? '' : String(value).trim())

/** How growth is earned; status and catalogue both tell it. */
const readGrowthRules = (data: UnknownRecord) => ({
  growthSource: readAnyText(data.growthSource),
  rechargeGrowthRatio: optionalNonNegativeNumber(data.rechargeGrowthRatio),
  rechargeGrowthPerYuan: optionalNonNegativeNumber(data.rechargeGrowthPerYuan),
  checkinThreshold: optionalNonNegativeNumber(data.checkinThreshold),
  checkinGrowthPerDay: nonNegativeInteger(data.checkinGrowthPerDay),
  checkinGrowthCap: nonNegativeInteger(data.checkinGrowthCap),
})

export interface TrialPeriod {
  level: number
  startAt?: string
  endAt?: string
  campaignName?: string
  [field: string]: unknown
}

const readTrials = (trials: unknown): TrialPeriod[] =>
  readList(trials)
    .filter(isRecord)
    .filter((trial): trial is TrialPeriod => Number.isInteger(trial.level) && Number(trial.level) > 0)
    .sort((one, other) => (parseBeijingTime(one.startAt) || 0) - (parseBeijingTime(other.startAt) || 0))

export type MemberStatus = ReturnType<typeof normalizeMemberStatus>
export function normalizeMemberStatus(payload: unknown) {
  const data = readRecord(payload)
  const level = nonNegativeInteger(data.level) || 1
  const nextLevel = optionalNonNegativeNumber(data.nextLevel)
  return {
    ...readGrowthRules(data),
    enabled: data.enabled === true,
    level,
    levelName: readAnyText(data.levelName) || `会员 ${level} 级`,
    /** The level in force, a trial included. */
    effectiveLevel: nonNegativeInteger(data.effectiveLevel) || level,
    effectiveLevelName: readAnyText(data.effectiveLevelName),
    trialEffective: data.trialEffective === true,
    trialBenefits: readTrials(data.trialBenefits),
    badgeText: readAnyText(data.badgeText),
    growthTotal: nonNegativeInteger(data.growthTotal),
    growthRecharge: nonNegativeInteger(data.growthRecharge),
    growthCheckin: nonNegativeInteger(data.growthCheckin),
    checkinDays: nonNegativeInteger(data.checkinDays),
    checkedInToday: data.checkedInToday === true,
    dayConsumed: optionalNonNegativeNumber(data.dayConsumed),
    nextLevel: nextLevel === undefined ? undefined : Math.trunc(nextLevel),
    nextLevelName: readAnyText(data.nextLevelName),
    nextThreshold: optionalNonNegativeNumber(data.nextThreshold),
    growthToNext: optionalNonNegativeNumber(data.growthToNext),
  }
}

export type MemberLevels = ReturnType<typeof normalizeMemberLevels>
export function normalizeMemberLevels(payload: unknown) {
  const data = readRecord(payload)
  return {
    ...readGrowthRules(data),
    enabled: data.enabled === true,
    consumeGrowthRatio: optionalNonNegativeNumber(data.consumeGrowthRatio),
    levels: readList(data.levels)
      .map(readRecord)
      .map((entry) => ({
        level: nonNegativeInteger(entry.level),
        name: readText(entry.name),
        growthThreshold: nonNegativeInteger(entry.growthThreshold),
        badgeText: readText(entry.badgeText),
      }))
      .filter(({ level }) => level > 0)
      .sort((one, other) => one.level - other.level),
  }
}

export interface MemberSlide {
  level: number
  name: string
  growthThreshold: number | undefined
  badgeText: string
}

/** One card for each level; the own and the next one are there even when the catalogue lacks them. */
export function buildMemberSlides(
  status: MemberStatus | undefined,
  catalogue: MemberLevels | undefined,
): MemberSlide[] {
  if (!status?.enabled) return []
  const slides: MemberSlide[] = catalogue?.enabled ? catalogue.levels.map((entry) => ({ ...entry })) : []
  const add = (slide: MemberSlide) => {
    if (!slides.some(({ level }) => level === slide.level)) slides.push(slide)
  }
  const { level, levelName, badgeText, nextLevel, nextLevelName, nextThreshold } = status
  add({ level, name: levelName, growthThreshold: undefined, badgeText })
  if (nextLevel)
    add({
      level: nextLevel,
      name: nextLevelName || `会员 ${nextLevel} 级`,
      growthThreshold: nextThreshold,
      badgeText: '',
    })
  return slides.sort((one, other) => one.level - other.level)
}

/** Percent of the way to the next level; undefined at the top. */
export function memberGrowthProgress({ nextLevel, nextThreshold, growthTotal }: MemberStatus): number | undefined {
  return nextLevel && nextThreshold ? Math.min(100, (growthTotal / nextThreshold) * 100) : undefined
}

export const formatGrowth = (growth: unknown): string => nonNegativeInteger(growth).toLocaleString('en-US')

export function rechargeGrowthHint(perYuan: unknown): string {
  const growth = nonNegativeInteger(perYuan, -1)
  if (growth < 0) return ''
  return growth === 0 ? '购买积分暂不累计成长值' : `每实付 1 元，可获得 ${growth} 成长值`
}
