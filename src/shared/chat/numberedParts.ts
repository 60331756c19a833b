/** Tables, figures, annexes, examples and tasks, which a question names by their number: "表1", "附件二", "第12题", "Appendix C". */
import { readChineseNumber, writeChineseNumber } from '../chineseNumbers.ts'
import { BELOW } from './passages.ts'
import type { DocumentChunk } from './record.ts'

/** The part itself stands there. Further passages of it have a share of this. */
const OWN_WEIGHT = 20_000
const MENTION_WEIGHT = 200
/** Of an annex. Another one needs room, too. */
const MOST_PASSAGES = 8
/** With less behind it, a heading says little without the next passage. */
const LEAST_TEXT = 400

const DASH = String.raw` ?[-.\u2010-\u2015] ?`
const HAN_DIGIT = '一二三四五六七八九十百'
/** "附件一起看" and "问一下" name no number. */
const HAN_NUMBER = `(?!一[下共起直定样致般些旦切边律并])[${HAN_DIGIT}]{1,5}`
/** "1", "3.2", "1-2", "S1", "二", "C", "IV" */
const NUMBER = String.raw`[a-z]?\d{1,3}(?:${DASH}\d{1,3}){0,3}(?!\d)|${HAN_NUMBER}|(?:[ivx]{2,5}|[a-z])(?![\p{Script=Latin}\d])`
/** "第四十五条" is a clause. */
const NAMED_NUMBER = new RegExp(
  String.raw`(?<!第 ?[\d${HAN_DIGIT}]{0,8})(?<=\p{Script=Han} ?|[a-z]{3}[. ] ?|\d ?[、,&] ?)(?:${NUMBER})`,
  'giu',
)
/** Between "表1" and the "2" of "表1、2". */
const AND = /^ ?(?:[、,和与及&]|and) ?$/
const MOST_IN_RANGE = 10

/** "第12题" is "题12", and "第3张表" can only be "表3". */
const COUNTED = new RegExp(
  String.raw`第 ?(\d{1,3}|${HAN_NUMBER}) ?[道张幅份个]?(小?题|[问例图表课讲组]|单元|任务|案例|附[件录])`,
  'g',
)
const readText = (text: string) => text.normalize('NFKC').replace(COUNTED, '$2$1')

/** People ask in their own language for what a paper calls "Fig. 3". */
const ALIKE: ReadonlyArray<[RegExp, string]> = [
  [/[附插]图$|\b(?:fig(?:ure)?s?|abb(?:ildung)?)\.?$/, '图'],
  [/\btab(?:le|elle)?s?\.?$/, '表'],
  [/\b(?:appendi(?:x|ces)|anhang)$/, '附录'],
  [/\b(?:annex(?:es)?|exhibits?|schedules?|attachments?|anlagen?)$/, '附件'],
  [/\bclaims?$/, '权利要求'],
  [/\bexamples?$/, '例'],
  [/\b(?:questions?|problems?|exercises?)$/, '问题'],
]
const writeAlike = (words: string) =>
  ALIKE.reduce((written, [name, one]) => written.replace(name, one), words.replace(/ +$/, '').toLowerCase())
/** What may be the name of something, or end in one. */
const readBefore = (text: string, index: number) => writeAlike(text.slice(Math.max(0, index - 20), index))

/** One sign says enough in "表1", and too little in "的1". */
const NAME = /^(?:[表图例题问式注课讲组]|\p{Script=Han}[^\t]+|\p{L}{3}[^\t]*)$/u
const ANNEX = /附[件录]$/
/** Tests and patents begin these with "12." alone. */
const COUNTED_ALONE = /(?:题|练习|权利要求)$/

/** Whoever pastes pages into a question still gets an answer at once. */
const MOST_ASKED = 20

interface Asked {
  /** What the question has before the number. */
  before: string
  number: string
}

/** "附件2" is "附件二". */
function writePattern(number: string): string {
  const isHan = HAN_DIGIT.includes(number.charAt(0))
  if (!isHan && !/^\d+$/.test(number)) return number.toUpperCase().split(new RegExp(DASH)).join(DASH)
  const value = isHan ? readChineseNumber(number) : Number(number)
  return `0?${value}|${writeChineseNumber(value)}`
}

/** "实施例1-3" are three, where none is called that. */
function listRange(number: string): string[] {
  const [, first, last] = /^(\d+) ?[^\d.] ?(\d+)$/.exec(number) ?? []
  const count = Number(last) - Number(first) + 1
  return count > 1 && count <= MOST_IN_RANGE ? [...Array(count).keys()].map((at) => `${Number(first) + at}`) : []
}

function listAsked(question: string): Asked[] {
  const asked: Asked[] = []
  // "请问3天内…" is about no "问3".
  const text = readText(question)
    .replaceAll('请问', '，')
    .replace(/(?<=\d) ?(?:[~到至]|to) ?(?=\d)/g, '-')
  let end = 0
  for (const { 0: number, index } of text.matchAll(NAMED_NUMBER)) {
    // Of "表1、2", both are tables.
    const first = AND.test(text.slice(end, index)) ? asked.at(-1) : undefined
    asked.push({ before: first?.before ?? readBefore(text, index), number })
    end = index + number.length
  }
  return asked.slice(0, MOST_ASKED)
}

interface Line {
  text: string
  /** The passage that it stands in. */
  at: number
}
const isRow = (line?: Line) => line?.text.includes('\t') === true

/** Before the name of a part: "[0089] 图9", "【例3】", "## 表1". */
const OPENING = /^(?:\[\d+\]|[\s#>*•·【[(<《"“])*/
/** "表1和表2", "表1中", but "附件二、价目" */
const GOES_ON = /^ ?(?:[中所的和与及或至到~]|[、,] ?\D{0,4}\d|and\b)/
/** A line of a PDF may end before the "表1" of "见表1". */
const IS_OPEN = /[见如由在从和与及、,]$|\b(?:and|or|see|in|of|to|with)$/

/** How long the name is that a line begins with, if the question has it, too. */
function measureName(text: string, index: number, before: string): number {
  const written = text.slice(0, index).replace(OPENING, '')
  const name = writeAlike(written)
  // In the middle of a sentence, lines begin with "within 14 days".
  return NAME.test(name) && before.endsWith(name) && !/^[a-z]/.test(written) ? name.length : 0
}

function findSharedEnd(one: string, other: string): string {
  let length = 0
  while (length < one.length && one.at(-1 - length) === other.at(-1 - length)) length += 1
  return one.slice(one.length - length)
}

/** Between the parts of a table in a PDF may stand the foot of one page and the head of the next. */
const MOST_BETWEEN = 2

/** The passages that the rows from here on stand in, or those up to here. */
function listTable(lines: readonly Line[], from: number, step: 1 | -1, isNext: (line: Line) => boolean): number[] {
  const passages: number[] = []
  let between = 0
  for (let at = from; lines[at] && between <= MOST_BETWEEN && !isNext(lines[at]!); at += step) {
    between = isRow(lines[at]) ? 0 : between + 1
    if (between === 0) passages.push(lines[at]!.at)
  }
  return passages
}

const STARTS_WITH_NUMBER = new RegExp(`^ ?(?:${NUMBER})`, 'iu')

/** The passages of a part, the one with its name first. Its number stands at `index` in its first line. */
function listPassages(lines: readonly Line[], from: number, index: number, chunks: readonly DocumentChunk[]): number[] {
  const heading = lines[from]!.text.replace(OPENING, '')
  const name = lines[from]!.text.slice(0, index).replace(OPENING, '').trimEnd()
  const isNext = ({ text }: Line) => {
    const other = text.replace(OPENING, '')
    return other.startsWith(name) && STARTS_WITH_NUMBER.test(other.slice(name.length))
  }
  const isUnder = ({ at }: Line) =>
    chunks[at]!.label.split(BELOW).some((label) => heading.startsWith(readText(label).replace(/(?:…|\.{3})$/, '')))
  const passages = new Set([
    lines[from]!.at,
    ...listTable(lines, from + 1, 1, isNext),
    ...(isRow(lines[from - 1]) ? listTable(lines, from - 1, -1, isNext) : []),
  ])
  const last = lines[from]!.at + MOST_PASSAGES - 1
  const start = from + 1
  let end = start
  while (lines[end] && lines[end]!.at <= last && !isNext(lines[end]!)) end += 1
  const kind = writeAlike(name)
  const hasEnd = lines[end] !== undefined && isNext(lines[end]!)
  const least = ANNEX.test(kind) || (hasEnd && !/[表图]$/.test(kind)) ? Infinity : LEAST_TEXT
  let length = 0
  for (let at = start; at < end && (length < least || isUnder(lines[at]!)); at++) {
    length += lines[at]!.text.length
    passages.add(lines[at]!.at)
  }
  return [...passages]
}

function scorePart(
  { before, number }: Asked,
  lines: readonly Line[],
  chunks: readonly DocumentChunk[],
): ReadonlyMap<number, number> {
  const written = writePattern(number)
  const pattern = new RegExp(String.raw`(?<![A-Za-z\d.${HAN_DIGIT}-])(?:${written})(?![\d${HAN_DIGIT}]|${DASH}\d)`, 'g')
  const found = lines.flatMap((line, place) =>
    [...line.text.matchAll(pattern)].map(({ 0: { length }, index }) => {
      const isMention = GOES_ON.test(line.text.slice(index + length)) || IS_OPEN.test(lines[place - 1]?.text ?? '')
      return { line, place, index, name: isMention ? 0 : measureName(line.text, index, before) }
    }),
  )
  const longest = Math.max(0, ...found.map(({ name }) => name))
  const scores = new Map<number, number>()
  const raise = (at: number, score: number) => scores.set(at, Math.max(scores.get(at) ?? 0, score))
  for (const { line, place, index, name } of found) {
    const shared = findSharedEnd(before, readBefore(line.text, index))
    if (name > 0 && name === longest && !isRow(line)) {
      for (const [rank, at] of listPassages(lines, place, index, chunks).entries()) raise(at, OWN_WEIGHT / (1 + rank))
    } else if (NAME.test(shared) && shared.length >= longest && (name > 0 || !isRow(line))) {
      // Of rows, "实施例1 | 43.0" is one of them, and "打印机 | 打印纸1包" is none.
      raise(line.at, MENTION_WEIGHT)
    }
  }
  if (longest === 0 && COUNTED_ALONE.test(before)) {
    const point = new RegExp(String.raw`^ *(?:${written})(?:[.、]|\) ?)(?!\d)`)
    for (const { text, at } of lines) if (point.test(text)) raise(at, OWN_WEIGHT)
  }
  return scores
}

/** What each passage gets for the parts that the question names. */
export function scoreNumberedParts(question: string, chunks: readonly DocumentChunk[]): number[] {
  const scores = chunks.map(() => 0)
  const asked = listAsked(question)
  if (asked.length === 0) return scores
  const lines = chunks.flatMap(({ text }, at) =>
    readText(text)
      .split('\n')
      .filter((line) => line.trim())
      .map((line) => ({ text: line, at })),
  )
  for (const { before, number } of asked) {
    const whole = scorePart({ before, number }, lines, chunks)
    const isFound = [...whole.values()].includes(OWN_WEIGHT)
    const others = isFound ? [] : listRange(number).map((one) => scorePart({ before, number: one }, lines, chunks))
    for (const found of [whole, ...others]) for (const [at, score] of found) scores[at]! += score
  }
  return scores
}
