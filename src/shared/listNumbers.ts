/** How the points of a list are counted besides figures, in small letters. */

/** a … z, aa … zz */
export const writeLetter = (value: number) =>
  value >= 1 && value <= 260 ? String.fromCodePoint(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26)) : undefined

const ROMAN: ReadonlyArray<[number, string]> = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
]
export function writeRoman(value: number): string | undefined {
  if (value < 1 || value > 3999) return undefined
  let text = ''
  for (const [worth, sign] of ROMAN) for (; value >= worth; value -= worth) text += sign
  return text
}
