/** Readers of Word documents pass over what Word only works out when it shows them. Here it is written into the text. */
import { buffer } from 'node:stream/consumers'
import yauzl from 'yauzl'
import yazl from 'yazl'
import { belongsToEachRow, listFurtherColumns, type Column } from '#shared/mergedCells.ts'
import { writePlacedTexts, writeTwoLines, type PlacedText } from '#shared/raisedSigns.ts'
import { cutText } from '#shared/values.ts'
import { isPage, writeOutPage } from './wordChunks.ts'
import { writeEquation, writeEquationField } from './wordEquations.ts'
import { createHeadingSigns } from './wordHeadings.ts'
import { writeLines } from './wordLines.ts'
import { findMargins, findRelations, readMargins } from './wordMargins.ts'
import { numberNotes } from './wordNotes.ts'
import { createWordNumbers, POINT, readPoint, type WordNumber } from './wordNumbers.ts'
import { writePlaces } from './wordPlaces.ts'
import { writeColours, writeRevisions, type ColouredText } from './wordRevisions.ts'
import { createSettingReader } from './wordStyles.ts'
import {
  ASIDE,
  escapeHtml,
  findElement,
  FONT_SIGN,
  GONE,
  isElement,
  isOn,
  isStruck,
  listElements,
  listNearest,
  parseXml,
  readPlain,
  readSetting,
  readTexts,
  readTick,
  readWhole,
  SIGN_FONT,
  STRUCK,
  UNDERLINED,
  writeXml,
  type XmlElement,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

/** `text` leaves out all that is no text, and gives each row of a table a line, with tabs between its cells. */
export type WordUse = 'text' | 'preview'

/** The style of dotted characters in a preview. */
export const DOTTED = 'Dotted'
/** And that of the places that comments belong to. */
export const REMARKED = 'Remarked'
/** Before a number in a preview, once for each level that it stands below the first. */
export const DEEPER = '\u2003'

const MAIN_PART = /^word\/document\d*\.xml$/
const NOTES_PART = /^word\/(?:footnotes|endnotes|comments)\d*\.xml$/
const NUMBERING_PART = /^word\/numbering\d*\.xml$/
const STYLES_PART = /^word\/styles\d*\.xml$/
const MOST_COLUMNS = 63
/** Fields such as the number of a table or a name of a mailing, and changes of the direction of writing. */
const WRAPPERS = new Set(['w:fldSimple', 'w:bdo', 'w:dir'])
const PICTURES = new Set(['w:drawing', 'w:pict', 'w:object'])

// ---- what no page shows

const FIELD_PARTS = new Set(['w:rPr', 'w:fldChar', 'w:instrText'])
const isEmptyRun = (run: XmlElement) => run.children.every((node) => isElement(node) && node.name === 'w:rPr')

/** Hidden answers of an exam, and what a field only reckons with: `IF «性别» = "男" "先生" "女士"`. `fields` are the open ones. */
function dropUnseen(parent: XmlTree | XmlElement, fields: string[] = []): void {
  const isRun = 'name' in parent && parent.name === 'w:r'
  const isHidden = isRun && isOn(findElement(parent, 'w:rPr', 'w:vanish'))
  parent.children = parent.children.filter((node) => {
    if (!isElement(node)) return true
    if (node.name === 'w:fldChar') {
      const state = node.attribs['w:fldCharType'] ?? ''
      if (state !== 'begin') fields.pop()
      if (state !== 'end') fields.push(state)
    }
    const isUnseen = isRun && !FIELD_PARTS.has(node.name) && (isHidden || fields.includes('begin'))
    if (isUnseen) return false
    // A field that never ends must not cost more than its paragraph.
    dropUnseen(node, node.name === 'w:p' ? [] : fields)
    const isHiddenParagraph = node.name === 'w:p' && isOn(findElement(node, 'w:pPr', 'w:rPr', 'w:vanish'))
    return !isHiddenParagraph || ['w:r', 'm:r'].some((kind) => !listNearest(node, kind).every(isEmptyRun))
  })
}

// ---- what is written in

/** `text` comes from the document itself, with its entities. */
const makeText = (text: string) => parseXml(`<w:t xml:space="preserve">${text}</w:t>`).children as XmlElement[]
const makeRun = (text: string) =>
  text ? (parseXml(`<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`).children as XmlElement[]) : []
function makeParagraph(children: XmlNode[]): XmlElement {
  const [paragraph] = parseXml('<w:p/>').children as [XmlElement]
  paragraph.children = children
  return paragraph
}

/** Where pupils are to write, many worksheets have nothing but underlined blanks, which no text shows. */
function drawGaps(run: XmlElement): void {
  if ((readSetting(run, 'w:rPr', 'w:u') ?? 'none') === 'none') return
  run.children = run.children.flatMap((node): XmlNode[] => {
    if (!isElement(node)) return [node]
    if (node.name === 'w:tab') return makeText('________')
    const [text] = node.name === 'w:t' ? node.children : []
    const isGap = text !== undefined && 'data' in text && /^[ \u00a0\u3000]{2,}$/.test(text.data)
    return isGap ? makeText(text.data.replaceAll('\u3000', '__').replace(/[^_]/g, '_')) : [node]
  })
}

/** Readers draw one line through words, and pass over two. */
function drawStrikes(run: XmlElement): void {
  const properties = findElement(run, 'w:rPr')
  if (isOn(findElement(properties, 'w:dstrike'))) properties!.children.unshift(...parseXml('<w:strike/>').children)
}

/** Readers know no dots below characters. */
function drawDots(run: XmlElement): void {
  const properties = findElement(run, 'w:rPr')
  if ((readSetting(properties, 'w:em') ?? 'none') !== 'none')
    properties!.children.unshift(...parseXml(`<w:rStyle w:val="${DOTTED}"/>`).children)
}

function markSymbols(run: XmlElement): void {
  const font = findElement(run, 'w:rPr', 'w:rFonts')?.attribs['w:ascii'] ?? ''
  if (!SIGN_FONT.test(font)) return
  run.children = run.children.flatMap((node) =>
    isElement(node) && node.name === 'w:t'
      ? (readTexts(node).match(/&[^;]+;|./gsu) ?? []).flatMap((part) => {
          const sign = readPlain(part)
          return FONT_SIGN.test(sign)
            ? parseXml(`<w:sym w:font="${font}" w:char="${sign.charCodeAt(0).toString(16).padStart(4, '0')}"/>`)
                .children
            : makeText(part)
        })
      : [node],
  )
}

const PLACES = { superscript: 'over', subscript: 'under' } as const

/** The texts of a paragraph, one behind the other. */
const listTexts = (nodes: readonly XmlNode[]): (PlacedText & { node: { data: string } })[] =>
  nodes.flatMap((node) => {
    if (!isElement(node) || ASIDE.has(node.name)) return []
    if (node.name !== 'w:r') return listTexts(node.children)
    const texts = listElements(node, 'w:t').flatMap(({ children }) => children.filter((text) => 'data' in text))
    const fonts = findElement(node, 'w:rPr', 'w:rFonts')?.attribs ?? {}
    const isPlain = texts.every(({ data }) => /^[\d\s.,+()/-]*$/.test(data))
    const isOther = SIGN_FONT.test(fonts['w:ascii'] ?? '') && !isPlain
    const place = isOther ? undefined : PLACES[readSetting(node, 'w:rPr', 'w:vertAlign') as keyof typeof PLACES]
    if (place) delete fonts['w:ascii']
    return texts.map((text) => ({ node: text, text: text.data, place }))
  })

/** "10⁸", "Ø20(+0.021/0)". */
function writePlacedSigns(nodes: readonly XmlNode[]): void {
  const texts = listTexts(nodes)
  for (const [at, text] of writePlacedTexts(texts).entries()) texts[at]!.node.data = text
}

/** Small words in two lines within one: "Ø12(0/-0.018)". Word cuts them into many runs. */
function joinLines(paragraph: XmlElement): void {
  const groups: { data: string }[][] = [[]]
  for (const run of listNearest(paragraph, 'w:r')) {
    const { 'w:combine': combine = '' } = findElement(run, 'w:rPr', 'w:eastAsianLayout')?.attribs ?? {}
    if (/^(?:1|true|on)$/.test(combine)) groups.at(-1)!.push(...listTexts([run]).map(({ node }) => node))
    else groups.push([])
  }
  for (const texts of groups) {
    const written = writeTwoLines(texts.map(({ data }) => data).join(''))
    for (const [at, text] of texts.entries()) text.data = at === 0 ? written : ''
  }
}

/** "解释加点的词", "翻译画线的句子", but "策划线下活动" and "动画线上课程" ask for none. */
export const ASKS_FOR_LINES = /(?<![计规策筹谋企区动漫绘国图油版插])[画划](?:横|波浪|双横)?线/
function readMark(run: XmlElement, asksForLines: boolean, open: string): string {
  const isSet = (name: string) => (readSetting(run, 'w:rPr', name) ?? 'none') !== 'none'
  const hasWords = listElements(run, 'w:t').some((text) => readTexts(text).trim())
  if (isStruck(run) && (hasWords || open === STRUCK)) return STRUCK
  if (!hasWords) return ''
  if (isSet('w:em')) return '加点'
  if (!asksForLines || !isSet('w:u')) return ''
  return readSetting(run, 'w:rPr', 'w:u') === 'wave' ? '波浪线' : UNDERLINED
}

/**
 * What a question points at is told by dots and lines alone: "[加点：诣]太守". A weight that was crossed out would run into the new
 * one: "[划去：8,460]8,640". Word cuts one word into many runs, and puts some of them into links and revisions.
 */
function tellMarks(nodes: readonly XmlNode[], asksForLines: boolean): XmlNode[] {
  let open = ''
  const tell = (node: XmlNode): XmlNode[] => {
    if (!isElement(node) || ASIDE.has(node.name)) return [node]
    if (node.name !== 'w:r') {
      node.children = node.children.flatMap(tell)
      return [node]
    }
    const before = open
    open = readMark(node, asksForLines, before)
    return before === open ? [node] : [...makeRun((before && ']') + (open && `[${open}：`)), node]
  }
  const told = nodes.flatMap(tell)
  return open ? [...told, ...makeRun(']')] : told
}

/** Tables that only hold a page together have one column. */
const hasColumns = (table: XmlElement) => listNearest(table, 'w:tr').some((row) => listNearest(row, 'w:tc').length > 1)

/** A box of an older form. */
function writeTick(box: XmlElement | undefined): XmlNode[] {
  const isTicked = isOn(findElement(box, 'w:checked') ?? findElement(box, 'w:default'))
  return box ? makeText(isTicked ? '☒' : '☐') : []
}

/** What was chosen from a list of an older form stands nowhere else. */
function writeChoice(list: XmlElement | undefined): XmlNode[] {
  const place = readWhole(readSetting(list, 'w:result') ?? readSetting(list, 'w:default')) ?? 0
  return makeText(listElements(list, 'w:listEntry')[place]?.attribs['w:val'] ?? '')
}

/** Readers know the fonts that draw pictures in place of letters, and leave out the signs of all others. */
function writeSymbol({ attribs: { 'w:font': font = '', 'w:char': code = '' } }: XmlElement): XmlNode[] | undefined {
  const sign = Number.parseInt(code.replace(/^f0/i, '00'), 16)
  const tick = readTick(font, sign)
  if (tick) return makeText(tick)
  const isText = !SIGN_FONT.test(font) && /[\p{L}\p{N}\p{P}\p{S}]/u.test(String.fromCharCode(sign))
  return isText ? makeText(`&#${sign};`) : undefined
}

/** Papers have their circuits as pictures, and many of their formulas. Whoever reads "当时" must know that something stood between. */
function writePicture(element: XmlElement): XmlNode[] | undefined {
  if (listNearest(element, 'w:txbxContent').length > 0) return undefined
  const [object] = listNearest(element, 'o:OLEObject')
  if (object?.attribs.ProgID?.startsWith('Equation')) return makeText('[公式图]')
  return ['pic:pic', 'v:imagedata'].some((name) => listNearest(element, name).length > 0) ? makeText('[图]') : undefined
}

const MOST_CHART_TEXT = 2000
const readChartTexts = (nodes: readonly XmlNode[]): string[] =>
  nodes.filter(isElement).flatMap((node) => {
    const texts = node.name === 'c:v' || node.name === 'a:t' ? [readTexts(node)] : readChartTexts(node.children)
    return node.name === 'a:p' ? [texts.join('')] : texts
  })

/** "[图：销售额，1月，2月，12，15]" */
function writeChart(chart: XmlTree): XmlNode[] {
  const text = readPlain(
    readChartTexts(chart.children)
      .filter((part) => part.trim())
      .join('，'),
  )
  return makeText(text ? `[图：${escapeHtml(cutText(text, MOST_CHART_TEXT))}]` : '[图]')
}

/** Everything in it stands there twice, and would count twice. Some programs give only a picture of a text box for older readers. */
function chooseContent(element: XmlElement): XmlNode[] {
  const older = findElement(element, 'mc:Fallback')
  const hasText = older && listNearest(older, 'w:txbxContent').length > 0
  const newer = findElement(element, 'mc:Choice')
  return [...(older?.children ?? []), ...(newer && !hasText ? listNearest(newer, 'w:txbxContent') : [])]
}

/** Titles that were drawn, and what lies across each page of a draft. */
const writeArt = ({ attribs: { string = '' } }: XmlElement) => (string ? [makeParagraph(makeRun(string))] : [])

/** Of a row that begins further right than the others, readers would shift all cells. */
function fillRow(row: XmlElement): void {
  const width = readWhole(readSetting(row, 'w:trPr', 'w:gridBefore')) ?? 0
  if (width > 0)
    row.children.unshift(...parseXml(`<w:tc><w:tcPr><w:gridSpan w:val="${width}"/></w:tcPr><w:p/></w:tc>`).children)
}

function writeCell(cell: XmlElement): XmlNode[] {
  const paragraphs = listNearest(cell, 'w:p').map(({ children }) =>
    children.filter((node) => !isElement(node) || node.name !== 'w:pPr'),
  )
  return paragraphs.flatMap((children, at) => (at > 0 ? [...makeRun(' '), ...children] : children))
}

const readWritten = (nodes: readonly XmlNode[]): string =>
  nodes
    .map((node) => (isElement(node) ? (node.name === 'w:t' ? readTexts(node) : readWritten(node.children)) : ''))
    .join('')

/** The further lines of a table within a cell stay in its column. */
function keepColumn(words: readonly XmlNode[], place: number): void {
  for (const { node } of listTexts(words))
    node.data = node.data.replaceAll('\n', `\n${'\t'.repeat(Math.min(place, MOST_COLUMNS))}`)
}

/** Within a cell, its own columns must not pass for those around it: "品名 | 数量". */
function writeTable(table: XmlElement, isInRow: boolean): XmlElement {
  const gap = isInRow ? ' | ' : '\t'
  const rows = listNearest(table, 'w:tr').filter((row) => !findElement(row, 'w:trPr', 'w:del'))
  /** What stands beside several rows, by its column. */
  const beside = new Map<number, string>()
  const told: Column[][] = []
  return makeParagraph(
    rows.flatMap((row, at) => {
      const columns: Column[] = []
      const line = [
        ...makeRun(at > 0 ? '\n' : ''),
        ...listNearest(row, 'w:tc').flatMap((cell) => {
          const place = columns.length
          // Some programs write 0 for a cell of one column.
          const width = Math.min(readWhole(readSetting(cell, 'w:tcPr', 'w:gridSpan')) || 1, MOST_COLUMNS)
          const merge = findElement(cell, 'w:tcPr', 'w:vMerge')
          const goesOn = merge !== undefined && merge.attribs['w:val'] !== 'restart'
          const words = goesOn ? makeRun(beside.get(place) ?? '') : writeCell(cell)
          const text = readWritten(words)
          const isName = belongsToEachRow(readPlain(text))
          if (!goesOn) beside.set(place, merge && isName ? text : '')
          const further = isName ? listFurtherColumns(told, place, place + width - 1) : []
          const covered = Array.from({ length: width - 1 }, (_, next) =>
            further.includes(place + next + 1) ? text : undefined,
          )
          columns.push(text, ...covered)
          if (!isInRow) keepColumn(words, place)
          return [
            ...makeRun(place > 0 ? gap : ''),
            ...words,
            ...makeRun(covered.map((again = '') => gap + again).join('')),
          ]
        }),
      ]
      told.push(columns)
      return line
    }),
  )
}

function createRewriter(
  use: WordUse,
  number: (properties: XmlElement) => WordNumber,
  asksForLines: boolean,
  openPart: (id: string | undefined) => XmlTree,
  signHeading: (properties: XmlElement) => string = () => '',
  settings?: XmlElement,
) {
  const isText = use === 'text'
  const notes = new Map<string, { author: string; words: XmlNode[] }>()
  let noteNumbers: ReadonlyMap<XmlElement, string> = new Map()
  const revisions: string[] = []
  const comments: string[] = []
  const coloured: ColouredText[] = []
  /** Paragraphs whose end was deleted, or moved away with its words: they begin the next one, behind its number. */
  let joined: XmlNode[] = []
  /** What the field says that is being read. */
  let instruction = ''
  const rewriteAll = (nodes: readonly XmlNode[], isInRow: boolean) =>
    nodes.flatMap((node) => (isElement(node) ? rewrite(node, isInRow) : [node]))

  /** A preview draws its points itself. */
  function writeLabel({ text, level, needsIndent }: WordNumber, isInRow: boolean): string {
    if (!isText) return text === POINT ? '' : DEEPER.repeat(level) + text
    return needsIndent && !isInRow ? '  '.repeat(level) + text : text
  }

  function rewriteParagraph(element: XmlElement, isInRow: boolean): XmlElement[] {
    const properties = findElement(element, 'w:pPr')
    const isJoined = ['w:del', 'w:moveFrom'].some((change) => findElement(properties, 'w:rPr', change))
    const label = properties && !isJoined ? writeLabel(number(properties), isInRow) : ''
    joinLines(element)
    const revised = isText ? writeRevisions(element) : ''
    if (revised) revisions.push(readPlain(label) + revised)
    const colours = isText ? writeColours(element) : undefined
    if (colours) coloured.push({ ...colours, text: readPlain(label) + colours.text })
    const before = joined
    joined = []
    const written = element.children.filter((node) => node !== properties)
    const told = isText ? tellMarks(written, asksForLines) : written
    if (isText) writePlacedSigns(told)
    const words = [...before, ...rewriteAll(told, isInRow)]
    if (isJoined) joined = words
    const isHeading = isText && !isInRow && properties && readWritten(words).trim() !== ''
    const sign = isHeading ? signHeading(properties) : ''
    element.children = [...(properties && !isText ? [properties] : []), ...makeRun(sign + label), ...words]
    return isJoined ? [] : [element]
  }

  function rewriteTable(element: XmlElement, isInRow: boolean): XmlNode[] {
    const isTable = hasColumns(element)
    element.children = rewriteAll(element.children, isInRow || isTable)
    return isTable || isInRow
      ? [writeTable(element, isInRow)]
      : listNearest(element, 'w:tc').flatMap((cell) => cell.children)
  }

  function rewrite(element: XmlElement, isInRow: boolean): XmlNode[] {
    const { name } = element
    if (GONE.has(name)) return [element]
    if (name === 'w:r') {
      drawGaps(element)
      markSymbols(element)
      if (!isText) {
        drawStrikes(element)
        drawDots(element)
      }
    }
    if (name === 'w:p') return rewriteParagraph(element, isInRow)
    if (name === 'm:oMath') return makeRun(writeEquation(element))
    if (name === 'm:oMathPara') return rewriteAll(listElements(element, 'm:oMath'), isInRow)
    if (name === 'w:ruby') return writeReading(element, isInRow)
    if (WRAPPERS.has(name)) return rewriteAll(element.children, isInRow)
    // Readers make a control of a box that can be ticked, which is no text.
    if (name === 'w:sdt') return rewriteAll(findElement(element, 'w:sdtContent')?.children ?? [], isInRow)
    if (name === 'w:instrText') instruction += readTexts(element)
    if (name === 'w:fldChar')
      return [
        ...writeTick(findElement(element, 'w:ffData', 'w:checkBox')),
        ...writeChoice(findElement(element, 'w:ffData', 'w:ddList')),
        ...endInstruction(),
        element,
      ]
    if (name === 'w:altChunk') return rewriteAll(openPart(element.attribs['r:id']).children, isInRow)
    if (name === 'w:sym') return writeSymbol(element) ?? [element]
    if (name === 'mc:AlternateContent') return rewriteAll(chooseContent(element), isInRow)
    if (isText && name === 'w:rPr') return []
    if (name === 'w:tr') fillRow(element)
    if (name === 'v:textpath') return writeArt(element)
    if (name === 'w:drawing') {
      const [chart] = ['c:chart', 'dgm:relIds'].flatMap((kind) => listNearest(element, kind))
      if (chart) return writeChart(openPart(chart.attribs['r:id'] ?? chart.attribs['r:dm']))
    }
    if (isText && PICTURES.has(name)) return writePicture(element) ?? rewriteBoxes(element, isInRow)
    if (isText && name === 'w:txbxContent') return rewriteBoxes(element, isInRow)
    if (isText && (name === 'w:br' || name === 'w:cr')) return makeText(isInRow ? ' ' : '\n')
    if (isText && isInRow && name === 'w:tab') return makeText(' ')
    if (isText && name === 'w:tbl') return rewriteTable(element, isInRow)
    if (name === 'w:commentReference' || (isText && /^w:(?:foot|end)noteReference$/.test(name)))
      return writeNote(element)
    return rewriteInside(element, isInRow)
  }

  function rewriteInside(element: XmlElement, isInRow: boolean): XmlNode[] {
    element.children = rewriteAll(element.children, isInRow)
    return [element]
  }

  /** Readers put them behind the paragraph: those of a cell would stand below its table. */
  function rewriteBoxes(element: XmlElement, isInRow: boolean): XmlNode[] {
    rewriteInside(element, isInRow)
    if (!isInRow) return [element]
    return element.name === 'w:txbxContent'
      ? [...makeRun(' '), ...writeCell(element), ...makeRun(' ')]
      : listNearest(element, 'w:r')
  }

  /** Such a field has no other text than what it says to Word. */
  function endInstruction(): XmlNode[] {
    const text = /^\s*macrobutton\s+\S+\s+(.*)/is.exec(instruction)?.[1] ?? writeEquationField(instruction)
    instruction = ''
    return text ? makeText(text) : []
  }

  /** Small signs over a word tell how it is spoken. They lie within the run that holds the word. */
  function writeReading(element: XmlElement, isInRow: boolean): XmlNode[] {
    const readPart = (name: string) =>
      rewriteAll(
        listElements(findElement(element, name), 'w:r').flatMap(({ children }) => children),
        isInRow,
      )
    const [word, reading] = [readPart('w:rubyBase'), readPart('w:rt')]
    return reading.length > 0 ? [...word, ...makeText('（'), ...reading, ...makeText('）')] : word
  }

  /**
   * "注37：", "尾注i：", "王 批注2：": whoever asks about one names its number. Those who read a draft for somebody else write
   * questions beside the text, and sign them.
   */
  function labelNote(reference: XmlElement, author: string): string {
    if (reference.name === 'w:commentReference') return `${author} 批注${comments.length + 1}：`.trimStart()
    return `${reference.name === 'w:endnoteReference' ? '尾注' : '注'}${noteNumbers.get(reference) ?? ''}：`
  }

  /** Each stands where it belongs, and once: a small file could else name a long one a million times. */
  function writeNote(reference: XmlElement): XmlNode[] {
    const { name, attribs } = reference
    const key = `${name.replace('Reference', '')} ${attribs['w:id']}`
    const note = notes.get(key)
    notes.delete(key)
    if (!note) return []
    const words = [...makeRun(labelNote(reference, note.author)), ...note.words]
    if (name === 'w:commentReference') comments.push(readPlain(readWritten(words)))
    if (isText) return [...makeRun('（'), ...words, ...makeRun('）')]
    // A preview lists them below its text.
    const mark = `<w:r><w:rPr><w:rStyle w:val="${REMARKED}"/></w:rPr><w:t>[批注${comments.length}]</w:t></w:r>`
    return parseXml(mark).children
  }

  return {
    revisions,
    comments,
    coloured,
    rewrite: (tree: XmlTree, isInRow = false) => {
      dropUnseen(tree)
      if (isText) noteNumbers = numberNotes(tree, settings)
      tree.children = rewriteAll(tree.children, isInRow)
    },
    /** Before the text that they belong to. */
    keepNotes(tree: XmlTree): void {
      for (const note of listElements(tree).flatMap((root) => listElements(root))) {
        const { 'w:id': id, 'w:author': author = '' } = note.attribs
        const words = writeCell(note)
        // Word parts a note from its own number.
        const [first] = listTexts(words)
        if (first) first.node.data = first.node.data.trimStart()
        notes.set(`${note.name} ${id}`, { author, words })
      }
    },
  }
}

/** What is text by now must not be counted once more. */
function dropNumbers(numbering: XmlElement): void {
  for (const element of listElements(numbering, 'w:abstractNum')) {
    element.children = element.children.filter(
      (node) =>
        !isElement(node) ||
        node.name !== 'w:lvl' ||
        (readSetting(node, 'w:numFmt') === 'bullet' && readPoint(node) === POINT),
    )
  }
}

// ---- the file

async function readParts(bytes: Buffer, use: WordUse): Promise<Map<string, Buffer>> {
  const parts = new Map<string, Buffer>()
  // One odd name, which no part of the text has, must not cost the whole document.
  const archive = await yauzl.fromBufferPromise(bytes, { decodeStrings: false })
  for await (const entry of archive.eachEntry()) {
    const name = String(entry.fileName)
    const isWanted = use === 'text' ? /\.(?:xml|rels)$/.test(name) || isPage(name) : !name.endsWith('/')
    if (isWanted && yauzl.validateFileName(name) === null)
      parts.set(name, await buffer(await archive.openReadStreamPromise(entry)))
  }
  return parts
}

function packParts(parts: ReadonlyMap<string, Buffer>): Promise<Buffer> {
  const archive = new yazl.ZipFile()
  for (const [name, bytes] of parts) archive.addBuffer(bytes, name, { compress: false })
  archive.end()
  return buffer(archive.outputStream)
}

/** Where there is more of it, colours are how a document looks. */
const MOST_COLOURED = 3000
/** All of it, once there are words among others: whoever asks what is red means the red paragraphs, too. */
function listColoured(found: readonly ColouredText[]): string[] {
  const texts = found.map(({ text }) => text)
  return found.every(({ isWhole }) => isWhole) || texts.join('').length > MOST_COLOURED ? [] : texts
}

const REVISION = /<w:(?:ins|del|moveFrom|moveTo)[ />]/

export interface WrittenWord {
  bytes: Buffer
  hasRevisions: boolean
  /** The paragraphs that somebody changed, for the text alone. */
  revisions: readonly string[]
  /** Those with red or highlighted words, for the text alone. */
  coloured: readonly string[]
  /** In their order. A preview has but marks in their places. */
  comments: readonly string[]
  /** What each page has above and below. */
  header: string
  footer: string
}

/**
 * The same document, with its automatic numbers and its equations as text, and for the text alone with signs before its
 * headings (`wordHeadings.ts`). Readers take its revisions as accepted.
 */
export async function writeOutWord(bytes: Uint8Array, use: WordUse): Promise<WrittenWord> {
  const parts = await readParts(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength), use)
  const find = (pattern: RegExp) => [...parts.keys()].filter((name) => pattern.test(name))
  const parse = (name: string | undefined) => parseXml(parts.get(name ?? '')?.toString() ?? '')
  const [numberingName] = find(NUMBERING_PART)
  const numbering = parse(numberingName)
  const rules = findElement(numbering, 'w:numbering')
  const styles = findElement(parse(find(STYLES_PART)[0]), 'w:styles')
  const readStyled = createSettingReader(styles)
  const parseWords = (name: string) => {
    const tree = parse(name)
    writePlaces(tree, readStyled)
    return tree
  }
  const margins = findMargins(parts)
  const relations = findRelations(parts)
  /** Each once, as the notes. */
  const openPart = (id = '') => {
    const name = relations.get(id) ?? ''
    relations.delete(id)
    if (isPage(name)) return parseXml(writeOutPage(name, parts.get(name) ?? Buffer.alloc(0)))
    return parse(name.endsWith('.xml') ? name : undefined)
  }
  const hasRevisions = [...find(MAIN_PART), ...margins.header, ...margins.footer].some((name) =>
    REVISION.test(parts.get(name)!.toString()),
  )

  const asksForLines =
    use === 'text' &&
    find(MAIN_PART).some((name) =>
      ASKS_FOR_LINES.test(
        parts
          .get(name)!
          .toString()
          .replace(/<[^>]*>/g, ''),
      ),
    )

  const { rewrite, keepNotes, revisions, comments, coloured } = createRewriter(
    use,
    createWordNumbers(rules, styles),
    asksForLines,
    openPart,
    createHeadingSigns(styles),
    findElement(parse('word/settings.xml'), 'w:settings'),
  )
  const writeOut = (name: string, isInRow = false) => {
    const tree = parseWords(name)
    rewrite(tree, isInRow)
    if (use === 'preview' && !isInRow) writeLines(tree, readStyled)
    parts.set(name, Buffer.from(writeXml(tree)))
    return tree
  }
  // Notes stand within a line, which can be a row.
  for (const name of find(NOTES_PART)) keepNotes(writeOut(name, true))
  for (const name of find(MAIN_PART)) writeOut(name)
  // A preview has them as text, too. Their numbers are none of the text's.
  const aside = createRewriter('text', createWordNumbers(rules, styles), false, openPart)
  const read = (names: readonly string[]) =>
    readMargins(
      names.map((name) => {
        const tree = parseWords(name)
        aside.rewrite(tree)
        return tree
      }),
    )
  const [header, footer] = [read(margins.header), read(margins.footer)]
  if (use === 'text')
    for (const name of [...find(NUMBERING_PART), ...find(STYLES_PART), ...find(NOTES_PART)]) parts.delete(name)
  else if (rules) {
    dropNumbers(rules)
    parts.set(numberingName!, Buffer.from(writeXml(numbering)))
  }
  return {
    bytes: await packParts(parts),
    hasRevisions,
    revisions: [...revisions, ...aside.revisions],
    coloured: listColoured(coloured),
    comments,
    header,
    footer,
  }
}
