/** Which passages of a document the agent gets for a question. */
import { cutText as takeStart } from '../values.ts'
import { HALF_LINK } from './documentLinks.ts'
import { findNamedPlaces } from './namedPlaces.ts'
import { scoreNumberedParts } from './numberedParts.ts'
import { findParts, writeAlike } from './partNumbers.ts'
import { BELOW, findHead, isGroupRow, listGroups, measureText, MOST_PASSAGE_LENGTH } from './passages.ts'
import type { ChatAttachment, DocumentChunk } from './record.ts'
import { extractSearchTerms, isClause, readWords, scoreTerms, sum, weighLength } from './searchTerms.ts'

/** A passage is cut rather than left out when this much room is left. */
const LEAST_PASSAGE = 200
/** From here on, in passages, it is worth knowing which words are common. */
const LONG_DOCUMENT = 20
/** After the clause itself comes what the question names by its place or number, and of two versions what one of them has alone. */
const NAMED_WEIGHT = 5000

const ROW_WEIGHT = 5

/** "8月", and what is too short for a word: "6号楼". */
const SHORT_FIGURE = /(?<!\d)(?:(?:1[0-2]|0?[1-9]) ?月|\d(?!\d))/g

/** A figure with what stands beside it: of "客户65" and "17号楼", a table of sums holds 65 and 17 in many rows. */
const NAMED_FIGURES = [/\p{Script=Han}\d{2,}/gu, /\d{2,}\p{Script=Han}/gu]

/** "8月" is found in "2026-08-15", "jigsaws" in "jigsaw", "Urlaubstage" in "Jahresurlaub", but no 23 in 1234. */
function createFinder(term: string): (text: string) => boolean {
  if (/^\d+ ?月$/.test(term)) {
    const month = Number.parseInt(term, 10)
    const written = new RegExp(`(?:19|20)\\d\\d[-/.年]0?${month}(?!\\d)|(?<!\\d)0?${month} ?月`)
    return (text) => written.test(text)
  }
  if (/^\D?\d+\D?$/.test(term)) {
    const whole = new RegExp(`(?<!\\d)${term}(?!\\d)`)
    return (text) => whole.test(text)
  }
  const stem = /^[a-z]{8,}$/.test(term) ? term.slice(0, 6) : term.replace(/(?<=^[a-z]{2,}[^s])s$/, '')
  return (text) => text.includes(stem)
}

/** Who wants "这个文件" summed up doesn't ask for the rows with "文件柜". */
const DOCUMENT_ITSELF =
  /[这该此本][个份张些]?(?:文件|文档|表格?|资料|附件|合同|清单|名单)|\bth(?:is|e) (?:document|file|list|table|sheet)\b/gi

interface Row {
  text: string
  /** The brand or family that it stands under. */
  above: readonly string[]
}
interface ScoredRow extends Row {
  score: number
}
const findBest = (rows: readonly ScoredRow[]) => Math.max(...rows.map(({ score }) => score))

/** The rows and paragraphs of each passage. Rows that begin empty go on with the one before. */
function listRows(chunks: readonly DocumentChunk[]): Row[][] {
  // The names of columns come with every passage.
  const heads = new Set(chunks.flatMap(({ head }) => head?.split('\n') ?? []))
  const shown = chunks.flatMap(({ text }) => text.split('\n').filter((line) => heads.has(line)))
  /** What stands over the only names of columns is the title of all rows, and says nothing of the first ones. */
  const countTitles = (lines: readonly string[]) =>
    lines.findIndex((line) => heads.has(line) && shown.indexOf(line) === shown.lastIndexOf(line))
  return chunks.map(({ head = '', text }) => {
    const above = head.split('\n')
    const lines = [...above, ...text.split('\n')]
    const groups = text.includes('\t') ? listGroups(lines, 1) : []
    const titles = lines.slice(0, Math.max(0, countTitles(lines)))
    const isGroup = (name: string) => !titles.some((title) => title.startsWith(name))
    const rows: Row[] = []
    for (const [at, line] of lines.entries()) {
      if (heads.has(line) || at < above.length) continue
      if (line.startsWith('\t') && rows.length > 0) rows.at(-1)!.text += `\n${line}`
      else rows.push({ text: line, above: (groups[at] ?? []).filter(isGroup) })
    }
    return rows
  })
}
const readRow = ({ text, above }: Row) => [...above, text].join('\n')

/**
 * How much of the question each row or paragraph holds by itself. Of "东方宾馆买的打印机", hundreds of passages have both, and few
 * in one row.
 */
function scoreRows(rows: readonly Row[][], terms: readonly string[], query: string): ScoredRow[][] {
  const figures = [SHORT_FIGURE, ...NAMED_FIGURES].flatMap((kind) => query.match(kind) ?? [])
  const wanted = [...terms.filter((term) => !isClause(term)), ...new Set(figures)]
  const finders = wanted.map((term) => ({ term, isIn: createFinder(term), rows: 0 }))
  const found = rows.map((passage) => {
    // Most passages have few of the words, and need not be asked for the others row by row.
    const all = readWords(passage.map(readRow).join('\n'))
    const known = finders.filter(({ isIn }) => isIn(all))
    return passage.map((row) => {
      const words = readWords(readRow(row))
      const held = known.filter(({ isIn }) => isIn(words))
      for (const finder of held) finder.rows += 1
      return { row, held }
    })
  })
  const count = sum(rows.map(({ length }) => length))
  const weigh = (finder: (typeof finders)[number]) =>
    weighLength(finder.term) * Math.log((count + 1) / (finder.rows + 0.5))
  return found.map((passage) => passage.map(({ row, held }) => ({ ...row, score: sum(held.map(weigh)) })))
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

/** Of others, the names of their columns or the text around would get lost. Below an empty line begins another table. */
function holdsRowsAlone({ head, text }: DocumentChunk): boolean {
  const lines = text.split('\n')
  return Boolean(head && !lines.includes('')) || (lines.every((line) => line.includes('\t')) && !findHead(lines))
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

/** "财务报销有哪些规定": all that stands under "第六章 财务报销" is meant, however often others have "财务". */
const HEADING_WEIGHT = 500
const HEADING_NAME = /\p{Script=Han}{4,}$/u
const namesHeading = (label: string, query: string): boolean =>
  label.split(BELOW).some((heading) => {
    const [name] = HEADING_NAME.exec(heading) ?? []
    return name !== undefined && query.includes(name)
  })

/**
 * The label tells the page or clause that a passage goes on with. A word that stands everywhere tells no passage from another:
 * for "总结这份合同" the beginning of a contract says most.
 */
function scorePassages(
  chunks: readonly DocumentChunk[],
  terms: readonly string[],
  rows: readonly ScoredRow[][],
  query: string,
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
    (score, at) =>
      sum(score.map((value, place) => value * weights[place]!)) +
      ROW_WEIGHT * findBest(rows[at]!) +
      HEADING_WEIGHT * Number(namesHeading(chunks[at]!.label, query)),
  )
}

/** Half a phone number is another number, and half an address leads elsewhere. */
const HALF_NUMBER = /\d[\d,.]{0,30}$/
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const kept = takeStart(text, length - 1).replace(HALF_LINK, '')
  return `${(/\d/.test(text.charAt(length - 1)) ? kept.replace(HALF_NUMBER, '') : kept).trimEnd()}…`
}

export const writePassage = ({ label, head, text }: DocumentChunk) =>
  `- ${label}：${head ? `${head}\n` : ''}${cutText(text, MOST_PASSAGE_LENGTH + text.length - measureText(text))}`
export const sumLengths = (lines: readonly string[]) => sum(lines.map((line) => line.length + 1))

/** A row as part numbers are looked for in it, alone and with what it stands under. */
interface WrittenRow {
  text: string
  words: string
}
const writeRow = (row: Row): WrittenRow => ({ text: writeAlike(row.text), words: writeAlike(readRow(row)) })

/** There is room for all of them. */
const FEW_PASSAGES = 10
/**
 * Of many rows with "DN50", those are meant that hold most of the question's other words, too. Of "角阀、铜球阀DN50" no row holds
 * both: each is meant unless another one has all of its words and more. Longer matches give a passage a larger share.
 */
function findHolders(rows: readonly WrittenRow[][], part: RegExp, terms: readonly string[]): Map<number, number> {
  const holders = rows.flatMap((passage, at) => {
    const own = passage.filter(({ text }) => part.test(text))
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
  return new Map([[...shares], fullest].find((some) => some.length <= rows.length / 2))
}

/** A part number that stands in few places says more than words that stand everywhere. The rarest of several comes first. */
function scoreParts(
  chunks: readonly DocumentChunk[],
  rows: readonly Row[][],
  terms: readonly string[],
  query: string,
): number[] {
  const groups = chunks.flatMap(({ head = '' }) => writeAlike(head).split('\n').filter(isGroupRow))
  const namesGroup = groups.some((group) => terms.some((term) => group.includes(term)))
  const parts = [...findParts(query), ...(namesGroup ? [/\t/] : [])]
  const written = parts.length > 0 ? rows.map((passage) => passage.map(writeRow)) : []
  const scores = chunks.map(() => 0)
  for (const part of parts) {
    const holders = findHolders(written, part, terms)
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
  const { isAskedFor, countNames } = findNamedPlaces(query)
  const terms = extractSearchTerms(query.replace(DOCUMENT_ITSELF, ' '))
  const rows = listRows(documentChunks)
  const parts = scoreParts(documentChunks, rows, terms, query)
  const numbered = scoreNumberedParts(query, documentChunks)
  const scoredRows = scoreRows(rows, terms, query)
  const scores = scorePassages(documentChunks, terms, scoredRows, query).map((score, position) => {
    const chunk = documentChunks[position]!
    const isWanted = changed.has(chunk) || isAskedFor(chunk)
    return score + numbered[position]! + NAMED_WEIGHT * (Number(isWanted) + countNames(chunk) + parts[position]!)
  })
  const ranking = [...documentChunks.keys()].sort((a, b) => scores[b]! - scores[a]! || a - b)
  const isNamed = scores.some((score) => score >= NAMED_WEIGHT)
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
