/** Where the words of a Word document lead: that stands beside the text, or in its fields. */
import { writeLink } from '#shared/chat/documentLinks.ts'
import { escapeHtml, readPlain, readWritten, type XmlElement, type XmlNode } from './wordXml.ts'

/** What comes behind "#" may stand by itself, and does alone where the link stays in the document. */
const FIELD = /^\s*hyperlink\s+(?!\\)"?([^"\s]+)"?(?:.*\s\\l\s+"([^"]+)")?/is

function readField(instruction: string): string {
  const [, address = '', place] = FIELD.exec(readPlain(instruction)) ?? []
  return place ? `${address}#${place}` : address
}

/** By the ids of a part; without them, nothing is told. */
export function createLinks(targets?: ReadonlyMap<string, string>) {
  /** Of the fields that are open. */
  const fields: string[] = []
  const write = (address: string, words?: string) => (targets ? escapeHtml(writeLink(address, words)) : '')

  function readAddress({ attribs }: XmlElement): string {
    if (attribs['w:instr'] !== undefined) return readField(attribs['w:instr'])
    const target = readPlain(targets?.get(attribs['r:id'] ?? '') ?? '')
    const place = readPlain(attribs['w:anchor'] ?? '')
    return target && place ? `${target}#${place}` : target
  }

  return {
    tell(element: XmlElement, words: readonly XmlNode[]): string {
      const written = readPlain(readWritten(words))
      return written.trim() && write(readAddress(element), written)
    },
    /** The words of a field stand between its signs. */
    follow({ attribs }: XmlElement, instruction: string): string {
      const state = attribs['w:fldCharType']
      if (state === 'begin') fields.push('')
      else if (state === 'separate') fields.splice(-1, 1, readField(instruction))
      else return write(fields.pop() ?? '')
      return ''
    },
  }
}
