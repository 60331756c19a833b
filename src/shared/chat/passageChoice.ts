/** Which passages of a document the agent gets for a question. */
import { readChineseNumber } from '../chineseNumbers.ts'
import { cutText as takeStart } from '../values.ts'
import { dropParts, findParts, writeAlike } from './partNumbers.ts'
import {
  BELOW,
  cutPassages,
  findHead,
  isGroupRow,
  listGroups,
  MOST_PASSAGE_LENGTH,
  tidyRows,
  type Passage,
} from './passages.ts'
import type { ChatAttachment, DocumentChunk } from './record.ts'
import { normalizeDocumentText } from './text.ts'

const WINDOW_LENGTH = 1200
const WINDOW_STEP = 1020
/** Whoever asks politely names the person at the end: the pieces of a long question come to dozens. */
const MAX_SEARCH_TERMS = 100
/** Longer runs of Chinese characters count by their pieces as well. */
const SPLIT_RUN = 3
/** A passage is cut rather than left out when this much room is left. */
const LEAST_PASSAGE = 200
/** From here on, in passages, it is worth knowing which words are common. */
const LONG_DOCUMENT = 20
/** A clause by its number says more than all other words of a question. */
const CLAUSE_WEIGHT = 200
/** It is the clause itself, and no mention of it. */
const OWN_CLAUSE_WEIGHT = 10_000
/** Of two versions, what one of them has alone comes next, and the sheet, row, day, book, revisions or red words that somebody asks for. */
const CHANGE_WEIGHT = 5000
export const REVISIONS_LABEL = '修订'
export const COLOURS_LABEL = '标红和高亮'
const ASKS_FOR: ReadonlyMap<string, RegExp> = new Map([
  [REVISIONS_LABEL, /修订|痕迹|改动|[改删加]了|删除|新增|变化|不同|差异|区别/],
  [COLOURS_LABEL, /[标涂画][成了]?[红黄]|[红黄](?:色|字|的)|高亮/],
])

/** Long sections in passages, short ones as they are; windows over the text only when there are no sections. */
export function buildDocumentChunks(sections: readonly Partial<Passage>[], fallbackText = ''): DocumentChunk[] {
  const toChunk = (passage: Passage, position: number): DocumentChunk => ({
    id: `document-chunk-${position}`,
    ...passage,
  })

  const chunks = sections
    .flatMap(({ label = '', text: raw = '', head = '' }, position): Passage[] => {
      const [name, text] = [label.trim() || `片段 ${position + 1}`, tidyRows(raw)]
      return text.length > MOST_PASSAGE_LENGTH
        ? cutPassages(text, (_first, _last, place) => `${name}（${place}）`)
        : [{ label: name, text, ...(head && { head }) }]
    })
    .map(toChunk)
    .filter((chunk) => chunk.text)
  if (chunks.length > 0) return chunks

  const text = normalizeDocumentText(fallbackText)
  for (let start = 0; start < text.length; start += WINDOW_STEP) {
    const window = text.slice(start, start + WINDOW_LENGTH).trim()
    if (!window) break
    chunks.push(toChunk({ label: `片段 ${chunks.length + 1}`, text: window }, chunks.length))
  }
  return chunks
}

/** Soft hyphens, and what the narrow columns of a paper do to words: lines end in them, and Chinese ones are spread. */
const PARTED_WORD = /\u00AD\n?|(?<=[a-z])[-\u2010]\n(?=[a-z])|(?<=\p{Script=Han})[ \n]{1,2}(?=\p{Script=Han})/gu

/** What a paper writes as "IC₅₀", or parts at the end of a line, people ask for in plain letters. */
const readWords = (text: string) => text.normalize('NFKC').toLowerCase().replace(PARTED_WORD, '')

/** "第三条", "§ 3", "Section 3" and "3.2", but no "3.2万元" and no "p<0.05". */
const CLAUSE =
  /第\s?([\d０-９]{1,9}|[零〇○一二两三四五六七八九十百千]{1,9})\s?([条章款页])|(?:§|\b(?:arti(?:cle|kel)|section|clause|chapter|kapitel)) ?(\d{1,4})(?!\.?\d)|(?<![\d.]|[<>=＜＞≤≥±]\s?)[1-9]\d{0,2}(?:\.\d{1,3})+(?![\d.]|\s?[%‰万亿元])/gi
const WRITTEN_CLAUSE = /^(?:第\d+[条章款页]|[\d.]+\.\d+)$/

/** "第四十五条" and "第 ４５ 条" are the same clause. */
function writeClause([whole, number, unit, foreign]: readonly (string | undefined)[]): string {
  if (foreign) return `第${Number(foreign)}条`
  if (!number) return whole!
  const digits = number.normalize('NFKC')
  return `第${/^\d/.test(digits) ? Number(digits) : readChineseNumber(digits)}${unit}`
}

/** Clauses by their number, then words and runs of Chinese characters, longest first. A longer run counts by its two-character pieces as well. */
export function extractSearchTerms(query: string): string[] {
  const clauses = new Set([...dropParts(query).matchAll(CLAUSE)].map(writeClause))
  const words = query.replace(CLAUSE, ' ').normalize('NFKC').toLowerCase()
  const terms = new Set<string>()
  // Of names, many characters lie outside of the common block, and count as two signs: "李𠮷", "陈㛃". Short ones are spread, "陈 芳".
  for (const [run] of `${words}\t${readWords(words)}`.matchAll(/[a-z0-9]{2,}|\p{Script=Han}{2,}/gu)) {
    terms.add(run)
    const characters = /^\w/.test(run) ? [] : [...run]
    if (characters.length < SPLIT_RUN) continue
    for (const [at, character] of characters.slice(1).entries()) terms.add(characters[at]! + character)
  }
  return [...clauses, ...[...terms].sort((a, b) => b.length - a.length)].slice(0, MAX_SEARCH_TERMS)
}

function countTerm(text: string, term: string): number {
  let count = 0
  for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length)) count += 1
  return count
}

function scoreClause(text: string, clause: string): number {
  // "3. Fees" may be the third clause, or the third point of another one.
  const number = /^第(\d+)条$/.exec(clause)?.[1]
  const points = number ? text.match(new RegExp(`^ *${number}(?:[.、．]| (?=\\p{L}))`, 'gmu')) : undefined
  let score = (points?.length ?? 0) * CLAUSE_WEIGHT
  for (const found of text.matchAll(CLAUSE)) {
    if (writeClause(found) !== clause) continue
    const isOwn = text.slice(text.lastIndexOf('\n', found.index) + 1, found.index).trim() === ''
    score += isOwn ? OWN_CLAUSE_WEIGHT : CLAUSE_WEIGHT
  }
  return score
}

const isClause = (term: string) => WRITTEN_CLAUSE.test(term)

const weighLength = (term: string) => Math.min(Math.max(term.length, 2), 12)

/** What each term adds to the score of a passage. */
function scoreTerms(text: string, terms: readonly string[]): number[] {
  const passage = readWords(text)
  return terms.map((term) => (isClause(term) ? scoreClause(text, term) : countTerm(passage, term) * weighLength(term)))
}
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)

export const scoreChunkText = (text: string, terms: readonly string[]): number => sum(scoreTerms(text, terms))

const ROW_WEIGHT = 5

/** "8月", and what is too short for a word: "6号楼". */
const SHORT_FIGURE = /(?<!\d)(?:(?:1[0-2]|0?[1-9]) ?月|\d(?!\d))/g

/** "8月" is found in "2026-08-15", "jigsaws" in "jigsaw", "Urlaubstage" in "Jahresurlaub", but no 23 in 1234. */
function createFinder(term: string): (text: string) => boolean {
  if (/^\d+$/.test(term)) {
    const whole = new RegExp(`(?<!\\d)${term}(?!\\d)`)
    return (text) => whole.test(text)
  }
  if (/^\d+ ?月$/.test(term)) {
    const month = Number.parseInt(term, 10)
    const written = new RegExp(`(?:19|20)\\d\\d[-/.年]0?${month}(?!\\d)|(?<!\\d)0?${month} ?月`)
    return (text) => written.test(text)
  }
  const stem = /^[a-z]{8,}$/.test(term) ? term.slice(0, 6) : term.replace(/(?<=^[a-z]{2,}[^s])s$/, '')
  return (text) => text.includes(stem)
}

/** Who wants "这个文件" summed up doesn't ask for the rows with "文件柜". */
const DOCUMENT_ITSELF =
  /[这该此本][个份张些]?(?:文件|文档|表格?|资料|附件|合同|清单|名单)|\bth(?:is|e) (?:document|file|list|table|sheet)\b/gi

interface ScoredRow {
  text: string
  /** The brand or family that it stands under. */
  above: readonly string[]
  score: number
}
const findBest = (rows: readonly ScoredRow[]) => Math.max(...rows.map(({ score }) => score))

/**
 * How much of the question each row or paragraph holds by itself. Of "东方宾馆买的打印机", hundreds of passages have both, and few
 * in one row. Rows that begin empty go on with the one before.
 */
function scoreRows(chunks: readonly DocumentChunk[], terms: readonly string[], query: string): ScoredRow[][] {
  const wanted = [...terms.filter((term) => !isClause(term)), ...(query.match(SHORT_FIGURE) ?? [])]
  const finders = wanted.map((term) => ({ term, isIn: createFinder(term), rows: 0 }))
  // The names of columns come with every passage.
  const heads = new Set(chunks.flatMap(({ head }) => head?.split('\n') ?? []))
  let count = 0
  const found = chunks.map(({ head = '', text }) => {
    const lines = `${head}\n${text}`.split('\n')
    const groups = text.includes('\t') ? listGroups(lines, 1) : []
    const rows: { text: string; above: readonly string[] }[] = []
    for (const [at, line] of lines.entries()) {
      if (heads.has(line) || at < head.split('\n').length) continue
      if (line.startsWith('\t') && rows.length > 0) rows.at(-1)!.text += `\n${line}`
      else rows.push({ text: line, above: groups[at] ?? [] })
    }
    const passage = readWords(`${head}\n${text}`)
    const known = finders.filter(({ isIn }) => isIn(passage))
    count += rows.length
    return rows.map((row) => {
      const words = readWords([...row.above, row.text].join('\n'))
      const held = known.filter(({ isIn }) => isIn(words))
      for (const finder of held) finder.rows += 1
      return { ...row, held }
    })
  })
  const weigh = (finder: (typeof finders)[number]) =>
    weighLength(finder.term) * Math.log((count + 1) / (finder.rows + 0.5))
  return found.map((rows) => rows.map(({ held, ...row }) => ({ ...row, score: sum(held.map(weigh)) })))
}

/** Other words of the question may stand in some of them by chance. */
const NEARLY_BEST = 0.8

/** Each brand stands above its rows again. */
function writeRows(rows: readonly ScoredRow[], head = ''): string {
  let shown: readonly string[] = head.split('\n')
  return rows
    .flatMap(({ text, above }) => {
      const names = above.every((name) => shown.includes(name)) ? [] : above
      if (names.length > 0) shown = above
      return [...names, text]
    })
    .join('\n')
}

/** Of others, the names of their columns or the text around would get lost. */
function holdsRowsAlone({ head, text }: DocumentChunk): boolean {
  const lines = text.split('\n')
  return Boolean(head) || (lines.every((line) => line.includes('\t')) && !findHead(lines))
}

/** "华联超市一共买了多少": where the passages with such rows have no room, these rows alone may have it. */
function keepBestRows(
  chunks: readonly DocumentChunk[],
  rows: readonly ScoredRow[][],
  room: number,
): readonly DocumentChunk[] {
  const best = Math.max(...rows.map(findBest))
  const kept = rows.map((each) => each.filter(({ text, score }) => text.includes('\t') && score >= best * NEARLY_BEST))
  const holders = chunks.filter((_, at) => kept[at]!.length > 0)
  if (best === 0 || sumLengths(holders.map(writePassage)) <= room) return chunks
  return chunks.map((chunk, at) =>
    kept[at]!.length > 0 && kept[at]!.length < rows[at]!.length && holdsRowsAlone(chunk)
      ? { ...chunk, label: `${chunk.label}（部分行）`, text: writeRows(kept[at]!, chunk.head) }
      : chunk,
  )
}

/**
 * The label tells the page or clause that a passage goes on with. A word that stands everywhere tells no passage from another:
 * for "总结这份合同" the beginning of a contract says most.
 */
function scorePassages(
  chunks: readonly DocumentChunk[],
  terms: readonly string[],
  rows: readonly ScoredRow[][],
): number[] {
  const scores = chunks.map(({ label, head = '', text }) =>
    scoreTerms([...label.split(BELOW), head, text].join('\n'), terms),
  )
  // "关于算法，他的原话是什么？": of an interview, nearly every question holds "关于" and "什么".
  const weights = terms.map((term, at) => {
    if (isClause(term)) return 1
    const holders = scores.filter((score) => score[at]! > 0).length
    const isCommon = chunks.length >= LONG_DOCUMENT && holders > chunks.length / 2
    return isCommon ? 0 : Math.log((chunks.length + 1) / (holders + 0.5))
  })
  return scores.map(
    (score, at) => sum(score.map((value, place) => value * weights[place]!)) + ROW_WEIGHT * findBest(rows[at]!),
  )
}

/** "第2003行不对": the passages of a sheet tell their rows. */
const ROW = /第?\s?(\d{1,7})\s?行/g
function holdsRow(label: string, rows: readonly number[]): boolean {
  const [, first, last] = /第 (\d+)–(\d+) 行$/.exec(label) ?? []
  return rows.some((row) => row >= Number(first) && row <= Number(last))
}

/** "脚注37引的是谁的书", "第37条注释": the note itself begins with "注37：", or with "注①：". */
const ASKED_NOTE = /注释?\s?(?:第|\[)?\s?(\d{1,4})|(?<!\d)(\d{1,4})\s?[条个号]?(?:[脚尾]注|注释)/g
const NOTE = /注(\d{1,4}):/g
const readNotes = (text: string, pattern: RegExp) =>
  [...text.normalize('NFKC').matchAll(pattern)].map(([, number, other]) => Number(number ?? other))

/** House, stairs and flat: "3-2-802" is no second of March, and "12-25-2026" no flat. */
const FLAT = /(?<![\d-])\d{1,3}-\d{1,2}-(?!(?:19[5-9]|20[2-9])\d(?!\d))\d{3,4}(?![\d-])/g
/** People ask for 12月25日 where a sheet has 2026-12-25 or 12/25/26. */
const DAY = /(?<!\d)(\d{1,2}) ?[月/-] ?(\d{1,2})(?!\d)/g
const readDays = (text: string) =>
  [...text.replace(FLAT, ' ').matchAll(DAY)].map(([, month, day]) => `${Number(month)}-${Number(day)}`)

/** "I247.5/123" is one book of a catalogue, while its "247.5" looks like a clause and its "5/12" like a day of many. */
const SHELF_MARK = /(?<![a-z\d])[a-z]{1,2}\d[\w.+#:=()*-]{0,30}\/[\w.:=*-]{0,30}\w/g
function readPlaces(text: string): readonly string[] {
  const words = text.normalize('NFKC').toLowerCase()
  return [SHELF_MARK, FLAT].flatMap((place) => words.match(place) ?? [])
}

/** Sums are none: "1,200,000", "1200000元". */
const makeCodePattern = (gap: string) =>
  new RegExp(String.raw`(?<!\d[,.]?)\d(?:[${gap}]?\d){5,30}(?![${gap}]?\d|,\d|\s?[万亿元])`, 'g')
/** In "8517622990 1200" a blank ends the code, in "0076 5432 1000" it doesn't. */
const CODES = ['-./', '-./ '].map(makeCodePattern)
/** "12/5/2027" has the figures of "1/25/2027", and "2026.12" those that "2026/1/2" has. */
const DATE =
  /^(?:(?:19|20)\d\d([-./ ]?)(?:0?[1-9]|1[0-2])(?:\1(?:0?[1-9]|[12]\d|3[01]))?|\d{1,2}([-./ ])(?:\d{1,2}\2)?(?:19|20)?\d\d)$/
const MOST_CODES = 20

/** Customs, carriers and banks part the figures of a code: who asks for 8517622990 or MSKU1628639 means 8517.62.29.90 and MSKU 162863-9. */
function findCodes(question: string): RegExp | undefined {
  // Several of them are parted by "，", which would become the "," of a sum.
  const text = question.replaceAll('，', '、').normalize('NFKC')
  const codes = CODES.flatMap((pattern) => text.match(pattern) ?? [])
    .filter((code) => !DATE.test(code))
    .map((code) => [...code.replace(/\D/g, '')].join('[-./ ]?'))
  if (codes.length === 0) return undefined
  return new RegExp(String.raw`(?<!\d)(?:${[...new Set(codes)].slice(0, MOST_CODES).join('|')})(?!\d)`)
}

/** Behind the name of a sheet, for what stands over its cells. */
export const BOXES = ' 文本框'
const SHEET = new RegExp(`^工作表 (.+?)(?: 第 \\d+–\\d+ 行|${BOXES}(?:（\\d+）)?)?$`)
const NUMBERED_WORD = /\d+\p{Script=Han}/gu
const readName = (text: string) => text.normalize('NFKC').replace(/\s/g, '')
/** "9(5)" is a class, and another one than "19(5)". */
const holdsName = (text: string, name: string) =>
  text
    .split(name)
    .slice(0, -1)
    .some((before) => /^\D/.test(name) || !/\d$/.test(before))
/** "12月合计多少": of a workbook with a sheet for each month, one is meant, and not the one called "2月". */
function countSheetNames(label: string, question: string): number {
  const name = readName(SHEET.exec(label)?.[1] ?? '')
  const numbered = name.match(NUMBERED_WORD)
  const asked = readName(question)
  if (!numbered) return Number(name.length > 1 && /\D/.test(name) && holdsName(asked, name))
  const askedNumbers: readonly string[] = asked.match(NUMBERED_WORD) ?? []
  return numbered.filter((word) => askedNumbers.includes(word)).length
}

/** Half a phone number is another number. */
const HALF_NUMBER = /\d[\d,.]{0,30}$/
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const kept = takeStart(text, length - 1)
  return `${(/\d/.test(text.charAt(length - 1)) ? kept.replace(HALF_NUMBER, '') : kept).trimEnd()}…`
}

export const writePassage = ({ label, head, text }: DocumentChunk) =>
  `- ${label}：${head ? `${head}\n` : ''}${cutText(text, MOST_PASSAGE_LENGTH)}`
export const sumLengths = (lines: readonly string[]) => sum(lines.map((line) => line.length + 1))

interface Row {
  text: string
  /** With the brand or family that it stands under. */
  words: string
}

function listRows({ head = '', text }: DocumentChunk): Row[] {
  const rows = writeAlike(`${head}\n${text}`).split('\n')
  const groups = listGroups(rows, 1)
  return rows
    .map((row, at) => ({ text: row, words: row.includes('\t') ? [...groups[at]!, row].join('\n') : row }))
    .slice(head.split('\n').length)
}

/** There is room for all of them. */
const FEW_PASSAGES = 10
/**
 * Of many rows with "DN50", those are meant that hold most of the question's other words, too. Of "角阀、铜球阀DN50" no row holds
 * both: each is meant unless another one has all of its words and more. Longer matches give a passage a larger share.
 */
function findHolders(passages: readonly Row[][], part: RegExp, terms: readonly string[]): Map<number, number> {
  const holders = passages.flatMap((rows, at) => {
    const own = rows.filter(({ text }) => part.test(text))
    return own.length > 0 ? [{ at, own }] : []
  })
  if (holders.length <= FEW_PASSAGES) return new Map(holders.map(({ at }) => [at, 1]))
  const found = holders.flatMap(({ at, own }) =>
    own.map(({ words }) => ({ at, held: terms.filter((term) => words.includes(term)) })),
  )
  const best: string[][] = []
  const shares = new Map<number, number>()
  for (const { at, held } of found.toSorted((one, other) => other.held.length - one.held.length)) {
    const known = best.find((more) => held.every((term) => more.includes(term)))
    if (!known) best.push(held)
    if ((known ?? held).length === held.length && !shares.has(at))
      shares.set(at, (held.length + 1) / (best[0]!.length + 1))
  }
  const fullest = [...shares].filter(([, share]) => share === 1)
  return new Map([[...shares], fullest].find((some) => some.length <= passages.length / 2))
}

/** A part number that stands in few places says more than words that stand everywhere. The rarest of several comes first. */
function scoreParts(chunks: readonly DocumentChunk[], query: string, terms: readonly string[]): number[] {
  const groups = chunks.flatMap(({ head = '' }) => writeAlike(head).split('\n').filter(isGroupRow))
  const namesGroup = groups.some((group) => terms.some((term) => group.includes(term)))
  const parts = [...findParts(query), ...(namesGroup ? [/\t/] : [])]
  const passages = parts.length > 0 ? chunks.map(listRows) : []
  const scores = chunks.map(() => 0)
  for (const part of parts) {
    const holders = findHolders(passages, part, terms)
    for (const [at, share] of holders) scores[at]! += share + 1 / holders.size
  }
  return scores
}

/** The best passages for a question that there is room for, in the document's order; without a question, its beginning. */
export function selectRelevantChunks(
  { documentChunks = [] }: Pick<ChatAttachment, 'documentChunks'>,
  query: string,
  room = Infinity,
  changed: ReadonlySet<DocumentChunk> = new Set(),
): DocumentChunk[] {
  const rows = [...query.matchAll(ROW)].map(([, row]) => Number(row))
  const days = readDays(dropParts(query))
  const notes = readNotes(query, ASKED_NOTE)
  const places = readPlaces(query)
  const holdsPlace = ({ text }: DocumentChunk) =>
    places.length > 0 && readPlaces(text).some((place) => places.includes(place))
  const codes = findCodes(query)
  const isWanted = (chunk: DocumentChunk) =>
    changed.has(chunk) ||
    holdsRow(chunk.label, rows) ||
    (days.length > 0 && readDays(chunk.text).some((day) => days.includes(day))) ||
    (notes.length > 0 && readNotes(chunk.text, NOTE).some((note) => notes.includes(note))) ||
    ASKS_FOR.get(chunk.label.replace(/（\d+）$/, ''))?.test(query) === true
  const terms = extractSearchTerms(query.replace(DOCUMENT_ITSELF, ' '))
  const parts = scoreParts(documentChunks, query, terms)
  const scoredRows = scoreRows(documentChunks, terms, query)
  const scores = scorePassages(documentChunks, terms, scoredRows).map((score, position) => {
    const chunk = documentChunks[position]!
    return (
      score +
      CHANGE_WEIGHT *
        (Number(isWanted(chunk)) +
          Number(holdsPlace(chunk)) +
          Number(codes?.test(chunk.text) ?? false) +
          parts[position]! +
          countSheetNames(chunk.label, query))
    )
  })
  const ranking = [...documentChunks.keys()].sort((a, b) => scores[b]! - scores[a]! || a - b)
  const isNamed = scores.some((score) => score >= CHANGE_WEIGHT)
  const chunks = isNamed ? documentChunks : keepBestRows(documentChunks, scoredRows, room)
  const chosen = new Map<number, DocumentChunk>()
  for (const position of ranking) {
    const chunk = chunks[position]!
    const excess = writePassage(chunk).length + 1 - room
    const left = chunk.text.length - excess
    if (excess <= 0) chosen.set(position, chunk)
    else if (left >= LEAST_PASSAGE) chosen.set(position, { ...chunk, text: cutText(chunk.text, left) })
    if (excess > 0) break
    room = -excess
  }
  return [...chosen].sort(([a], [b]) => a - b).map(([, chunk]) => chunk)
}
