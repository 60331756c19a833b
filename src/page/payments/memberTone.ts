import { readList, readRecord } from '#shared/values.ts'

/** Lowest to highest; `--q-tier-…` are their colours. */
const MEMBER_TONES = ['bronze', 'silver', 'gold', 'platinum', 'black'] as const
export type MemberTone = (typeof MEMBER_TONES)[number]

export const MEMBER_TONE_NAMES: Readonly<Record<MemberTone, string>> = {
  bronze: '青铜',
  silver: '白银',
  gold: '黄金',
  platinum: '铂金',
  black: '钻石',
}

/** The service may name its levels as it likes: of five, each has its tone; of any other number, the level's place among them decides. */
export function memberVisualTone(level: number, tiers: unknown): MemberTone {
  const listed = readList(tiers)
    .map((tier) => Number(readRecord(tier).level))
    .filter((known) => Number.isSafeInteger(known) && known > 0)
  const levels = [...new Set([...listed, level])].sort((one, other) => one - other)
  const place = levels.indexOf(level)
  if (levels.length === 5) return MEMBER_TONES[place]!
  if (Number.isInteger(level) && level >= 1 && level <= 5) return MEMBER_TONES[level - 1]!
  return MEMBER_TONES[levels.length < 2 ? 0 : Math.round((place / (levels.length - 1)) * 4)]!
}
