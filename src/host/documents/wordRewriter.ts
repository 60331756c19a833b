/** Goes through a Word document and writes into its text what readers pass over. */
import { joinEquations, readInstruction, writeEquation, writeEquationField } from './wordEquations.ts'
import { createLinks } from './wordLinks.ts'
import { drawGaps, drawMarks, joinLines, listTexts, markSymbols, tellMarks, writePlacedSigns } from './wordMarks.ts'
import { POINT, type WordNumber } from './wordNumbers.ts'
import {
  chooseContent,
  writeArt,
  writeChart,
  writeChoice,
  writePicture,
  writeSymbol,
  writeTick,
} from './wordObjects.ts'
import {
  readPieces,
  tellFormer,
  tellLost,
  writeColouredRows,
  writeColours,
  writeRevisedRow,
  writeRevisions,
  type ColouredText,
  type Piece,
} from './wordRevisions.ts'
import { fillRow, hasColumns, writeCell, writeTable } from './wordTables.ts'
import {
  findElement,
  GONE,
  isElement,
  listElements,
  listNearest,
  makeRun,
  makeText,
  parseXml,
  readPlain,
  readWritten,
  type XmlElement,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

/** Before a number in a preview, once for each level that it stands below the first. */
export const DEEPER = '\u2003'

/** Fields such as the number of a table or a name of a mailing, and changes of the direction of writing. */
const WRAPPERS = new Set(['w:fldSimple', 'w:bdo', 'w:dir'])
const NOTE = /^w:(?:foot|end)noteReference$/
const PICTURES = new Set(['w:drawing', 'w:pict', 'w:object'])

export interface Surroundings {
  /** A preview has its looks as well. */
  isText: boolean
  number: (properties: XmlElement) => WordNumber
  /** Before all changes. */
  numberFormerly?: (paragraph: XmlElement) => string
  openPart: (id: string | undefined) => XmlTree
  /** Questions that point at underlined words. */
  asksForLines?: boolean
  signHeading?: (properties: XmlElement) => string
  /** By its place among the revisions. */
  signChange?: (place: number) => string
  writeNote?: (reference: XmlElement) => XmlNode[]
}

export function createRewriter({
  isText,
  number,
  numberFormerly = () => '',
  openPart,
  asksForLines = false,
  signHeading = () => '',
  signChange = () => '',
  writeNote = () => [],
}: Surroundings) {
  const revisions: string[] = []
  const coloured: ColouredText[] = []
  /** Paragraphs whose end was deleted, or moved away with its words, and large first characters: they begin the next one, behind its number. */
  let joined: XmlNode[] = []
  /** The number that the first words of a paragraph had. */
  let former = ''
  /** The signs of changes that stand before no text yet. */
  let changes = ''
  /** The paragraphs of each cell with their changes, which are told with their row, and those of the cell that is being read. */
  const cells = new Map<XmlElement, (readonly Piece[])[]>()
  let cell: (readonly Piece[])[] | undefined
  /** What the field says that is being read. */
  let instruction = ''
  let links = createLinks()
  const rewriteAll = (nodes: readonly XmlNode[], isInRow: boolean) =>
    nodes.flatMap((node) => (isElement(node) ? rewrite(node, isInRow) : [node]))

  function keepRevision(text: string): void {
    changes += signChange(revisions.push(text) - 1)
  }
  function takeChanges(): string {
    const signs = changes
    changes = ''
    return signs
  }

  /** A preview draws its points itself. */
  function writeLabel({ text, level, needsIndent }: WordNumber, isInRow: boolean): string {
    if (!isText) return text === POINT ? '' : DEEPER.repeat(level) + text
    return needsIndent && !isInRow ? '  '.repeat(level) + text : text
  }

  /** Their words would be gone with their marks. */
  function keepDeletedNotes(paragraph: XmlElement): void {
    for (const deleted of listNearest(paragraph, 'w:del'))
      for (const run of listNearest(deleted, 'w:r'))
        run.children = run.children.flatMap((node) =>
          isElement(node) && NOTE.test(node.name) ? writeNote(node) : [node],
        )
  }

  function rewriteParagraph(element: XmlElement, isInRow: boolean): XmlElement[] {
    const properties = findElement(element, 'w:pPr')
    const isJoined =
      ['w:del', 'w:moveFrom'].some((change) => findElement(properties, 'w:rPr', change)) ||
      /^(?:drop|margin)$/.test(findElement(properties, 'w:framePr')?.attribs['w:dropCap'] ?? '')
    const ownFormer = numberFormerly(element)
    const isBegun = listTexts(joined).some(({ text }) => text.trim())
    if (!isBegun) former = ownFormer
    const label = properties && !isJoined ? writeLabel(tellFormer(number(properties), former), isInRow) : ''
    joinLines(element)
    if (isText) keepDeletedNotes(element)
    const pieces = isText ? readPieces(element) : []
    const lost = isJoined || isBegun ? ownFormer : ''
    const revised = cell ? '' : writeRevisions(pieces, lost)
    if (revised) keepRevision(readPlain(label) + revised)
    const numbered = cell ? [{ text: readPlain(label), change: '' }, ...tellLost(pieces, lost)] : []
    if (numbered.some(({ text }) => text)) cell?.push(numbered.filter(({ text }) => text))
    const signs = isInRow || isJoined ? '' : takeChanges()
    const colours = isText ? writeColours(element) : undefined
    if (colours) coloured.push({ ...colours, text: readPlain(label) + colours.text })
    const before = joined
    joined = []
    const written = element.children.filter((node) => node !== properties)
    const told = isText ? tellMarks(written, asksForLines) : written
    if (isText) writePlacedSigns(told)
    const words = [...before, ...rewriteAll(told, isInRow)]
    joinEquations(words)
    if (isJoined) joined = words
    const isHeading = isText && !isInRow && properties && readWritten(words).trim() !== ''
    const sign = isHeading ? signHeading(properties) : ''
    element.children = [...(properties && !isText ? [properties] : []), ...makeRun(sign + signs + label), ...words]
    return isJoined ? [] : [element]
  }

  function rewriteTable(element: XmlElement, isInRow: boolean): XmlNode[] {
    const isTable = hasColumns(element)
    coloured.push(...writeColouredRows(element))
    element.children = rewriteAll(element.children, isInRow || isTable)
    if (!isTable && !isInRow) return listNearest(element, 'w:tc').flatMap((cell) => cell.children)
    const signRow = (row: XmlElement, merged: ReadonlyMap<XmlElement, string>) => {
      const read = listNearest(row, 'w:tc').map((each) => ({
        paragraphs: cells.get(each) ?? [],
        merged: merged.get(each) ?? '',
      }))
      for (const text of writeRevisedRow(row, read)) keepRevision(text)
      // Those of a table within a cell stand before the row around it.
      return isInRow ? '' : takeChanges()
    }
    return [writeTable(element, isInRow, signRow)]
  }

  function rewriteCell(element: XmlElement): XmlNode[] {
    const around = cell
    cell = []
    cells.set(element, cell)
    rewriteInside(element, true)
    cell = around
    return [element]
  }

  function rewrite(element: XmlElement, isInRow: boolean): XmlNode[] {
    const { name } = element
    if (GONE.has(name)) return [element]
    if (name === 'w:r') {
      drawGaps(element)
      markSymbols(element)
      if (!isText) drawMarks(element)
    }
    if (name === 'w:p') return rewriteParagraph(element, isInRow)
    if (name === 'm:oMath') return makeRun(writeEquation(element))
    // Each has a line of its own.
    if (name === 'm:oMathPara')
      return listElements(element, 'm:oMath').flatMap((equation, at) =>
        rewriteAll([...(at > 0 ? parseXml('<w:r><w:br/></w:r>').children : []), equation], isInRow),
      )
    if (name === 'w:ruby') return writeReading(element, isInRow)
    if (WRAPPERS.has(name) || (isText && name === 'w:hyperlink')) {
      const words = rewriteAll(element.children, isInRow)
      return [...words, ...makeRun(links.tell(element, words))]
    }
    // Readers make a control of a box that can be ticked, which is no text.
    if (name === 'w:sdt') return rewriteAll(findElement(element, 'w:sdtContent')?.children ?? [], isInRow)
    if (name === 'w:instrText') instruction += readInstruction(element)
    if (name === 'w:fldChar') {
      const address = links.follow(element, instruction)
      return [
        ...writeTick(findElement(element, 'w:ffData', 'w:checkBox')),
        ...writeChoice(findElement(element, 'w:ffData', 'w:ddList')),
        ...endInstruction(),
        element,
        ...(address ? makeText(address) : []),
      ]
    }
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
    if (isText && isInRow && name === 'w:tc') return rewriteCell(element)
    if (name === 'w:commentReference' || (isText && NOTE.test(name))) return writeNote(element)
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

  return {
    revisions,
    coloured,
    /** With `targets` it tells where links lead. */
    rewrite: (tree: XmlTree, isInRow = false, targets?: ReadonlyMap<string, string>) => {
      links = createLinks(targets)
      changes = ''
      tree.children = rewriteAll(tree.children, isInRow)
      // Some programs put equations between the paragraphs.
      joinEquations(tree.children)
    },
  }
}
