import { tellLinksOnce, writeLink } from '#shared/chat/documentLinks.ts'
import { LINK_SIGNS, type PdfTextItem } from './pdfGaps.ts'
import { findMarked, listBoxes, type Annotation, type Box } from './pdfNotes.ts'
import { placeLetters, type LetterWidths } from './pdfWidths.ts'

/** Where the words of a PDF lead lies over its pages, and is no part of their text. */

interface Link {
  url: string
  words: string
  /** Among all letters of the page. */
  start: number
  end: number
}

const MOST_LINKS = 1000
const SIGN = new RegExp(`${LINK_SIGNS}[\\uDC00-\\uDFFF]`, 'g')
const FIRST_SIGN = 0xdc00

/**
 * Puts a sign without width behind the words of each link, so that lines and tables are found as without them. `writeOut` makes
 * addresses of the signs.
 */
export function signLinks(
  items: readonly PdfTextItem[],
  annotations: readonly (Annotation & { url?: string })[],
  widths: LetterWidths,
): { signed: PdfTextItem[]; writeOut: (text: string) => string } {
  const text = items.map(({ str = '' }) => str).join('')
  let length = 0
  const starts = items.map(({ str = '' }) => (length += str.length) - str.length)

  function findLink(url: string, boxes: readonly Box[]): Link[] {
    const letters = items.flatMap((item, at) => {
      const spans = item.str?.trim() ? boxes.flatMap((box) => findMarked(item, box)) : []
      if (spans.length === 0) return []
      return placeLetters(item, widths).flatMap(({ first, last, start, end }) => {
        const middle = (start + end) / 2
        const isInside = item.str![first] !== ' ' && spans.some((span) => span.start < middle && span.end > middle)
        return isInside ? [{ start: starts[at]! + first, end: starts[at]! + last }] : []
      })
    })
    const words = letters.map(({ start, end }) => text.slice(start, end)).join('')
    return words ? [{ url, words, start: letters[0]!.start, end: letters.at(-1)!.end }] : []
  }

  const links: Link[] = []
  const found = annotations
    .filter(({ subtype, url }) => subtype === 'Link' && url)
    .slice(0, MOST_LINKS)
    .flatMap(({ url, rect, quadPoints }) =>
      findLink(url!, quadPoints?.length ? listBoxes(quadPoints) : rect ? [rect as unknown as Box] : []),
    )
  for (const link of found.toSorted((one, other) => one.start - other.start)) {
    const last = links.at(-1)
    // Each line of it is a link of its own.
    const goesOn = last?.url === link.url && text.slice(last.end, link.start).trim() === ''
    if (goesOn) Object.assign(last, { words: last.words + link.words, end: link.end })
    else links.push(link)
  }
  const told = links
    .map(({ url, words, end }) => ({ address: writeLink(url, words), end }))
    .filter(({ address }) => address)

  const signed = items.map((item, at) => {
    let { str = '' } = item
    for (const [place, { end }] of [...told.entries()].reverse()) {
      const index = end - starts[at]!
      if (index > 0 && index <= (item.str ?? '').length)
        str = str.slice(0, index) + LINK_SIGNS + String.fromCharCode(FIRST_SIGN + place) + str.slice(index)
    }
    return str === item.str ? item : { ...item, str }
  })
  return {
    signed: told.length > 0 ? signed : [...items],
    writeOut: (page) =>
      tellLinksOnce(page.replace(SIGN, (sign) => told[sign.charCodeAt(1) - FIRST_SIGN]?.address ?? '')),
  }
}
