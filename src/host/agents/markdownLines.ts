import {
  LEGACY_WORKSPACE_MARKDOWN_INJECTION_MARKERS,
  WORKSPACE_MARKDOWN_INJECTION_MARKER,
} from '../config/ruleInjection.ts'

/** The lines that give an agent's files their form: "- **Label:** value", "## Heading", a rule, and the marks of rule blocks. */

const FIELD = /^\s*[-*]\s+\*\*(.+?):\*\*\s*(.*)$/
const HEADING = /^\s*##\s+(.*)$/
const MARKER = new RegExp(
  `<!-- (?:${[WORKSPACE_MARKDOWN_INJECTION_MARKER, ...LEGACY_WORKSPACE_MARKDOWN_INJECTION_MARKERS].join('|')}):(.+?):(BEGIN|END) -->`,
)

export const splitMarkdownLines = (markdown: unknown): string[] =>
  String(markdown ?? '')
    .replaceAll('\r', '')
    .split('\n')
const isSame = (left: string, right: string) => left.trim().toLowerCase() === right.trim().toLowerCase()

export const isFieldLine = (line: string) => FIELD.test(line)
export const isHeadingLine = (line: string) => HEADING.test(line)
export const isRuleLine = (line: string) => /^\s*-{3,}\s*$/.test(line)
export const isMarkerLine = (line: string) => MARKER.test(line)
export const isHeadingOf = (line: string, heading: string) => isSame(HEADING.exec(line)?.[1] ?? '', heading)

/** The value on the line of the field with this label; undefined on any other line. */
export function readFieldLine(line: string, label: string): string | undefined {
  const found = FIELD.exec(line)
  return found && isSame(found[1]!, label) ? found[2]! : undefined
}

/** Which lines belong to rule blocks. An end belongs to the nearest beginning, so a lost end hides no user text. */
export function findRuleBlockLines(lines: string[]): Set<number> {
  const inBlock = new Set<number>()
  const open = new Map<string, number>()
  for (const [at, line] of lines.entries()) {
    const [, blockId = '', boundary] = MARKER.exec(line) ?? []
    if (boundary === 'BEGIN') open.set(blockId, at)
    const start = boundary === 'END' ? open.get(blockId) : undefined
    if (start === undefined) continue
    for (let inside = start; inside <= at; inside++) inBlock.add(inside)
    open.delete(blockId)
  }
  return inBlock
}
