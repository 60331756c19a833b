/**
 * What reviewers took out of a paragraph and put into it, and what somebody gave a colour there. A reader has the text as if all
 * changes were accepted, and without colours. People ask who has changed what, and what is wrong with the red words.
 */
import { BELOW, CLAUSE_HEADING } from '#shared/chat/passages.ts'
import { readGround } from './wordColours.ts'
import type { WordNumber } from './wordNumbers.ts'
import {
  findElement,
  isElement,
  isEmptyRun,
  isStruck,
  listNearest,
  readPlain,
  readSetting,
  readTexts,
  readWritten,
  STRUCK,
  type XmlElement,
  type XmlNode,
} from './wordXml.ts'

const KINDS: Record<string, string> = { 'w:del': '删除', 'w:moveFrom': '移走', 'w:ins': '新增', 'w:moveTo': '移入' }
const IS_GONE = /删除$|移走$|^划去$/
/** What still stands in the text need not be told whole. */
const LONGEST_PART = 80
const TEXTS = new Set(['w:t', 'w:delText'])
/** Settings, what stands there twice, and the paragraphs of a text box, which tell their own. */
const ASIDE = new Set(['w:pPr', 'w:rPr', 'mc:Fallback', 'w:p'])

export interface Piece {
  text: string
  /** "王律师删除"; empty for what stayed. */
  change: string
}

const listPieces = (nodes: readonly XmlNode[], change: string): Piece[] =>
  nodes.flatMap((node) => {
    if (!isElement(node) || ASIDE.has(node.name)) return []
    if (TEXTS.has(node.name)) return [{ text: readPlain(readTexts(node)), change }]
    if (node.name === 'w:tab' || node.name === 'w:br') return [{ text: ' ', change }]
    // Many cross a figure out by hand, beside the one that a reviewer puts in.
    if (node.name === 'w:r' && !IS_GONE.test(change) && isStruck(node)) return listPieces(node.children, STRUCK)
    const kind = KINDS[node.name]
    return listPieces(node.children, kind ? readPlain(node.attribs['w:author'] ?? '') + kind : change)
  })

const shorten = (text: string) =>
  text.length > LONGEST_PART ? `${text.slice(0, LONGEST_PART / 2)}…${text.slice(-LONGEST_PART / 2)}` : text

/** Word cuts one change into many. */
function writePieces(pieces: readonly Piece[], shortenText = shorten): string {
  const joined: Piece[] = []
  for (const piece of pieces) {
    const last = joined.at(-1)
    if (last?.change === piece.change) last.text += piece.text
    else if (piece.text) joined.push({ ...piece })
  }
  return joined
    .map(({ text, change }) => {
      const told = IS_GONE.test(change) ? text : shortenText(text)
      return change ? `[${change}：${told}]` : told
    })
    .join('')
}

export const readPieces = ({ children }: XmlElement): Piece[] => listPieces(children, '').filter(({ text }) => text)
/** Writer puts a joiner into empty rows that are deleted. */
const IS_SEEN = /[^\s\u200d]/
const areChanged = (pieces: readonly Piece[]) =>
  pieces.some(({ text, change }) => change && change !== STRUCK && IS_SEEN.test(text))

/** `lost` is the number that a clause had which no longer stands by itself, or a row that is deleted. */
export function tellLost(pieces: readonly Piece[], lost: string): readonly Piece[] {
  const { change = '' } = pieces[0] ?? {}
  return IS_GONE.test(change) || pieces.length === 0 ? [{ text: readPlain(lost), change }, ...pieces] : pieces
}

/** "付款期限为[王律师删除：三十][王律师新增：十]日"; empty when nobody changed a word. */
export const writeRevisions = (pieces: readonly Piece[], lost: string): string =>
  areChanged(pieces) ? writePieces(tellLost(pieces, lost)) : ''

const GAP = ' | '
/** What is between two parts that somebody changed belongs to the change. */
const joinParts = (parts: readonly (readonly Piece[])[], gap: string): Piece[] =>
  parts.flatMap((pieces, at) => {
    const [before, after] = [parts[at - 1]?.at(-1)?.change, pieces[0]?.change]
    return [...(at > 0 ? [{ text: gap, change: (before === after && after) || '' }] : []), ...pieces]
  })

/** Some hold the whole text of a contract. */
const LONGEST_CELL = 400
export interface RevisedCell {
  /** Those that it had as well. */
  paragraphs: readonly (readonly Piece[])[]
  /** What it says as a part of the cell above. */
  merged: string
}

/**
 * "DN65 | 20 | [王厂长删除：4周][王厂长新增：6周]": "6周" alone may stand in every row. The clauses of a contract in two columns are told
 * as if they stood in none.
 */
export function writeRevisedRow(row: XmlElement, cells: readonly RevisedCell[]): string[] {
  const [mark] = ['w:del', 'w:ins'].flatMap((name) => findElement(row, 'w:trPr', name) ?? [])
  const ofRow = mark ? readPlain(mark.attribs['w:author'] ?? '') + KINDS[mark.name] : ''
  const clauses: string[] = []
  const told = cells.map(({ paragraphs, merged }): readonly Piece[] => {
    if (merged) return [{ text: merged, change: '' }]
    const pieces = joinParts(paragraphs, ' ')
    if (ofRow)
      return (pieces.length > 0 ? pieces : [{ text: '', change: '' }]).map(({ text, change }) => ({
        text,
        change: change || ofRow,
      }))
    const isLong = paragraphs.length > 1 && pieces.map(({ text }) => text).join('').length > LONGEST_CELL
    if (!isLong) return pieces
    clauses.push(...paragraphs.filter(areChanged).map((paragraph) => writePieces(paragraph)))
    return pieces.filter(({ change }) => !IS_GONE.test(change)).map(({ text }) => ({ text, change: '' }))
  })
  const shortenCells = (text: string) => text.split(GAP).map(shorten).join(GAP)
  return [...(told.some(areChanged) ? [writePieces(joinParts(told, GAP), shortenCells)] : []), ...clauses]
}

/** "（二）", "(a)", "1.", also of a point that is deleted. */
const POINT = /^(?:\[[^：\]]*：)?\s*(?:[（(][^（()）]{1,3}[)）]|\d{1,2}[.、](?!\d)|[①-⑳])/
/** "第五条（二）…": many clauses have a second point. `line` is where it stands, under the headings of `name`. */
export function nameClause(revision: string, line: string, name: string): string {
  const [clause = ''] = CLAUSE_HEADING.exec(name.split(BELOW).at(-1)!) ?? []
  const point = revision.trimStart()
  return POINT.test(point) && !CLAUSE_HEADING.test(line) ? clause + point : revision
}

const NEW = new Set(['w:ins', 'w:moveTo'])
const hasOldWords = (nodes: readonly XmlNode[]): boolean =>
  nodes.some(
    (node) =>
      isElement(node) && !NEW.has(node.name) && (node.name === 'w:r' ? !isEmptyRun(node) : hasOldWords(node.children)),
  )

/**
 * Answers the number that a paragraph had before all changes, and nothing for a new one. Who begins a new clause behind another
 * one parts that in two: its number stays with its words, though its end now belongs to the new one.
 */
export function createFormerNumbers(number: (properties: XmlElement) => WordNumber): (paragraph: XmlElement) => string {
  let isCounted = false
  return (paragraph) => {
    const properties = findElement(paragraph, 'w:pPr')
    const isParted = [...NEW].some((change) => findElement(properties, 'w:rPr', change))
    const counts = !isCounted && (!isParted || hasOldWords(paragraph.children))
    isCounted = isParted && (isCounted || counts)
    const former = findElement(properties, 'w:pPrChange', 'w:pPr') ?? properties
    return counts && former ? number(former).text : ''
  }
}

/** "第三条（原第四条） ": other clauses, and people, still call it by the old one. */
export function tellFormer(number: WordNumber, former: string): WordNumber {
  const [now, before] = [number.text.trimEnd(), former.trimEnd()]
  if (!now || !before || now === before) return number
  return { ...number, text: `${now}（原${before}）${number.text.slice(now.length)}` }
}

/** What forms have beside a name that must be filled in. */
const STAR = /^\s*[*＊]+\s*$/
const RED = /^[c-f].[0-3].[0-3].$/i
/** Writer marks words with a ground of their own. Code and pasted words have pale or grey ones. */
const LEAST_COLOUR = 0x50
function readMarker(properties: XmlElement | undefined): string {
  const [red = 0, green = 0, blue = 0] = readGround(properties) ?? []
  if (Math.max(red, green, blue) - Math.min(red, green, blue) < LEAST_COLOUR) return ''
  if (red > 0xb0 && Math.max(green, blue) < 0x40) return '标红'
  return Math.min(red, green) > 0xb0 ? '标黄' : '高亮'
}
function readColour(run: XmlElement, text: string): string {
  const marker = readSetting(run, 'w:rPr', 'w:highlight') ?? 'none'
  if (STAR.test(text)) return ''
  if (marker !== 'none') return marker === 'yellow' ? '标黄' : '高亮'
  const ink = readSetting(run, 'w:rPr', 'w:color') ?? ''
  // White words on a ground are the heads of a design.
  const ground = /^f{6}$/i.test(ink) ? '' : readMarker(findElement(run, 'w:rPr'))
  return ground || (RED.test(ink) ? '标红' : '')
}

export interface ColouredText {
  text: string
  /** Headings and letterheads are red as a whole. */
  isWhole: boolean
}

/** "Science [标黄：is] important": so teachers correct, and colleagues ask for a look. Undefined without such words. */
export function writeColours(paragraph: XmlElement): ColouredText | undefined {
  const runs = listNearest(paragraph, 'w:r').filter((run) => !findElement(run, 'w:delText'))
  const pieces = runs.map((run) => {
    const text = listPieces(run.children, '')
      .map((piece) => piece.text)
      .join('')
    return { text, change: readColour(run, text) }
  })
  const worded = pieces.filter(({ text }) => text.trim())
  if (!worded.some(({ change }) => change)) return undefined
  return { text: writePieces(pieces), isWhole: worded.every(({ change }) => change) }
}

const readCell = (cell: XmlElement) =>
  listNearest(cell, 'w:p')
    .flatMap(({ children }) => listPieces(children, ''))
    .map(({ text, change }) => (IS_GONE.test(change) ? '' : text))
    .join('')

/**
 * "[标黄：交接确认书 | P26-27]": rows with yellow or red cells. Heads of tables are coloured as well, and so are the labels of a form,
 * in most of its rows.
 */
export function writeColouredRows(table: XmlElement): ColouredText[] {
  const rows = listNearest(table, 'w:tr').map((row) =>
    listNearest(row, 'w:tc').map((cell) => {
      const marker = readMarker(findElement(cell, 'w:tcPr'))
      return { cell, change: marker === '高亮' ? '' : marker }
    }),
  )
  const ofHead = new Set(rows[0]?.map(({ change }) => change))
  const marked = rows.filter((cells) =>
    cells.some(({ cell, change }) => change && !ofHead.has(change) && readWritten([cell]).trim()),
  )
  if (marked.length > rows.length / 2) return []
  return marked.map((cells) => {
    const pieces = cells.flatMap(({ cell, change }, at): Piece[] => [
      ...(at > 0 ? [{ text: GAP, change: cells[at - 1]!.change === change ? change : '' }] : []),
      { text: readCell(cell), change },
    ])
    return { text: writePieces(pieces), isWhole: false }
  })
}

/** Where there is more of it, colours are how a document looks. */
const MOST_COLOURED = 3000
/** All of it, once there are words among others: whoever asks what is red means the red paragraphs, too. */
export function listColoured(found: readonly ColouredText[]): string[] {
  const texts = found.map(({ text }) => text)
  return found.every(({ isWhole }) => isWhole) || texts.join('').length > MOST_COLOURED ? [] : texts
}
