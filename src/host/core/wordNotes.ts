/** The numbers of footnotes and endnotes. A document holds only their places and the rules for counting them. */
import { writeNumber } from './wordNumbers.ts'
import {
  ASIDE,
  findElement,
  isElement,
  readSetting,
  readWhole,
  type XmlElement,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

const KINDS = [
  { kind: 'footnote', usual: 'decimal' },
  { kind: 'endnote', usual: 'lowerRoman' },
]

/** All references and, behind those that it holds, the end of each section: the last paragraph begins with it. */
const listPlaces = (nodes: readonly XmlNode[]): XmlElement[] =>
  nodes.filter(isElement).flatMap((element) => {
    if (ASIDE.has(element.name)) return []
    if (/^w:(?:(?:foot|end)noteReference|sectPr)$/.test(element.name)) return [element]
    const places = listPlaces(element.children)
    return places[0]?.name === 'w:sectPr' && element.name === 'w:p' ? [...places.slice(1), places[0]] : places
  })

/**
 * Answers the numbers by their references. A sign that somebody chose stands in the note itself, and where each page begins,
 * only Word knows: such notes have none.
 */
export function numberNotes(tree: XmlTree, settings: XmlElement | undefined): Map<XmlElement, string> {
  const numbers = new Map<XmlElement, string>()
  const places = listPlaces(tree.children)
  for (const { kind, usual } of KINDS) {
    let count = 0
    let open: XmlElement[] = []
    for (const place of [...places, undefined]) {
      if (place && place.name !== 'w:sectPr') {
        const hasOwnSign = /^(?:1|true|on)$/.test(place.attribs['w:customMarkFollows'] ?? '')
        if (place.name === `w:${kind}Reference` && !hasOwnSign) open.push(place)
        continue
      }
      const [format, start, restart] = ['w:numFmt', 'w:numStart', 'w:numRestart'].map(
        (name) => readSetting(place, `w:${kind}Pr`, name) ?? readSetting(findElement(settings, `w:${kind}Pr`), name),
      )
      if (restart === 'eachSect') count = 0
      for (const reference of open) {
        if (restart !== 'eachPage')
          numbers.set(reference, writeNumber((readWhole(start) ?? 1) + count, format ?? usual))
        count += 1
      }
      open = []
    }
  }
  return numbers
}
