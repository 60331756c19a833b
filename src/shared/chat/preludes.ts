/** What the gateway's runtime writes into user turns, and how to get the user's own words back. */

const POST_COMPACTION_MARKERS = [
  '[post-compaction context refresh]', 'session was just compacted.', 'execute your session startup sequence now',
  'critical rules from agents.md:', '## session startup',
]
const PRE_COMPACTION_MARKERS = ['pre-compaction memory flush.', 'store durable memories now', 'reply with no_reply']
const RUNTIME_PROMPT_MARKERS = [
  'read heartbeat.md if it exists', 'heartbeat_ok', 'do not read docs/heartbeat.md', 'workspace file ', 'workspace context',
  'current time:',
]
const MEMORY_FLUSH_MARKERS = [
  'pre-compaction memory flush.', 'store durable memories', 'memory/', 'treat workspace bootstrap/reference files such as',
  'current time:',
]
const SUBAGENT_TASK_MARKERS = ['[subagent context]', '[subagent task]:', 'results auto-announce to your requester']
const ABORTED_RUN_BEGINNINGS = [
  'note: the previous agent run was aborted by the user.', 'the previous agent run was aborted by the user.',
]

const countMarkers = (text: string, markers: string[]) => markers.filter((marker) => text.includes(marker)).length

export function isCompactionText(text: string): boolean {
  return text.length < 100 && text.trim().toLowerCase() === 'compaction'
}

/** A heartbeat prompt. */
export function isInternalUserRuntimePrompt(text: string): boolean {
  const lower = text.toLowerCase()
  return lower.includes('heartbeat.md')
    && (lower.includes('workspace context') || lower.includes('workspace file '))
    && countMarkers(lower.trim(), RUNTIME_PROMPT_MARKERS) >= 3
}

export function isInternalMemoryFlushPrompt(text: string): boolean {
  const lower = text.trim().toLowerCase()
  if (lower.startsWith('pre-compaction memory flush.')) return true
  return lower.includes('memory/') && lower.includes('current time:') && countMarkers(lower, MEMORY_FLUSH_MARKERS) >= 4
}

export function isInternalSubagentTaskPrompt(text: string): boolean {
  const lower = text.toLowerCase()
  return SUBAGENT_TASK_MARKERS.every((marker) => lower.includes(marker))
}

function isAbortedRunPreludeLine(line: string): boolean {
  const lower = line.trim().toLowerCase()
  return ABORTED_RUN_BEGINNINGS.some((beginning) => lower.startsWith(beginning))
}

/** Of a turn with a refreshed context, only the last line can be the user's. */
function stripUserPostCompactionPrelude(text: string): string {
  const trimmed = text.trim()
  const lower = trimmed.toLowerCase()
  if (!POST_COMPACTION_MARKERS.some((marker) => lower.includes(marker))) return trimmed
  for (const line of trimmed.split(/\r?\n/).reverse()) {
    const words = line.trim()
    if (!words || /^system:/i.test(words)) continue
    const ownWords = words.replace(/^\[[^\]]+\]\s*/, '').trim()
    if (ownWords) return ownWords
  }
  return trimmed
}

function stripUserPreCompactionPrelude(text: string): string {
  const trimmed = text.trim()
  if (isInternalMemoryFlushPrompt(trimmed)) return ''
  const lower = trimmed.toLowerCase()
  return PRE_COMPACTION_MARKERS.every((marker) => lower.includes(marker)) ? '' : trimmed
}

const EXEC_LINE = /^system:\s*\[[^\]]+\]\s*exec\b/i
const EXEC_COMPLETED = /^system:\s*\[[^\]]+\]\s*exec completed\s*\([^)]+\)\s*::/i
// Read in two steps: one pattern for the whole prefix costs the square of an unclosed bracket's length.
const LEADING_GROUP = /^\[(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun|\d{4}-\d{2}-\d{2})([^\]]*)\]\s*/
const CLOCK = /GMT|UTC|\d{1,2}:\d{2}/
const STAMP = /\[(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun|\d{4}-\d{2}-\d{2})[^\]]*\]/g

/** Removes the time stamp that the runtime puts in front of a user's words. */
export function stripRuntimeTimestampPrefix(text: string): string {
  const group = LEADING_GROUP.exec(text)
  return group && CLOCK.test(group[1] ?? '') ? text.slice(group[0].length) : text
}

const stripLeadingMarks = (text: string) => text.replace(/^[\s,:：\-—]+/, '').trim()

/** Removes notes on finished commands and aborted runs, and every other prelude of a user turn. */
export function stripUserExecPrelude(value: string): string {
  const text = stripUserPreCompactionPrelude(stripUserPostCompactionPrelude(value))
  if (!text) return ''

  const lines = text.split(/\r?\n/).map((line) => line.trim()).filter(Boolean)
  const firstOwnLine = lines.findIndex((line) => !EXEC_LINE.test(line) && !isAbortedRunPreludeLine(line))
  if (firstOwnLine > 0) {
    const [first = '', ...rest] = lines.slice(firstOwnLine)
    const ownWords = [stripRuntimeTimestampPrefix(first), ...rest].join('\n').trim()
    if (ownWords) return ownWords
  }

  if (!EXEC_COMPLETED.test(text)) return stripRuntimeTimestampPrefix(text).trim() || text
  const stamp = [...text.slice(0, text.lastIndexOf(']') + 1).matchAll(STAMP)].at(-1)
  const afterStamp = stamp ? stripLeadingMarks(text.slice(stamp.index + stamp[0].length)) : ''
  return afterStamp || stripLeadingMarks(text.slice(text.lastIndexOf('::') + 2)) || text
}
