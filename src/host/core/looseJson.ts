/** Output of commands is shorter. */
const MOST_CHARACTERS = 4 * 2 ** 20
/** So many brackets around a whole value may be without an end. */
const MOST_BROKEN_LEVELS = 32

/**
 * Reads JSON from text that has other things around it, as command output often does:
 * the whole text, else the first balanced object or list inside it that parses, else the fallback.
 */
export const safeParseJson = (text: unknown, fallback: unknown = null): unknown => parseLoosely(text, fallback, true)

/** The same for a file's one record: of a text that was cut off, no inner part stands for the whole. */
export const parseOuterJson = (text: unknown, fallback: unknown = null): unknown => parseLoosely(text, fallback, false)

function parseLoosely(text: unknown, fallback: unknown, takesInner: boolean): unknown {
  const source = typeof text === 'string' ? text.trim() : ''
  if (source === '') return fallback
  const whole = tryParse(source)
  if (whole) return whole.value
  if (source.length > MOST_CHARACTERS) return fallback
  const ends = new Int32Array(source.length)
  for (let start = 0; start < source.length; start++) {
    if (source[start] !== '{' && source[start] !== '[') continue
    if (ends[start] === UNKNOWN) findEnds(source, start, ends)
    const part = ends[start] === NONE ? undefined : tryParse(source.slice(start, ends[start]! + 1))
    if (part) return part.value
    if (!takesInner) break
  }
  return fallback
}

function tryParse(text: string): { value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) as unknown }
  } catch {
    return undefined
  }
}

const UNKNOWN = 0
const NONE = -1

/**
 * Notes where the bracket at `start` closes, and all brackets that it passes on the way: none of them is looked for again.
 * Brackets inside texts do not count.
 */
function findEnds(source: string, start: number, ends: Int32Array): void {
  const open: number[] = []
  let inText = false
  for (let at = start; at < source.length; at++) {
    const char = source[at]!
    if (inText) {
      if (char === '\\') at++
      else if (char === '"') inText = false
    } else if (char === '"') inText = true
    else if (char === '{' || char === '[') {
      ends[at] = NONE
      open.push(at)
    } else if (char === '}' || char === ']') {
      const begin = open.pop()!
      if ((source[begin] === '{') !== (char === '}')) return
      if (open.length <= MOST_BROKEN_LEVELS) ends[begin] = at
      if (open.length === 0) return
    }
  }
}
