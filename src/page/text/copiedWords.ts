/** Copied words for other programs: what the looks of the client tell is written into them. */
import { prepareTables } from './copiedCells.ts'
import { writePlacedSigns } from './placedTexts.ts'
import { readSigns } from './selectedWords.ts'
import { writeTable } from './tableRows.ts'
import { hasTypedRows, isTypedRow } from './typedRows.ts'

const LISTS = 'ul, ol, [role="list"]'
const countLists = (place: Element | null | undefined): number => {
  const list = place?.closest(LISTS)
  return list ? 1 + countLists(list.parentElement) : 0
}

/** Below each other, the numbers of "2." and of the points within it would read "2. 1. 2. 3.". */
function indentMarks(marked: ParentNode, blank: string): void {
  const marks = [...marked.querySelectorAll('.item-mark')]
  const depths = marks.map(countLists)
  const outermost = Math.min(...depths)
  for (const [index, mark] of marks.entries()) mark.prepend(blank.repeat(3 * (depths[index]! - outermost)))
}

const spread = (text: string) => text.replaceAll('  ', '\u00a0 ').replaceAll('  ', ' \u00a0')

/** What keeps the gaps of a previewed worksheet apart is the style of its page, which stays behind. */
function spreadGaps(content: ParentNode): void {
  const { defaultView } = content.ownerDocument ?? {}
  if (!defaultView || defaultView === window) return
  const walker = content.ownerDocument!.createTreeWalker(content, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const text = walker.currentNode as Text
    text.data = spread(text.data.replaceAll('\t', '    '))
  }
}

/** A phone's photo, which is small on the screen, would be a metre wide there. */
function keepPictureSizes(content: ParentNode): void {
  const pictures = content.querySelectorAll('img')
  if (pictures.length === 0) return
  const shown = [document, content.ownerDocument ?? document].flatMap((page) => [...page.querySelectorAll('img')])
  const widths = new Map(shown.map(({ src, clientWidth }) => [src, clientWidth]))
  for (const picture of pictures) {
    const width = widths.get(picture.src)
    if (width) picture.setAttribute('width', String(width))
  }
}

/** Of the 20 figures of an invoice's number Calc would keep 15: pasted rows are a table again, and the lines beside them paragraphs. */
export function drawTypedRows(text: string): HTMLElement {
  const copied = document.createElement('div')
  for (const line of text.split('\n')) {
    if (isTypedRow(line)) {
      if (copied.lastElementChild?.localName !== 'table') copied.append(document.createElement('table'))
      const row = document.createElement('tr')
      row.append(
        ...line.split('\t').map((words) => Object.assign(document.createElement('td'), { textContent: words })),
      )
      copied.lastElementChild!.append(row)
    } else {
      const words = document.createElement('p')
      words.style.margin = '0'
      words.textContent = spread(line.replaceAll('\t', '    ')) || '\u00a0'
      copied.append(words)
    }
  }
  prepareTables(copied)
  return copied
}

/**
 * Once it is saved as .docx, Writer forgets how far in a point stands for all that is no point itself, like numbers that are words:
 * these tell it, too. Those that a point begins with stand behind its mark.
 */
function indentNumbered(content: ParentNode): void {
  for (const list of content.querySelectorAll('[role="list"]')) {
    const point = list.parentElement
    const levels = countLists(point) - countLists(point?.closest('[role="list"]'))
    if (levels > 0 && !point!.textContent.trim().startsWith(list.textContent.trim()))
      list.setAttribute('style', `margin-left:${36 * levels}pt`)
  }
}

const BLOCKS = 'p, div, ul, pre, blockquote, table'

/** Programs for writing keep neither blanks that follow one another, nor the ends of lines, nor how far a point is indented. */
export function writeOutLooks(content: ParentNode): void {
  indentMarks(content, '\u00a0')
  indentNumbered(content)
  spreadGaps(content)
  keepPictureSizes(content)
  // Calc makes a row of each paragraph, and one cell of all other blocks.
  for (const point of content.querySelectorAll('[role="listitem"]'))
    if (!point.querySelector(BLOCKS)) point.innerHTML = `<p style="margin:0">${point.innerHTML}</p>`
  for (const words of content.querySelectorAll('[style^="white-space:pre-wrap"]')) {
    const text = words.textContent.replace(/\n$/, '')
    const lines = spread(text).split('\n')
    const written = lines.flatMap((line, index) => (index > 0 ? [document.createElement('br'), line] : [line]))
    if (words.matches('pre')) {
      const letter = document.createElement('p')
      letter.append(...written)
      words.replaceWith(letter)
    } else words.replaceWith(...(hasTypedRows(text) ? drawTypedRows(text).childNodes : written))
  }
}

/**
 * Browsers leave out the tab behind an empty first cell, and end the line with each line of a cell: nobody could tell whose mark
 * "60.5" is. Sheets write such a cell in quotation marks, which people would read in a chat.
 */
function writeRows(marked: Element): void {
  // A table can stand in a frame, which is one of a single cell.
  for (const table of [...marked.querySelectorAll('table')].toReversed()) {
    for (const line of table.querySelectorAll('br, p, li, div')) line.after('\n')
    const rows = writeTable(table, ({ textContent }, isAlone) =>
      textContent.trim().replace(isAlone ? /\n+/g : /\s*[\t\n]\s*/g, isAlone ? '\n' : ' '),
    )
    const writeLine = (words: string) => {
      const line = marked.ownerDocument.createElement('div')
      line.style.whiteSpace = 'pre'
      line.textContent = words
      return line
    }
    // As lines alone, two tables below each other would be read as one.
    const paragraph = marked.ownerDocument.createElement('p')
    paragraph.append(...rows.split('\n').map(writeLine))
    table.replaceWith(paragraph)
  }
}

function findLastText(block: Node): Text | undefined {
  let last = block
  while (last.lastChild) last = last.lastChild
  return last.nodeType === Node.TEXT_NODE ? (last as Text) : undefined
}

/** A single one is a paragraph like any other. */
function markPoints(marked: Element): void {
  const points = [...marked.querySelectorAll('ul > li')]
  if (points.length < 2) return
  for (const point of points) {
    const mark = Object.assign(document.createElement('span'), { className: 'item-mark', textContent: '- ' })
    mark.style.whiteSpace = 'pre'
    const words = point.querySelector(':scope > p') ?? point
    words.prepend(mark)
  }
}

/** Nobody needs to know of a text that is quoted as a whole. */
function markQuotations(marked: Element): void {
  for (const quotation of [...marked.querySelectorAll('blockquote')].toReversed()) {
    if (readSigns(quotation.textContent) === readSigns(marked.textContent)) return
    const lines = document.createElement('p')
    lines.style.whiteSpace = 'pre'
    lines.textContent = quotation.innerText.trimEnd().replace(/^/gm, '> ')
    quotation.replaceWith(lines)
  }
}

/** Between two scenes. What is selected up to a line ends before it. */
function writeLines(marked: Element): void {
  for (const line of marked.querySelectorAll('hr:not(:first-child, :last-child)')) {
    const sign = marked.ownerDocument.createElement('p')
    sign.textContent = '---'
    line.replaceWith(sign)
  }
}

/** What only looks tell would be gone: "三十（30）十（10）日内", whose words stand between the answers to them, the points of an offer. */
export function readMarkedText(copied: Element): string {
  const marked = copied.cloneNode(true) as HTMLElement
  writePlacedSigns(marked)
  for (const words of marked.querySelectorAll('s')) words.replaceWith(`~~${words.textContent}~~`)
  writeLines(marked)
  markPoints(marked)
  indentMarks(marked, ' ')
  writeRows(marked)
  // A block ends its last line by itself.
  for (const last of new Set(Array.from(marked.querySelectorAll('pre, div, [class^="typed-"]'), findLastText)))
    if (last) last.data = last.data.replace(/\n$/, '')
  // Long texts are laid out only where they are in sight, and nobody sees this one.
  for (const block of marked.querySelectorAll('div')) block.style.contentVisibility = 'visible'
  // Where lines end is known of what stands in the page alone.
  const page = copied.ownerDocument.defaultView ? copied.ownerDocument : document
  page.body.append(marked)
  markQuotations(marked)
  const text = marked.innerText
  marked.remove()
  return text
}
