/** What of a question is looked for in a document: its clauses and words. */
import { readChineseNumber, writeChineseNumber } from '../chineseNumbers.ts'
import { writeRoman } from '../listNumbers.ts'
import { dropParts } from './partNumbers.ts'

/** Whoever asks politely names the person at the end: the pieces of a long question come to dozens. */
const MAX_SEARCH_TERMS = 100
/** Longer runs of Chinese characters count by their pieces as well. */
const SPLIT_RUN = 3
/** A clause by its number says more than all other words of a question. */
const CLAUSE_WEIGHT = 200
/** "三、费用", for "第三条" and "第三部分". */
const POINT_WEIGHT = 1000
/** It is the clause itself, and no mention of it. */
const OWN_CLAUSE_WEIGHT = 10_000

/** Soft hyphens, and what the narrow columns of a paper do to words: lines end in them, and Chinese ones are spread. */
const PARTED_WORD = /\u00AD\n?|[-\u2010](?<=[a-z].)\n(?=[a-z])|[ \n](?<=\p{Script=Han}.)[ \n]?(?=\p{Script=Han})/gsu

/** What a paper writes as "IC₅₀", or parts at the end of a line, people ask for in plain letters. */
export const readWords = (text: string): string => text.normalize('NFKC').toLowerCase().replace(PARTED_WORD, '')

/** "第三条", "§ 3", "Section 3", "Article IV" and "3.2", but no "3.2万元", no "p<0.05" and no "article I sent". */
const CLAUSE =
  /第\s?([\d０-９]{1,9}|[零〇○一二两三四五六七八九十百千]{1,9})\s?([条章款页]|部分)|(?:§|\b(?:arti(?:cle|kel)|section|clause|chapter|kapitel)) ?(\d{1,4}|(?!i [a-z])(?=[ivxl])(?:xl|l?x{0,3})(?:ix|iv|v?i{0,3})\b)(?!\.?\d)|(?<![\d.]|[<>=＜＞≤≥±]\s?)[1-9]\d{0,2}(?:\.\d{1,3})+(?![\d.]|\s?[%‰万亿元])/gi
const WRITTEN_CLAUSE = /^(?:第\d+(?:[条章款页]|部分)|[\d.]+\.\d+)$/

const ROMAN = new Map(Array.from({ length: 89 }, (_, at) => [writeRoman(at + 1), at + 1]))

function readNumber(number: string): number {
  const digits = number.normalize('NFKC')
  return /^\d/.test(digits) ? Number(digits) : readChineseNumber(digits)
}

/** "第四十五条" and "第 ４５ 条" are the same clause. */
function writeClause([whole, number, unit, foreign]: readonly (string | undefined)[]): string {
  if (foreign) return `第${ROMAN.get(foreign.toLowerCase()) ?? Number(foreign)}条`
  if (!number) return whole!
  return `第${readNumber(number)}${unit}`
}

const NUMBER = String.raw`(?:[\d０-９]{1,3}|[零〇一二三四五六七八九十百]{1,7})`
const TO = String.raw`\s?[-\u2010-\u2015~～到至]\s?`
const CLAUSES = String.raw`${NUMBER}(?:\s?条?(?:${TO}|\s?(?:[、和与及跟或]|以及)\s?)第?\s?${NUMBER})*\s?条`
/** Without "第", "25条有什么风险" names a clause, while "25条数据", "总结成5条" and "再给我3条" count something. */
const COUNTS = String.raw`[\w.\-~～到至、成出结写列给找选共有这那哪前后每约了过几我来想换再提加]`
const IS_ASKED = String.raw`\s?(?:$|[^\p{L}\d]|[的和与及跟或没是怎吗呢]|有[没什问哪风]|不[是对行合]|如何|规定|约定|什么|写[了的得明]|说[了的]|里[的面有]|中[的有]|[要能]不?[改删]|可[以不]|对[我方甲乙]|合[理法]|改[成为])`
const NAMED_CLAUSES = new RegExp(String.raw`第\s?${CLAUSES}|(?<!${COUNTS})(?=\d)${CLAUSES}(?=${IS_ASKED})`, 'gu')
const NEXT_CLAUSE = new RegExp(`(${TO})?第?\\s?(${NUMBER})`, 'g')
const MOST_CLAUSES = 20
/** "第25-27条" are three, and "第25、26条" two. */
const nameClauses = (query: string): string =>
  query.replace(NAMED_CLAUSES, (found) => {
    const numbers: number[] = []
    for (const [, to, written] of found.matchAll(NEXT_CLAUSE)) {
      const number = readNumber(written!)
      const before = to ? numbers.at(-1)! : number
      const isRange = number > before && number - before < MOST_CLAUSES
      for (let next = isRange ? before + 1 : number; next <= number; next += 1) numbers.push(next)
    }
    return numbers.map((number) => `第${number}条`).join('')
  })

const COUNT = String.raw`第\s?([\d０-９]{1,3}|[一二三四五六七八九十]{1,3})\s?`
/** "第五章第二节第三条", which a standard prints as 5.2.3. */
const NESTED_CLAUSE = new RegExp(`${COUNT}章[\\s，,的]*${COUNT}[节条](?:[\\s，,的]*${COUNT}[条款])?`, 'g')
const joinClause = ([, ...counts]: readonly string[]) => counts.filter(Boolean).map(readNumber).join('.')

/** Clauses by their number, then words and runs of Chinese characters, longest first. A longer run counts by its two-character pieces as well. */
export function extractSearchTerms(question: string): string[] {
  const query = nameClauses(question)
  const clauses = new Set([
    ...[...query.matchAll(NESTED_CLAUSE)].map(joinClause),
    ...[...dropParts(query).matchAll(CLAUSE)].map(writeClause),
  ])
  const words = query.replace(CLAUSE, ' ').normalize('NFKC').toLowerCase()
  const terms = new Set<string>()
  // Of names, many characters lie outside of the common block, and count as two signs: "李𠮷", "陈㛃". Short ones are spread, "陈 芳".
  // "谁还没交" asks for those with "未交".
  const formal = words.includes('没') ? words.replaceAll('没有', '未').replaceAll('没', '未') : ''
  for (const [run] of `${words}\t${readWords(words)}\t${formal}`.matchAll(/[a-z0-9]{2,}|\p{Script=Han}{2,}/gu)) {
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
  // "3. Fees" may be the third clause, or the third point of another one. "三、费用" rarely stands below anything.
  const number = Number(/^第(\d+)(?:条|部分)$/.exec(clause)?.[1])
  const count = (point: string) => text.match(new RegExp(`^ *${point}`, 'gmu'))?.length ?? 0
  let score = number
    ? count(`${number}(?:[.、．]| (?=\\p{L}))`) * CLAUSE_WEIGHT +
      count(`${writeChineseNumber(number)}、`) * POINT_WEIGHT
    : 0
  for (const found of text.matchAll(CLAUSE)) {
    if (writeClause(found) !== clause) continue
    const isOwn = text.slice(text.lastIndexOf('\n', found.index) + 1, found.index).trim() === ''
    score += isOwn ? OWN_CLAUSE_WEIGHT : CLAUSE_WEIGHT
  }
  return score
}

/** Standards print the numbers of their clauses as "5. 3. 2" or "5．3．2". */
const joinNumbers = (text: string): string =>
  text.replace(/^ *\d{1,3}(?: ?[.．] ?\d{1,3})+(?=\s)/gm, (number) => number.normalize('NFKC').replaceAll(' ', ''))

export const isClause = (term: string): boolean => WRITTEN_CLAUSE.test(term)

export const weighLength = (term: string): number => Math.min(Math.max(term.length, 2), 12)

/** What each term adds to the score of a passage. */
export function scoreTerms(text: string, terms: readonly string[], passage = readWords(text)): number[] {
  const numbered = joinNumbers(text)
  return terms.map((term) =>
    isClause(term) ? scoreClause(numbered, term) : countTerm(passage, term) * weighLength(term),
  )
}

export const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0)
export const scoreChunkText = (text: string, terms: readonly string[]): number => sum(scoreTerms(text, terms))
