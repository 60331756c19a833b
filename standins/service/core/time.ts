const BEIJING_OFFSET_MS = 8 * 3_600_000

export const DAY_MS = 86_400_000

/** The service writes its times in Beijing time and without a zone: "2026-03-14 09:30:00". */
export function beijingTime(instant = Date.now()): string {
  return new Date(instant + BEIJING_OFFSET_MS).toISOString().slice(0, 19).replace('T', ' ')
}

export const beijingDate = (instant = Date.now()): string => beijingTime(instant).slice(0, 10)

/** The instant at which a Beijing date ("2026-03-14") begins; NaN for any other text. */
export const startOfBeijingDate = (date: string): number => Date.parse(`${date}T00:00:00+08:00`)
