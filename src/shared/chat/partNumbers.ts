/** Part numbers and sizes, as people ask for them: "M8*25的螺栓", "6204-2rs", `3/4"球阀`, "1.5平方电线". */

/** Lists have "M8×25" and "⌀12" where people type "M8 x 25" and "φ12". */
const ALIKE: ReadonlyArray<[RegExp, string]> = [
  [/[øф⌀∅φ] ?(?=\d)/g, 'φ'],
  [/[“”]|''|′′|(?<=\d) ?(?:英?寸|吋)/g, '"'],
  [/(?<=[\d"]) ?[×✕✖x*] ?(?=[\dφ])/g, '×'],
]
export const writeAlike = (text: string): string =>
  ALIKE.reduce((written, [sign, one]) => written.replace(sign, one), text.normalize('NFKC').toLowerCase())

/** Inches, and words of letters and figures. Quotation marks may stand around any. */
const WORD = /(?<!\d)\d{1,3}(?:\/\d{1,2})?"|[a-zφ\d](?:[a-zφ\d×./-]{0,40}[a-zφ\d#])?/g
const isPart = (word: string) => /\d/.test(word) && /[a-zφ×#"]/.test(word)
/** "1.5平方", which can also be the number of a clause: "9.2改成10日". */
const MEASURE = /(?<![\d.])\d{1,5}\.\d{1,3}\p{Script=Han}/gu
const MOST_PARTS = 20

/** "8×25" is also one of "M8×25", but "M8×2" is another size, "18×25", too, and "M6×50" is no "Φ12m6×50". */
const START = String.raw`(?:(?=\d)(?<![\d×]|\d[./])|(?=[a-z])(?<![a-z\d])|(?=φ))`
const END = String.raw`(?:(?<=\d)(?!\d|[./]\d)|(?<=[a-z])(?![a-z])|(?<=[^a-z\d]))`
/** "6306ZZ" and "DN 50" are written both ways. */
const GAP = /(?<=[a-z])-?(?=\d)|(?<=\d)-?(?=[a-z])/g
const makePattern = (part: string) =>
  new RegExp(START + part.replaceAll('.', String.raw`\.`).replace(GAP, '[ -]?') + END)

/** To be looked for in what `writeAlike` wrote. */
export function findParts(question: string): RegExp[] {
  const text = writeAlike(question)
  const parts = [...(text.match(WORD) ?? []).filter(isPart), ...(text.match(MEASURE) ?? [])]
  return [...new Set(parts)].slice(0, MOST_PARTS).map(makePattern)
}

/** What else a question has: `3/4"` is no day, and "11×3.55" names no clause. */
export const dropParts = (question: string): string =>
  writeAlike(question).replace(WORD, (word) => (isPart(word) ? ' ' : word))
