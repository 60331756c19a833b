/** A Chinese keyboard has figures and marks as wide as its letters, and address books copy marks along that nobody sees. */
const readFigures = (text: string): string => text.normalize('NFKC').replace(/\p{Cf}/gu, '').trim()
const withoutBlanks = (text: string): string => readFigures(text).replace(/\s/g, '')

/** Numbers are written in groups, "138 0013 8000", and pasted like that: blanks don't count, not even against the length. */
export const keepWithoutBlanks = (text: string, most: number): string => withoutBlanks(text).slice(0, most)

/** The same with what a phone number has around it: "+86 138-0013-8000". */
export const keepPhone = (text: string): string => withoutBlanks(text).replaceAll('-', '').replace(/^(?:\+|00)86|^86(?=1\d{10}$)/, '').slice(0, 11)

/** "１，２００．５０" is "1200.50", and "500-800" none at all: undefined, and never another amount. */
export function readTypedAmount(text: string): string | undefined {
  const figures = readFigures(text).replace('。', '.')
  const plain = /^\d{1,3}(?:,\d{3})+(?:\.\d*)?$/.test(figures) ? figures.replaceAll(',', '') : figures
  return /^(?:\d+\.?\d*|\.\d+)$/.test(plain) ? plain : undefined
}
