/** Footnotes, endnotes and comments, which a document has in parts of their own. */
import { listTexts } from './wordMarks.ts'
import { writeNumber } from './wordNumbers.ts'
import { writeCell } from './wordTables.ts'
import {
  ASIDE,
  findElement,
  isElement,
  listElements,
  listNearest,
  makeRun,
  parseXml,
  readPlain,
  readSetting,
  readWhole,
  readWritten,
  type XmlElement,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

/** The style of the places that comments belong to in a preview. */
export const REMARKED = 'Remarked'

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
 * The numbers by their references: a document holds only the rules for counting. A sign that somebody chose stands in the note
 * itself, and where each page begins, only Word knows: such notes have none.
 */
function numberNotes(tree: XmlTree, settings: XmlElement | undefined): Map<XmlElement, string> {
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

/** `states` tells by the last paragraph of a comment whether its question is settled: Word greys it then. */
export function createNotes(isText: boolean, settings: XmlElement | undefined, states: XmlTree) {
  const settled = new Set(
    listNearest(states, 'w15:commentEx')
      .filter(({ attribs }) => attribs['w15:done'] === '1')
      .map(({ attribs }) => attribs['w15:paraId']),
  )
  const notes = new Map<string, { author: string; state: string; words: XmlNode[] }>()
  let numbers: ReadonlyMap<XmlElement, string> = new Map()
  const comments: string[] = []
  const signs = new Map<string, string>()

  /**
   * "注37：", "尾注i：", "王 批注2：": whoever asks about one names its number. Those who read a draft for somebody else write
   * questions beside the text, and sign them.
   */
  function writeLabel(reference: XmlElement, author: string, state: string): string {
    if (reference.name === 'w:commentReference') return `${author} 批注${comments.length + 1}${state}：`.trimStart()
    return `${reference.name === 'w:endnoteReference' ? '尾注' : '注'}${numbers.get(reference) ?? ''}：`
  }

  return {
    comments,
    /** "footnote-7" is called "②", as on paper. */
    signs,
    /** Before the text that they belong to. */
    keep(tree: XmlTree): void {
      for (const note of listElements(tree).flatMap((root) => listElements(root))) {
        const { 'w:id': id, 'w:author': author = '' } = note.attribs
        const lastId = listNearest(note, 'w:p').at(-1)?.attribs['w14:paraId']
        const state = lastId && settled.has(lastId) ? '（已解决）' : ''
        const words = writeCell(note)
        // Word parts a note from its own number.
        const [first] = listTexts(words)
        if (first) first.node.data = first.node.data.trimStart()
        notes.set(`${note.name} ${id}`, { author, state, words })
      }
    },
    number(tree: XmlTree): void {
      numbers = numberNotes(tree, settings)
      for (const [{ name, attribs }, number] of numbers)
        signs.set(`${name.slice('w:'.length, -'Reference'.length)}-${attribs['w:id']}`, number)
    },
    /** Each stands where it belongs, and once: a small file could else name a long one a million times. */
    write(reference: XmlElement): XmlNode[] {
      const { name, attribs } = reference
      const key = `${name.replace('Reference', '')} ${attribs['w:id']}`
      const note = notes.get(key)
      notes.delete(key)
      if (!note) return []
      const words = [...makeRun(writeLabel(reference, note.author, note.state)), ...note.words]
      if (name === 'w:commentReference') comments.push(readPlain(readWritten(words)))
      if (isText) return [...makeRun('（'), ...words, ...makeRun('）')]
      // A preview lists them below its text.
      const mark = `<w:r><w:rPr><w:rStyle w:val="${REMARKED}"/></w:rPr><w:t>[批注${comments.length}]</w:t></w:r>`
      return parseXml(mark).children
    },
  }
}
