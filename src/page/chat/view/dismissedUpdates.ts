/** Newer versions of hired agents that the user does not want to hear of: the version, by user and agent of the market. */
import { readRecord, readText } from '#shared/values.ts'

const STORAGE_KEY = 'brimlet-chat-market-agent-update-dismissed'

export type DismissedUpdates = Readonly<Record<string, string>>

export function readDismissedUpdates(): DismissedUpdates {
  try {
    const stored = Object.entries(readRecord(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}')))
    return Object.fromEntries(
      stored
        .map(([key, versionId]) => [key.trim(), readText(versionId)])
        .filter(([key, versionId]) => key && versionId),
    )
  } catch {
    return {}
  }
}

/** Where nothing can be stored, it holds until the client is closed. */
export function writeDismissedUpdates(dismissed: DismissedUpdates): void {
  try {
    if (Object.keys(dismissed).length > 0) localStorage.setItem(STORAGE_KEY, JSON.stringify(dismissed))
    else localStorage.removeItem(STORAGE_KEY)
  } catch {}
}
