/** Numbers in Chinese characters, as clauses, chapters and lists are counted, and amounts written. */

const DIGITS = '零一二三四五六七八九'
const UNITS = ['', '十', '百', '千']

/** Zeros in front count as one: 零五 for "0005". */
const writePlaces = (digits: string): string =>
  [...digits]
    .map((digit, place) => DIGITS[Number(digit)] + (digit === '0' ? '' : UNITS[digits.length - 1 - place]!))
    .join('')
    .replace(/零+/g, '零')
    .replace(/(?<=.)零$/, '')

/** 一百零五 for 105. From ten thousand on, nobody counts like that. */
export function writeChineseNumber(value: number): string {
  const digits = String(value)
  return /^\d{1,4}$/.test(digits) ? writePlaces(digits).replace(/^一十/, '十') : digits
}

/** By places alone, as years are written: 二零二七. */
export const writeChineseDigits = (digits: string): string => digits.replace(/\d/g, (digit) => DIGITS[Number(digit)]!)

const GROUPS = ['兆', '亿', '万', '']

/** 一十万零二百点五 for "100200.5". What is longer, or no plain number, stays as it is. */
export function writeChineseAmount(figures: string): string {
  const [, whole, fraction] = /^(\d{1,16})(?:\.(\d+))?$/.exec(figures) ?? []
  if (!whole) return figures
  const text = GROUPS.map((unit, at) => {
    const group = whole.padStart(16, '0').slice(at * 4, at * 4 + 4)
    return writePlaces(group) + (Number(group) ? unit : '')
  })
    .join('')
    .replace(/零+/g, '零')
    .replace(/^零(?=.)|(?<=.)零$/g, '')
  return fraction ? `${text}点${writeChineseDigits(fraction)}` : text
}

const FORMAL = '零壹贰叁肆伍陆柒捌玖拾佰仟'

/** 壹佰零伍 for 一百零五, as on cheques and invoices. */
export const writeFormally = (number: string): string =>
  number.replace(/[一二三四五六七八九十百千]/g, (character) => FORMAL[`${DIGITS}十百千`.indexOf(character)]!)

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
