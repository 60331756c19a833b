import { stat } from 'node:fs/promises'
import { singleFlightByKey } from '#shared/async.ts'
import { normalizeCurrentChatPageLimit, normalizeTranscriptHistoryScanLimit } from './chatPagination.ts'
import type { ChatPageOptions } from './chatPagination.ts'
import { cachedAgentChats, recallArchivedAgentChatPage, rememberArchivedAgentChatPage } from './chatMemory.ts'
import type { ChatSnapshot } from './chatMemory.ts'
import { createEmptyTranscriptPage, readTranscriptMessagePage } from './transcripts.ts'
import type { TranscriptPage } from './transcripts.ts'

/** One page of one transcript, for a load that began with `snapshot`. */
export type TranscriptPageRequest = {
  agentId: string
  transcriptPath: string
  sessionId: string
  options: ChatPageOptions
  snapshot: ChatSnapshot
}

export const measureTranscript = (transcriptPath: string) => stat(transcriptPath).catch(() => undefined)

type Measure = { size: number; mtimeMs: number }

/** Requests with one key get the same page. */
function buildTranscriptPageCacheKey(
  { agentId, transcriptPath, options, snapshot }: TranscriptPageRequest,
  { size, mtimeMs }: Measure,
): string {
  const pageSize = normalizeCurrentChatPageLimit(options.limit)
  return JSON.stringify([
    agentId,
    transcriptPath,
    size,
    mtimeMs,
    options.cursor ?? '',
    pageSize,
    Boolean(options.ensureConversationAnchor),
    Boolean(options.longTexts),
    normalizeTranscriptHistoryScanLimit(options, pageSize),
    snapshot.revision,
  ])
}

const loadTranscriptPageSingleFlight = singleFlightByKey<TranscriptPage>()

/** Whoever asks for a page that is being read waits for that read. */
const loadPage = (
  key: string,
  { transcriptPath, sessionId, options, snapshot }: TranscriptPageRequest,
  transcriptStat: Measure,
) =>
  loadTranscriptPageSingleFlight(key, () =>
    readTranscriptMessagePage(transcriptPath, sessionId, {
      ...options,
      transcriptStat,
      shouldContinue: snapshot.isCurrent,
    }),
  )

/** Empty without a transcript. `force` reads although the file is the same as some seconds ago. */
export async function readCurrentAgentTranscriptPage(
  request: TranscriptPageRequest,
  force: boolean,
): Promise<TranscriptPage> {
  const { agentId, transcriptPath, snapshot } = request
  const measure = transcriptPath ? await measureTranscript(transcriptPath) : undefined
  if (!measure) return createEmptyTranscriptPage()
  const key = buildTranscriptPageCacheKey(request, measure)
  const known = force ? undefined : cachedAgentChats.get(agentId)
  if (known?.key === key) return known.page
  const page = await loadPage(key, request, measure)
  if (snapshot.isCurrent()) cachedAgentChats.set(agentId, { key, page })
  return page
}

/** Nothing when the file is gone. */
export async function readArchivedAgentTranscriptPage(
  request: TranscriptPageRequest,
): Promise<TranscriptPage | undefined> {
  const { agentId, transcriptPath, snapshot } = request
  const measure = await measureTranscript(transcriptPath)
  if (!measure) return undefined
  const key = buildTranscriptPageCacheKey(request, measure)
  const page = recallArchivedAgentChatPage(transcriptPath, key) ?? (await loadPage(key, request, measure))
  if (snapshot.isCurrent()) rememberArchivedAgentChatPage(agentId, transcriptPath, key, page)
  return page
}
