import { readTranscriptMessagePage } from '../../src/host/chat/transcripts.ts'

/** A program of its own, so that its memory is that of the reading alone: goes from the end of a transcript to its start. */
const started = performance.now()
let messages = 0
for (let cursor: string | undefined; cursor !== '';) {
  const page = await readTranscriptMessagePage(process.env.TRANSCRIPT!, 's', {
    cursor: cursor ?? '',
    limit: 100,
    ensureConversationAnchor: true,
  })
  messages += page.messages.length
  cursor = page.currentNextCursor
}
process.send!({
  messages,
  memory: Math.round(process.resourceUsage().maxRSS / 1024),
  seconds: Math.round((performance.now() - started) / 1000),
})
