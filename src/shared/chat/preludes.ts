/** What the gateway's runtime writes into user turns, and how to get the user's own words back. */
import { trimBlankLines } from './text.ts'

const POST_COMPACTION_MARKERS = [
  '[post-compaction context refresh]',
  'session was just compacted.',
  'execute your session startup sequence now',
  'critical rules from agents.md:',
  '## session startup',
]
/** Its others stand further down, and people's own rules for an agent begin with them. */
const POST_COMPACTION_BEGINNINGS = ['system:', ...POST_COMPACTION_MARKERS.slice(0, 2)]
const PRE_COMPACTION_MARKERS = ['pre-compaction memory flush.', 'store durable memories now', 'reply with no_reply']
const RUNTIME_PROMPT_MARKERS = [
  'read heartbeat.md if it exists',
  'heartbeat_ok',
  'do not read docs/heartbeat.md',
  'workspace file ',
  'workspace context',
  'current time:',
]
const MEMORY_FLUSH_MARKERS = [
  'pre-compaction memory flush.',
  'store durable memories',
  'memory/',
  'treat workspace bootstrap/reference files such as',
  'current time:',
]
const SUBAGENT_TASK_MARKERS = ['[subagent context]', '[subagent task]:', 'results auto-announce to your requester']
const ABORTED_RUN_BEGINNINGS = [
  'note: the previous agent run was aborted by the user.',
  'the previous agent run was aborted by the user.',
]

/** What the runtime writes says so before that. People paste logs of megabytes, and each history reads them anew. */
const MOST_READ = 100_000
const readLower = (text: string) => text.slice(0, MOST_READ).toLowerCase()

const countMarkers = (text: string, markers: string[]) => markers.filter((marker) => text.includes(marker)).length

export function isCompactionText(text: string): boolean {
  return text.length < 100 && text.trim().toLowerCase() === 'compaction'
}

/** A heartbeat prompt. */
export function isInternalUserRuntimePrompt(text: string): boolean {
  const lower = readLower(text)
  return (
    lower.includes('heartbeat.md') &&
    (lower.includes('workspace context') || lower.includes('workspace file ')) &&
    countMarkers(lower.trim(), RUNTIME_PROMPT_MARKERS) >= 3
  )
}

export function isInternalMemoryFlushPrompt(text: string): boolean {
  const lower = readLower(text.trim())
  if (
    lower.startsWith('pre-compaction memory flush.') ||
    PRE_COMPACTION_MARKERS.every((marker) => lower.includes(marker))
  )
    return true
  return lower.includes('memory/') && lower.includes('current time:') && countMarkers(lower, MEMORY_FLUSH_MARKERS) >= 4
}

export function isInternalSubagentTaskPrompt(text: string): boolean {
  const lower = readLower(text)
  return SUBAGENT_TASK_MARKERS.every((marker) => lower.includes(marker))
}

function isAbortedRunPreludeLine(line: string): boolean {
  const lower = line.trim().toLowerCase()
  return ABORTED_RUN_BEGINNINGS.some((beginning) => lower.startsWith(beginning))
}

const ZONE = '(?:GMT|UTC)'
const CLOCK = String.raw`\d{4}-\d{2}-\d{2} \d{1,2}:\d{2}(?::\d{2})?`
/** "[Tue 2026-01-06 10:20 GMT+8] ", as the gateway writes it; a bracket of the user's own names no weekday with its date. */
const LEADING_STAMP = new RegExp(
  String.raw`^\[(?:(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun) ${CLOCK}|${CLOCK} ${ZONE})[^\]\n]{0,40}\] ?`,
)

const STAMP_TIME = new RegExp(String.raw`${CLOCK}(?: ${ZONE}[+\-\d:]*)?`)
/** A message may wait for the run before it. */
const LONGEST_WAIT_MS = 5 * 60_000

/**
 * Removes the time stamp that the runtime puts in front of a user's words. It tells when the message was sent: another time is that of
 * a log or record which somebody pasted.
 */
export const stripRuntimeTimestampPrefix = (text: string, sentAt = 0): string =>
  text.replace(LEADING_STAMP, (stamp) =>
    sentAt > 0 && Math.abs(Date.parse(STAMP_TIME.exec(stamp)![0]) - sentAt) > LONGEST_WAIT_MS ? stamp : '',
  )

const isSystemLine = (line: string) => /^\s*(?:system:|$)/i.test(line)

/** After a compaction, the runtime refreshes the agent's context in front of the user's words. Those begin at their stamp. */
function stripUserPostCompactionPrelude(text: string, sentAt?: number): string {
  const trimmed = trimBlankLines(text)
  const opening = readLower(stripRuntimeTimestampPrefix(trimmed))
  const beginsAsPrelude = POST_COMPACTION_BEGINNINGS.some((beginning) => opening.startsWith(beginning))
  if (!beginsAsPrelude || !POST_COMPACTION_MARKERS.some((marker) => opening.includes(marker))) return trimmed

  const lines = trimmed.split(/\r?\n/)
  const own = lines.slice(0, lines.findLastIndex((line) => !isSystemLine(line)) + 1)
  const start = own.findIndex((line, at) => at > 0 && LEADING_STAMP.test(line.trim()))
  // Without a stamp, only the last line is surely the user's.
  const words = trimBlankLines(own.slice(start > 0 ? start : -1).join('\n'))
  return trimBlankLines(stripRuntimeTimestampPrefix(words, sentAt)) || trimmed
}

const EXEC_LINE = /^system:\s*\[[^\]]+\]\s*exec\b/i
const EXEC_COMPLETED = /^system:\s*\[[^\]]+\]\s*exec completed\s*\([^)]+\)\s*::/i
const NOTICE_STAMP = /\[(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun|\d{4}-\d{2}-\d{2})[^\]]*\]/g

const stripLeadingMarks = (text: string) => text.replace(/^[\s,:：\-—]+/, '').trim()

/** Removes notes on finished commands and aborted runs, and every other prelude of a user turn. */
export function stripUserExecPrelude(value: string, sentAt?: number): string {
  const text = stripUserPostCompactionPrelude(value, sentAt)
  if (!text) return ''

  const lines = text.split(/\r?\n/)
  const firstOwnLine = lines.findIndex(
    (line) => line.trim() && !EXEC_LINE.test(line.trim()) && !isAbortedRunPreludeLine(line),
  )
  if (firstOwnLine > 0) {
    const words = trimBlankLines(lines.slice(firstOwnLine).join('\n'))
    const ownWords = trimBlankLines(stripRuntimeTimestampPrefix(words, sentAt))
    if (ownWords) return ownWords
  }

  if (!EXEC_COMPLETED.test(text)) return trimBlankLines(stripRuntimeTimestampPrefix(text, sentAt)) || text
  const stamp = [...text.slice(0, text.lastIndexOf(']') + 1).matchAll(NOTICE_STAMP)].at(-1)
  const afterStamp = stamp ? stripLeadingMarks(text.slice(stamp.index + stamp[0].length)) : ''
  return afterStamp || stripLeadingMarks(text.slice(text.lastIndexOf('::') + 2)) || text
}
