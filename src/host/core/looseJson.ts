/**
 * Reads JSON from text that has other things around it, as command output often does:
 * the whole text, else the first balanced object or list inside it that parses, else the fallback.
 */
export function safeParseJson(text: unknown, fallback: unknown = null): unknown {
  const source = typeof text === 'string' ? text.trim() : ''
  if (source === '') return fallback
  const whole = tryParse(source)
  if (whole) return whole.value
  for (let start = 0; start < source.length; start++) {
    if (source[start] !== '{' && source[start] !== '[') continue
    const end = findBalancedEnd(source, start)
    const part = end > 0 ? tryParse(source.slice(start, end + 1)) : undefined
    if (part) return part.value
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

/** Position of the bracket that closes the one at `start`; -1 when there is none. Brackets inside texts do not count. */
function findBalancedEnd(source: string, start: number): number {
  const open: string[] = []
  let inText = false
  for (let at = start; at < source.length; at++) {
    const char = source[at]!
    if (inText) {
      if (char === '\\') at++
      else if (char === '"') inText = false
    } else if (char === '"') inText = true
    else if (char === '{') open.push('}')
    else if (char === '[') open.push(']')
    else if (char === '}' || char === ']') {
      if (open.pop() !== char) return -1
      if (open.length === 0) return at
    }
  }
  return -1
}
