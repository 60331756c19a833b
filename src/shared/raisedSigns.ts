const SIGNS = '0123456789+-−–＋－()nxymkijtabdhs'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻⁺⁻⁽⁾ⁿˣʸᵐᵏⁱʲᵗᵃᵇᵈʰˢ'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₊₋₋₋₊₋₍₎ₙₓ ₘₖᵢⱼₜₐ    '

/** As they are when one of them can't be written there. */
function placeSigns(text: string, placed: string): string {
  const signs = Array.from(text, (sign) => placed[SIGNS.indexOf(sign)]?.trim())
  return signs.every(Boolean) ? signs.join('') : text
}

/** An exponent that only its place over the line tells from other figures: as plain text "3×10⁸" would be 3×108. Other raised words stay, like "max" and "1st". */
export const raiseSigns = (text: string): string =>
  /^(?:[a-z]{3}|st|nd|th)/.test(text) ? text : placeSigns(text, RAISED)
/** The same under the line: "aₙ₊₁" would be an+1, and "log₂8" log28. "Vmax" stays. */
export const lowerSigns = (text: string): string => (/^[a-z]{2}/.test(text) ? text : placeSigns(text, LOWERED))

export interface PlacedText {
  text: string
  /** Over its line, or under it. */
  place?: 'over' | 'under' | undefined
}

/** Where a text ends that stands in one place, in however many pieces. */
function findEnd(pieces: readonly PlacedText[], start: number): number {
  let end = start
  while (end < pieces.length && pieces[end]!.place === pieces[start]!.place) end++
  return end
}

const FIGURE = String.raw`\d[\d.,]*[%°′″'"]?`
const [MORE, LESS, NONE] = [`[+＋]${FIGURE}`, `[-−–－]${FIGURE}`, String.raw`0(?:[.,]0+)?[%°′″'"]?`]
/** Of x₁², v₀², x₀⁻¹ and ¹₀n none is one. */
const TOLERANCE = new RegExp(`^(?:(?:${MORE}|${LESS})/(?:${MORE}|${LESS})|${MORE}/${NONE}|${NONE}/${LESS})$`)

/**
 * How far a size may be off stands over and under its line: as plain text, "Ø20(+0.021/0)" would be Ø20+0.0210. Programs cut one
 * figure into several texts: the first gets it all, the others are empty then.
 */
export function writeTolerances(pieces: readonly PlacedText[]): string[] {
  const texts = pieces.map(({ text }) => text)
  const read = (start: number, end: number) => texts.slice(start, end).join('').replace(/\s/g, '')
  let start = 0
  while (start < pieces.length) {
    const middle = findEnd(pieces, start)
    const end = findEnd(pieces, middle)
    const isPair = pieces[start]!.place && pieces[middle]?.place
    const figures = isPair ? [read(start, middle), read(middle, end)] : []
    const tolerance = (pieces[start]!.place === 'over' ? figures : figures.toReversed()).join('/')
    // Integrals have limits, too, and ⁰₋₁e is an electron.
    const isOther = /[∫∑|]\s*$/.test(texts[start - 1] ?? '') || /^\s*[eβ](?![a-z])/.test(texts[end] ?? '')
    const isTolerance = TOLERANCE.test(tolerance) && !isOther
    if (isTolerance) texts.fill('', start, end)[start] = `(${tolerance})`
    start = isTolerance ? end : middle
  }
  return texts
}

const SECOND_LINE = new RegExp(`(?<=[^-+−–＋.,])(?=[-+−–＋]|${NONE}$)`)
/** Longer figures are years and telephone numbers. */
const SMALL_SIGNS = /^\P{Lo}{2,4}$/u
/** Word makes two small lines of one text, cut at its middle: "+0.0210 " is (+0.021/0) there, and "2-4" behind SO its ²⁻₄. */
export function writeTwoLines(text: string): string {
  const tolerance = text.replace(/\s/g, '').replace(SECOND_LINE, '/')
  if (TOLERANCE.test(tolerance)) return `(${tolerance})`
  if (!SMALL_SIGNS.test(text)) return text
  const middle = Math.ceil(text.length / 2)
  return raiseSigns(text.slice(0, middle).trim()) + lowerSigns(text.slice(middle).trim())
}

/** Several notes have them between each other: "3,4", "1,2*". In "0,4" and ",90" one parts a decimal. */
const BETWEEN_NOTES = /(?<!^0?)([\s,，、*†‡§]+)/
/** Undefined where one of them can't be written there. */
function raiseNotes(text: string): string | undefined {
  const parts = text.split(BETWEEN_NOTES)
  const raised = parts.map((part, at) => (at % 2 === 0 ? raiseSigns(part) : part))
  return parts.every((part, at) => at % 2 === 1 || !part || raised[at] !== part) ? raised.join('') : undefined
}

const BASE = /[\p{L}\p{N})\]}）′″]$/u
/** They say the same on the line: "max", "注1", "2 nd". */
const WORDS = /^[a-z]{3}|\p{Script=Han}|[a-z]{2} [a-z]|\d ?(?:st|nd|rd|th)$/iu
/** It has a sign before it, figures or a Greek letter, or is like "m/n". Small cents and units, as in "12.90" and "12/500g", belong to their price. */
const FORMULA = /^(?:[-+−–－]|[\p{L}\d(].*\d|[a-z]\/[a-z]$|.*\p{Script=Greek})/isu
const enclose = (text: string) => (/^\([^()]*\)$/.test(text) ? text : `(${text})`)

function raise(text: string, before: string, after: string): string {
  const raised = raiseNotes(text)
  if (raised !== undefined) return raised
  const isFormula = FORMULA.test(text) || (/\d$/.test(before) && /^(?:\d|[A-Z]$)/.test(text))
  if (!isFormula || !BASE.test(before) || WORDS.test(text)) return text
  return /^(?:\d+\.\d+|.)$/u.test(text) && !/^[\w.]/.test(after) ? `^${text}` : `^${enclose(text)}`
}

function lower(text: string, before: string, after: string, lowersAll: boolean): string {
  const runsOn = (/\d$/.test(before) && /^\d/.test(text)) || (/\d$/.test(text) && /^\d/.test(after))
  const lowered = lowerSigns(text)
  if (lowered === text) return runsOn ? `_${enclose(text)}` : text
  return lowersAll || runsOn || /[-+−–]/.test(text) ? lowered : text
}

/**
 * Plain text has no place over the line, and none under it: there "10^0.4" would be 100.4, and 1011₂ the number 10112. What
 * can't be written with small signs gets "^", and the first of its pieces has it all. Without `lowersAll`, "H2O" stays as
 * people look for it.
 */
export function writePlacedTexts(pieces: readonly PlacedText[], lowersAll = true): string[] {
  const texts = writeTolerances(pieces)
  let before = ''
  for (let start = 0, end; start < pieces.length; start = end) {
    end = findEnd(pieces, start)
    const { place } = pieces[start]!
    const parts = texts.slice(start, end)
    const whole = parts.join('')
    const text = whole.trim()
    const isTolerance = parts.some((part, at) => part !== pieces[start + at]!.text)
    if (place && text && !isTolerance) {
      const [gap = '', rest = ''] = whole.split(text)
      const after = rest || (pieces[end]?.place ? '' : (pieces[end]?.text ?? ''))
      const base = gap ? '' : before
      const written = place === 'over' ? raise(text, base, after) : lower(text, base, after, lowersAll)
      const signs = gap + written + rest
      if (written.length > text.length) texts.fill('', start, end)[start] = signs
      else
        for (let at = start, from = 0; at < end; from += parts[at - start]!.length, at++)
          texts[at] = signs.slice(from, from + parts[at - start]!.length)
    }
    before = parts.findLast(Boolean) ?? before
  }
  return texts
}
