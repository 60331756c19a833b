const SIGNS = '0123456789+-−–()nxymkijtab'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻⁽⁾ⁿˣʸᵐᵏⁱʲᵗᵃᵇ'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₊₋₋₋₍₎ₙₓ ₘₖᵢⱼₜₐ '

/** As they are when one of them can't be written there. */
function placeSigns(text: string, placed: string): string {
  const signs = Array.from(text, (sign) => placed[SIGNS.indexOf(sign)]?.trim())
  return signs.every(Boolean) ? signs.join('') : text
}

/** An exponent that only its place over the line tells from other figures: as plain text "3×10⁸" would be 3×108. Other raised words stay, like "max". */
export const raiseSigns = (text: string): string => (/^[a-z]{3}/.test(text) ? text : placeSigns(text, RAISED))
/** The same under the line: "aₙ₊₁" would be an+1, and "log₂8" log28. "Vmax" stays. */
export const lowerSigns = (text: string): string => (/^[a-z]{2}/.test(text) ? text : placeSigns(text, LOWERED))

export interface PlacedText {
  text: string
  /** Over its line, or under it. */
  place?: 'over' | 'under' | undefined
}

const FIGURE = String.raw`\d[\d.,]*[%°′″'"]?`
const [MORE, LESS, NONE] = [`[+＋]${FIGURE}`, `[-−–－]${FIGURE}`, String.raw`0(?:[.,]0+)?[%°′″'"]?`]
/** Of x₁², v₀², x₀⁻¹ and ¹₀n none is one. */
const TOLERANCE = new RegExp(`^(?:(?:${MORE}|${LESS})/(?:${MORE}|${LESS})|${MORE}/${NONE}|${NONE}/${LESS})$`)

/**
 * How far a size may be off stands over and under its line: as plain text, "Ø20(+0.021/0)" would be Ø20+0.0210. Programs cut one
 * figure into several texts: the first gets it all, the others are empty then. `raiseSigns` leaves it as it is.
 */
export function writeTolerances(pieces: readonly PlacedText[]): string[] {
  const texts = pieces.map(({ text }) => text)
  const findEnd = (start: number) => {
    let end = start
    while (end < pieces.length && pieces[end]!.place === pieces[start]!.place) end++
    return end
  }
  const read = (start: number, end: number) => texts.slice(start, end).join('').replace(/\s/g, '')
  let start = 0
  while (start < pieces.length) {
    const middle = findEnd(start)
    const end = findEnd(middle)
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
