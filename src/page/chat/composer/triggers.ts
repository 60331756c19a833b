/** "@" and "/" in the draft, with what was typed after them. */
import { findPills } from './pills.ts'

export interface TriggerRange {
  start: number
  end: number
  query: string
}

function findTrigger(
  draft: string,
  caret: number,
  sign: string,
  isPartOfWord: (before: string) => boolean,
): TriggerRange | undefined {
  const typed = draft.slice(0, caret)
  const start = typed.lastIndexOf(sign)
  const query = typed.slice(start + 1)
  if (start < 0 || isPartOfWord(typed.slice(0, start)) || /\s/.test(query)) return undefined
  // Names of pills may hold such signs, too.
  return findPills(draft).some(({ from, to }) => from < caret && to > start) ? undefined : { start, end: caret, query }
}

/** Behind a Latin letter, a digit or "_" an at-sign belongs to an address. */
export const resolveChatReferenceTriggerRange = (draft: string, caret: number) =>
  findTrigger(draft, caret, '@', (before) => /[a-z0-9_]$/i.test(before))

/** Whether Enter takes what "@" found at once. "深蹲@80", "卧推@60%": figures most often say how much, and many an id holds them. */
export const asksForReference = (query: string): boolean => !/^\d[!-~]*$/.test(query)

/** Those of a web address ask for nothing. */
export const resolveChatSkillSlashTriggerRange = (draft: string, caret: number) =>
  findTrigger(draft, caret, '/', (before) => /[/:]$|:\/\/[!-~]*$/.test(before))

/**
 * Whether Enter takes a skill at once. "60km/h", "日报/简报": inside words a slash is most often only a slash, and so it is
 * with what a command is given, "ls /", "shutdown /s", and with a dose: "布洛芬 0.2g /日".
 */
export function asksForSkill(draft: string, { start, query }: TriggerRange): boolean {
  const line = draft.slice(draft.lastIndexOf('\n', start - 1) + 1, start)
  const isBehindPill = (place: number) => findPills(draft).some(({ to }) => to === place)
  if (!/\s$/.test(line)) return line === '' || isBehindPill(start)
  const words = line.trimEnd()
  const isArgument = /[!-~]$/.test(words) && /^[!-~]{0,2}$/.test(query)
  const isUnit = /\d\S{0,3}$/.test(words) && /^(?:\p{Script=Han}|[a-z]{1,4})$/u.test(query)
  return !(isArgument || isUnit) || isBehindPill(start - line.length + words.length)
}
