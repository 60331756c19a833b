/** Readers pass over empty paragraphs, and over the side that the words of a paragraph keep to. A preview shows both. */
import type { SettingReader } from './wordStyles.ts'
import { isEmptyRun, listElements, listNearest, parseXml, type XmlElement, type XmlTree } from './wordXml.ts'

/** Names the place before the words of a paragraph, as a bookmark does. No bookmark of a document has a colon. */
export const SIDE = 'side:'
/** The end is the left side of Arabic words. */
const SIDES: Partial<Record<string, string>> = { center: 'center', right: 'end', end: 'end' }

export function writeLines(parent: XmlTree | XmlElement, read: SettingReader): void {
  const elements = listElements(parent)
  for (const element of elements) {
    writeLines(element, read)
    if (element.name !== 'w:p') continue
    const isEmpty = listNearest(element, 'w:r').every(isEmptyRun)
    const side = SIDES[read(element, 'w:pPr', 'w:jc') ?? '']
    // Each cell ends with a paragraph, also when nothing stands in it.
    if (isEmpty && element !== elements.at(-1)) element.children.push(...parseXml('<w:r><w:br/></w:r>').children)
    if (!isEmpty && side) element.children.unshift(...parseXml(`<w:bookmarkStart w:name="${SIDE}${side}"/>`).children)
  }
}
