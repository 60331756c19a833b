/** Signs of a formula that is written on one line. Until its line is whole, characters stand in it that no text has. */

/** Around a fraction, and between two texts of a line. */
const [OPENS, CLOSES, CUT] = ['\uFDE0', '\uFDE1', '\uFDE3']
/** Where letters or figures would run together: "m_A v_A" would be m_Av_A, and "2 ³√(x)" 2³ times √x. */
export const GAP = '\uFDE2'
const MARKS = /[\uFDE0-\uFDE2]/

/** What stands over letters, however it was written, in signs that go over the one before them. */
const CROWNS: Readonly<Record<string, string>> = {
  '^': '\u0302',
  '∧': '\u0302',
  '~': '\u0303',
  '→': '\u20D7',
  '¯': '\u0305',
  ˉ: '\u0305',
  '‾': '\u0305',
  '-': '\u0305',
  '－': '\u0305',
  '—': '\u0305',
  '˙': '\u0307',
  '·': '\u0307',
  '.': '\u0307',
}
const ONE_LINE = /[\u0304\u0305]/
const BASE = /[\p{Ll}\p{Lu}\p{Lo}\p{Nd}]\p{M}*/gu
const NAMED = new RegExp(String.raw`^[\p{L}\p{M}\p{N}]+(?:[_^][\p{L}\p{N}]+${GAP}?)?$`, 'u')

/**
 * Without its hat or bar, an estimate is the value itself, and without its dots 0.3̇ is 0.3. A line over several signs belongs to
 * all of them: the complement of AB isn't ĀB̄. Undefined for what can't stand there.
 */
export function crownSigns(text: string, crown: string): string | undefined {
  const sign = CROWNS[crown] ?? crown
  if (!text || !/^\p{M}$/u.test(sign)) return undefined
  const [name = ''] = text.split(/[_^]/, 1)
  const isEach = NAMED.test(text) && (!ONE_LINE.test(sign) || name.match(BASE)?.length === 1)
  if (isEach) return name.replace(BASE, `$&${sign}`) + text.slice(name.length)
  return (/^(?:\([^()]*\)|.)$/u.test(text) ? text : `(${text})`) + sign
}

/** Both with the brackets that they need. */
export const writeFraction = (over: string, under: string): string => `${OPENS}${over}/${under}${CLOSES}`
export const hasFraction = (text: string): boolean => text.includes(OPENS)

const FRACTION = new RegExp(`${OPENS}([^${OPENS}${CLOSES}]*)${CLOSES}`, 'g')
const LETTER = String.raw`\p{Script=Latin}\p{Script=Greek}`
const RUNS_IN = new RegExp(`[${LETTER}\\p{N}.)□_]$`, 'u')
/** A figure, or the gap for one: "□ □/4", "3 (  )/8" */
const BEGINS_WITH_FIGURE = /^(?:[\d□_]|\(\s*\))/
const RUNS_ON = new RegExp(`^[${LETTER}\\p{N}(√∑∏∫]`, 'u')
const JOINT = new RegExp(`(?<=[\\p{L}\\p{N}\\p{So}]${CUT}*)${GAP}(?=${CUT}*[${LETTER}\\p{N}])`, 'gu')
/** Behind these, a fraction is what they are taken of. */
export const FUNCTION = /(?:sin|cos|tan|cot|ln|lg|log)[\p{No}\p{Lm}]*(?:_\p{L}\uFDE2?)?\s*$/u

function placeFraction(fraction: string, before: string, after: string): string {
  const isFactor = RUNS_ON.test(after)
  const isWhole = /[÷/]\s*$/.test(before) || (isFactor ? !/\/[\d.]+$|\)$/.test(fraction) : FUNCTION.test(before))
  if (isWhole) return `(${fraction})`
  const runsIn = before.endsWith(CLOSES) || (BEGINS_WITH_FIGURE.test(fraction) && RUNS_IN.test(before))
  return (runsIn ? ' ' : '') + fraction + (isFactor ? ' ' : '')
}

/**
 * On one line a fraction runs into what stands beside it: 1½ would be 11/2, 6÷¾ would be 6÷3/4, and ½x the same as 1/2x. Takes the
 * texts of a line, and gives them as they are to be read.
 */
export function joinFormulas(texts: readonly string[]): string[] {
  let line = texts.join(CUT)
  if (!MARKS.test(line)) return [...texts]
  const read = (start: number, end: number) => line.slice(Math.max(start, 0), end).replace(/[\uFDE2\uFDE3]/g, '')
  while (line.search(FRACTION) >= 0)
    line = line.replace(FRACTION, (all: string, fraction: string, at: number) =>
      placeFraction(fraction, read(at - 20, at), read(at + all.length, at + all.length + 20)),
    )
  return line.replace(JOINT, ' ').replaceAll(GAP, '').split(CUT)
}
