import { readText } from '#shared/values.ts'

const TITLES = ['新手创作者', '活跃创作者', '优质创作者', '明星创作者', '顶级创作者']

/** 1 to 5 from a number or from a text that names one ("Lv.3 优质创作者"); 0 when it names none. */
export function normalizeCreatorLevel(value: unknown): number {
  const named = typeof value === 'string' ? (/[1-5]/.exec(value)?.[0] ?? value) : value
  const level = Number(readText(named))
  return level > 0 && Number.isFinite(level) ? Math.min(Math.max(Math.trunc(level), 1), TITLES.length) : 0
}

export const describeCreatorLevel = (level: number): string => `Lv.${level} ${TITLES[level - 1]}`
