/** Letters of Arabic, Hebrew and their like. */
export const FROM_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/** A guest's name turns no Chinese sentence round, and no list of guests. */
export function isReadFromRight(words: string): boolean {
  if (!FROM_RIGHT.test(words)) return false
  const letters = words.match(/\p{L}/gu) ?? []
  return (
    FROM_RIGHT.test(letters[0] ?? '') && letters.filter((letter) => FROM_RIGHT.test(letter)).length > letters.length / 2
  )
}

const GROUP = String.raw`(?:\(\d{1,5}\)|\d(?:[\d.,:/]*\d)?)`
const BETWEEN = String.raw`(?:[ \u00a0\u202f](?:[-–—/][ \u00a0\u202f])?|[-–—])`
const UNIT = String.raw`(?:[ \u00a0\u202f]?(?:[€$£₽%]|°?[A-Za-z]{1,4}(?:/[A-Za-z]{1,3})?)(?![A-Za-z]))`
const FIGURES = new RegExp(`([+]?${GROUP}(?:(?:${BETWEEN}${GROUP})+${UNIT}?|${UNIT}))`)

/** Among words that are read from the right, browsers turn "12 500 MAD" and "+212 5 22 48" round, group by group. Each second part is such figures. */
export const partFigures = (text: string): string[] => text.split(new RegExp(FIGURES, 'g'))
