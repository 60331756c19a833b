/** How the creator centre's tables tell what the service says. */
import { readText } from '#shared/values.ts'
import { formatBeijingDateTime } from '../text/times.ts'

/** "2026-05-01 08:30"; what is no time stays as it came. */
export const showTime = (value: unknown): string => formatBeijingDateTime(value) || readText(value)
export const orNone = (value: unknown): string => readText(value) || '--'
