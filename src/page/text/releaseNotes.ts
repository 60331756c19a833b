import { isRecord, readFirstText, readText } from '#shared/values.ts'

function normalizeNote(item: unknown): string {
  if (!isRecord(item)) return readText(item)
  const version = readFirstText(item.version, item.versionName)
  const note = readFirstText(item.note, item.releaseNotes)
  return version && note ? `[${version}]\n${note}` : note || version
}

/** Servers send the notes of a release as one text, or as a list with one entry for each version. */
export const normalizeReleaseNotes = (value: unknown): string =>
  Array.isArray(value) ? value.map(normalizeNote).filter(Boolean).join('\n\n') : readText(value)
