import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'

/** "mián", "やまだ", "ㄇㄧㄢˊ" */
const READING = /^[\p{Script=Latin}\p{Mn}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Bopomofo}ーˉˊˇˋ˙'’ ]+$/u
/** "mián" */
const TONE = /\p{Script=Latin}[\u0300\u0301\u0304\u030c]/u
/** Of Chinese, a few have no tone: "de". All others are English, and may belong to what stands above them. */
const TONELESS = /^[a-zɑɡ]{1,5}$/
const WORD = /^\p{Script=Han}+/u
/** In heights of the word below it, like all here. */
const LARGEST = 0.75
const [LOWEST, HIGHEST] = [0.7, 1.8]
const MOST_SHIFT = 0.3

const baseOf = ({ transform }: PdfTextItem) => transform?.[5] ?? 0

/** How many characters it belongs to: it stands over their middle. */
function countRead(reading: PdfTextItem, word: PdfTextItem | undefined): number {
  const [text] = WORD.exec(word?.str ?? '') ?? []
  if (!word || !text) return 0
  const size = heightOf(word)
  const rise = (baseOf(reading) - baseOf(word)) / size
  if (heightOf(reading) > size * LARGEST || rise < LOWEST || rise > HIGHEST) return 0
  const count = (startOf(reading) + endOf(reading) - 2 * startOf(word)) / size
  const whole = Math.round(count)
  return Math.abs(count - whole) < MOST_SHIFT && whole <= text.length ? whole : 0
}

/** Small signs over a word tell how it is spoken. Each is drawn as a line of its own, right before its word or behind it. */
export function joinReadings(items: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const words = items.filter(({ str }) => str?.trim())
  const hasTone = ({ str = '' }: PdfTextItem) => TONE.test(str.normalize('NFD'))
  const hasTones = words.some((word) => READING.test(word.str!) && hasTone(word))
  const isReading = (word: PdfTextItem) =>
    READING.test(word.str!) &&
    (!/\p{Script=Latin}/u.test(word.str!) || hasTone(word) || (hasTones && TONELESS.test(word.str!.trim())))
  const read = new Map<PdfTextItem, PdfTextItem>()
  const readings = new Set<PdfTextItem>()
  for (const [at, reading] of words.entries()) {
    if (!isReading(reading)) continue
    const word = [words[at + 1], words[at - 1]].find((one) => one && !read.has(one) && countRead(reading, one) > 0)
    if (!word) continue
    const count = countRead(reading, word)
    const str = `${word.str!.slice(0, count)}（${reading.str!.trim()}）${word.str!.slice(count)}`
    read.set(word, { ...word, str, width: Math.max(endOf(word), endOf(reading)) - startOf(word) })
    readings.add(reading)
  }
  if (readings.size === 0) return items

  const joined: PdfTextItem[] = []
  let isBehindReading = false
  for (const item of items) {
    if (readings.has(item)) {
      isBehindReading = true
      continue
    }
    if (isBehindReading && item.str?.trim()) {
      const from = Math.max(
        0,
        joined.findLastIndex(({ str }) => str?.trim()),
      )
      const between = joined.splice(from).map((piece) => ({ ...piece, hasEOL: false }))
      const last = between.at(-1)
      if (last) last.hasEOL = Math.abs(baseOf(between[0]!) - baseOf(item)) > 0.5
      joined.push(...between)
      isBehindReading = false
    }
    joined.push(read.get(item) ?? item)
  }
  return joined
}
