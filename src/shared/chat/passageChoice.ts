/** Which passages of a document the agent gets for a question. */
import { keepBestRows } from './askedRows.ts'
import { listContents } from './documentContents.ts'
import { findBest, listRows, readRow, scoreRows, type Row, type ScoredRow } from './documentRows.ts'
import { findNamedPlaces, findRevisions, isRevision } from './namedPlaces.ts'
import { scoreNumberedParts } from './numberedParts.ts'
import { findParts, writeAlike } from './partNumbers.ts'
import { BELOW, isGroupRow } from './passages.ts'
import { cutText, sumLengths, writePassage } from './passageText.ts'
import type { ChatAttachment, DocumentChunk } from './record.ts'
import { extractSearchTerms, isClause, readWords, scoreTerms, sum } from './searchTerms.ts'

/** A passage is cut rather than left out when this much room is left, the first one already with a name and a telephone number. */
const LEAST_PASSAGE = 200
const LEAST_BEGINNING = 40
/** From here on, in passages, it is worth knowing which words are common. */
const LONG_DOCUMENT = 20
/** After the clause itself comes what the question names by its place or number, and of two versions what one of them has alone. */
const NAMED_WEIGHT = 5000

const ROW_WEIGHT = 5

/** Who wants "这个文件" summed up doesn't ask for the rows with "文件柜". */
const DOCUMENT_ITSELF =
  /[这该此本][个份张些]?(?:文件|文档|表格?|资料|附件|合同|清单|名单)|\bth(?:is|e) (?:document|file|list|table|sheet)\b/gi

/** "财务报销有哪些规定": all that stands under "第六章 财务报销" is meant, however often others have "财务". */
const HEADING_WEIGHT = 500
const HEADING_NAME = /\p{Script=Han}{4,}$/u
const namesHeading = (label: string, query: string): boolean =>
  label.split(BELOW).some((heading) => {
    const [name] = HEADING_NAME.exec(heading) ?? []
    return name !== undefined && query.includes(name)
  })

const writeAll = ({ label, head = '', text }: DocumentChunk) => [...label.split(BELOW), head, text].join('\n')

const MOST_CHARACTERS = 30
/** "中午能喝酒吗" asks for "严禁饮酒": characters of the question that are in none of the words that were found. */
function listLooseCharacters(query: string, found: readonly string[]): string[] {
  const rest = found.reduce((text, word) => text.replaceAll(word, ' '), readWords(query))
  return [...new Set(rest.match(/\p{Script=Han}/gu))].slice(0, MOST_CHARACTERS)
}

/** Other passages need room, too: "总结一下" asks for none that has "结". */
const MOST_GUESSES = 5
/** They say less than any word, and nothing unless few passages have them. */
function scoreCharacters(passages: readonly string[], characters: readonly string[]): number[] {
  const scores = passages.map(() => 0)
  for (const character of characters) {
    const holders = passages.flatMap((text, at) => (text.includes(character) ? at : []))
    if (holders.length > passages.length / 10) continue
    for (const at of holders) scores[at]! += Math.log((passages.length + 1) / (holders.length + 0.5))
  }
  const least = scores.toSorted((one, other) => other - one)[MOST_GUESSES] ?? 0
  return scores.map((score) => (score > least ? score : 0))
}

/**
 * The label tells the page or clause that a passage goes on with. A word that stands everywhere tells no passage from another:
 * for "总结这份合同" the beginning of a contract says most.
 */
function scorePassages(
  chunks: readonly DocumentChunk[],
  passages: readonly string[],
  terms: readonly string[],
  rows: readonly ScoredRow[][],
  query: string,
): number[] {
  const scores = chunks.map((chunk, at) => scoreTerms(writeAll(chunk), terms, passages[at]))
  // "关于算法，他的原话是什么？": of an interview, nearly every question holds "关于" and "什么".
  const weights = terms.map((term, at) => {
    if (isClause(term)) return 1
    const holders = scores.filter((score) => score[at]! > 0).length
    const isCommon = chunks.length >= LONG_DOCUMENT && holders > chunks.length / 2
    return isCommon ? 0 : Math.log((chunks.length + 1) / (holders + 0.5))
  })
  const found = terms.filter((_, at) => scores.some((score) => score[at]! > 0))
  const characters = scoreCharacters(passages, listLooseCharacters(query.replace(DOCUMENT_ITSELF, ' '), found))
  return scores.map(
    (score, at) =>
      characters[at]! +
      sum(score.map((value, place) => value * weights[place]!)) +
      ROW_WEIGHT * findBest(rows[at]!) +
      HEADING_WEIGHT * Number(namesHeading(chunks[at]!.label, query)),
  )
}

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

const HAN = /\p{Script=Han}/u
/** "DB-R240怎么换刀片": of an English manual, its name alone is found, and on each page. */
const isForeign = (chunks: readonly DocumentChunk[], query: string) =>
  HAN.test(query) && !chunks.some(({ text }) => HAN.test(text))

/** Rows of a table, and sentences. */
const PIECE = /^[^\n]*\t[^\n]*\n?|[^\n]*?(?:[。；！？\n]|[.;!?] |$)/gm

/**
 * Of a passage that is too long its beginning, and what says most of the question: applications tell at their end what somebody wants
 * to earn.
 */
function cutPassage(text: string, terms: readonly string[], query: string, length: number): string {
  const beginning = cutText(text, length)
  const pieces = text.replace(/\n+/g, '\n').match(PIECE)!.filter(Boolean)
  const rows = pieces.map((piece) => [{ text: piece, above: [] }])
  const scores = scoreRows(rows, pieces.map(readWords), terms, query).map(findBest)
  // What goes on with "下周计划：…" belongs to it.
  for (const [at, piece] of pieces.entries())
    if (at > 0 && (piece.startsWith('\t') || !pieces[at - 1]!.endsWith('\n')))
      scores[at] = Math.max(scores[at]!, scores[at - 1]! / 2)
  if (pieces.every((piece, at) => scores[at] === 0 || beginning.includes(piece.trim()))) return beginning
  const ranking = [...pieces.keys()].slice(1).sort((one, other) => scores[other]! - scores[one]! || one - other)
  const kept = new Set<number>()
  let left = length
  for (const at of [0, ...ranking]) {
    // "…" may stand behind it for what is left out.
    left -= pieces[at]!.length + 1
    if (left < 0) break
    kept.add(at)
  }
  if (kept.size < 2) return beginning
  return pieces.map((piece, at) => (kept.has(at) ? piece : kept.has(at - 1) ? '…' : '')).join('')
}

/** "6.1.5 …", which some standards print as "6. 1. 5". */
const BEGINS_CLAUSE = /^[ \u3000]*([1-9]\d{0,2}(?:\. ?\d{1,3})+)(?![.\d])/gm
/** "6.1.5 …应符合下列规定：" can end a page, and its points stand on the next one: they are as much of the clause that is asked about. */
function followClauses(chunks: readonly DocumentChunk[], scores: number[], clauses: readonly string[]): void {
  let open = ''
  let score = 0
  for (const [at, chunk] of chunks.entries()) {
    if (isRevision(chunk)) continue
    const begun = [...chunk.text.matchAll(BEGINS_CLAUSE)]
    if (clauses.includes(open) && begun[0]?.index !== 0) scores[at] = Math.max(scores[at]!, score)
    open = begun.at(-1)?.[1]!.replaceAll(' ', '') ?? open
    score = scores[at]!
  }
}

/** How much each passage, and each of its rows, says of the question. */
function scoreAll(
  documentChunks: readonly DocumentChunk[],
  query: string,
  terms: readonly string[],
  changed: ReadonlySet<DocumentChunk>,
) {
  const { isAskedFor, countNames } = findNamedPlaces(query)
  const rows = listRows(documentChunks)
  const parts = scoreParts(documentChunks, rows, terms, query)
  const numbered = scoreNumberedParts(query, documentChunks)
  const passages = documentChunks.map((chunk) => readWords(writeAll(chunk)))
  const scoredRows = scoreRows(rows, passages, terms, query)
  const scores = scorePassages(documentChunks, passages, terms, scoredRows, query).map((score, position) => {
    const chunk = documentChunks[position]!
    const isWanted = changed.has(chunk) || isAskedFor(chunk)
    return score + numbered[position]! + NAMED_WEIGHT * (Number(isWanted) + countNames(chunk) + parts[position]!)
  })
  return { scores, scoredRows }
}

/** The best passages for a question that there is room for, in the document's order; without a question, its beginning. */
export function selectRelevantChunks(
  { documentChunks = [] }: Pick<ChatAttachment, 'documentChunks'>,
  query: string,
  room = Infinity,
  changed: ReadonlySet<DocumentChunk> = new Set(),
): DocumentChunk[] {
  const terms = extractSearchTerms(query.replace(DOCUMENT_ITSELF, ' '))
  // The cards of a hundred attachments ask without a question, each time that one is added.
  const { scores, scoredRows } =
    query || changed.size > 0
      ? scoreAll(documentChunks, query, terms, changed)
      : { scores: documentChunks.map(() => 0), scoredRows: documentChunks.map(() => []) }
  followClauses(documentChunks, scores, terms.filter(isClause))
  // What was changed in a passage stands behind it, and must go along: a proposal would read as agreed.
  for (const [at, chunk] of documentChunks.entries())
    if (at > 0 && isRevision(chunk) && !isRevision(documentChunks[at - 1]))
      scores[at] = Math.max(scores[at]!, scores[at - 1]!)
  // "王丽12月迟到了几次": of the sheet of that month, her rows are meant.
  const least = Math.floor(Math.max(...scores) / NAMED_WEIGHT) * NAMED_WEIGHT
  const meantRows = scoredRows.map((each, at) => (scores[at]! < least ? [] : each))
  const { chunks, wanted } = keepBestRows(documentChunks, meantRows, room, query, least > 0)
  const first = new Set([...wanted, ...findRevisions(documentChunks, query, terms.filter(isClause))])
  const ranking = [...chunks.keys()].sort(
    (a, b) => Number(first.has(b)) - Number(first.has(a)) || scores[b]! - scores[a]! || a - b,
  )
  const hasContents =
    (scores.every((score) => score <= 0) || isForeign(documentChunks, query)) &&
    sumLengths(documentChunks.map(writePassage)) > room
  const contents = hasContents ? listContents(documentChunks, room) : []
  room -= sumLengths(contents.map(writePassage))
  const chosen = new Map<number, DocumentChunk>()
  for (const position of ranking) {
    const chunk = chunks[position]
    if (!chunk) continue
    const excess = writePassage(chunk).length + 1 - room
    const left = chunk.text.length - excess
    if (excess <= 0) chosen.set(position, chunk)
    else if (left >= (chosen.size > 0 ? LEAST_PASSAGE : LEAST_BEGINNING))
      chosen.set(position, { ...chunk, text: cutPassage(chunk.text, terms, query, left) })
    if (excess > 0) break
    room = -excess
  }
  return [...contents, ...[...chosen].sort(([a], [b]) => a - b).map(([, chunk]) => chunk)]
}
