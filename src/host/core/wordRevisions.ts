/** What reviewers took out of a paragraph and put into it. A reader has the text as if all of that were accepted, and people ask who has changed what. */
import { isElement, isStruck, readPlain, readTexts, STRUCK, type XmlElement, type XmlNode } from './wordXml.ts'

const KINDS: Record<string, string> = { 'w:del': '删除', 'w:moveFrom': '移走', 'w:ins': '新增', 'w:moveTo': '移入' }
const IS_GONE = /删除$|移走$|^划去$/
/** What still stands in the text need not be told whole. */
const LONGEST_PART = 80
const TEXTS = new Set(['w:t', 'w:delText'])
/** Settings, what stands there twice, and the paragraphs of a text box, which tell their own. */
const ASIDE = new Set(['w:pPr', 'w:rPr', 'mc:Fallback', 'w:p'])

interface Piece {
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

/** "付款期限为[王律师删除：三十][王律师新增：十]日"; empty when nobody changed a word. Word cuts one change into many. */
export function writeRevisions({ children }: XmlElement): string {
  const pieces: Piece[] = []
  for (const piece of listPieces(children, '')) {
    const last = pieces.at(-1)
    if (last?.change === piece.change) last.text += piece.text
    else if (piece.text) pieces.push({ ...piece })
  }
  if (!pieces.some(({ text, change }) => change && change !== STRUCK && text.trim())) return ''
  return pieces
    .map(({ text, change }) => {
      const told = IS_GONE.test(change) ? text : shorten(text)
      return change ? `[${change}：${told}]` : told
    })
    .join('')
}
