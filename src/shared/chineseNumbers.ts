/** Whole numbers in Chinese characters, as clauses, chapters and lists are counted. */

const DIGITS = '零一二三四五六七八九'
const UNITS = ['', '十', '百', '千']

/** 一百零五 for 105. From ten thousand on, nobody counts like that. */
export function writeChineseNumber(value: number): string {
  const digits = String(value)
  if (!/^\d{1,4}$/.test(digits)) return digits
  const text = [...digits]
    .map((digit, place) => DIGITS[Number(digit)] + (digit === '0' ? '' : UNITS[digits.length - 1 - place]!))
    .join('')
  return text
    .replace(/零+/g, '零')
    .replace(/(?<=.)零$/, '')
    .replace(/^一十/, '十')
}

const readDigit = (character: string) => (character === '两' ? 2 : Math.max(0, DIGITS.indexOf(character)))

/** Also by places alone: 一〇五. */
export function readChineseNumber(text: string): number {
  if (!/[十百千]/.test(text)) return Number([...text].map(readDigit).join(''))
  let sum = 0
  let digit: number | undefined
  for (const character of text) {
    const unit = UNITS.indexOf(character)
    if (unit > 0) sum += (digit ?? 1) * 10 ** unit
    digit = unit > 0 ? undefined : readDigit(character)
  }
  return sum + (digit ?? 0)
}
