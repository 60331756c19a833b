import type { TaskArtifact } from './detailModel.ts'

const KIB = 1024

/** Long ids keep their beginning and their end. */
export function shortTaskId(id: string): string {
  const text = id.trim()
  return text.length > 16 ? `${text.slice(0, 8)}…${text.slice(-6)}` : text || '—'
}

export function formatBytes(value: unknown): string {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return ''
  if (value < KIB) return `${value} B`
  const [unit, name] = value < KIB * KIB ? [KIB, 'KB'] : [KIB * KIB, 'MB']
  const digits = value < 10 * unit ? 1 : 0
  return `${(Math.round((value / unit) * 10 ** digits) / 10 ** digits).toFixed(digits)} ${name}`
}

export const artifactMeta = ({ mimeType, type, sizeBytes }: TaskArtifact): string =>
  [mimeType?.trim() || type?.trim(), formatBytes(sizeBytes)].filter(Boolean).join(' · ') || '任务产物'

/** Whole lines, but a line without an end is cut as well. */
const LONG_TEXT_PART = /[^]{1,2000}[^\n]{0,8000}\n?/gu

/** In parts that stay as they are while the text grows: only the last one is laid out anew. */
export const splitLongText = (text: string): string[] => text.match(LONG_TEXT_PART) ?? []
