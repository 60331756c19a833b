/** Web programs put a whole page into a Word document, which only Word converts, when it opens the file. Here it becomes paragraphs and tables. */
import { parseDocument } from 'htmlparser2'
import { leadsOut } from '#shared/chat/documentLinks.ts'
import { decodeWebText } from '../core/encodings.ts'
import { escapeHtml, isElement, listNearest, type XmlElement, type XmlNode } from './wordXml.ts'

/** By its name. */
export const isPage = (name: string): boolean => /\.(?:mht|mhtml|x?html?)$/i.test(name)

const PAGE_IN_ARCHIVE = /^content-type:\s*text\/html\b/im
const readQuoted = (text: string) =>
  text.replace(/=\r?\n/g, '').replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)))

/** Its letters stand there as bytes. */
function openArchive(archive: string): Buffer {
  const boundary = /\bboundary="?([^"\s;]+)/i.exec(archive)?.[1]
  const part = archive.split(`--${boundary}`).find((each) => PAGE_IN_ARCHIVE.test(each)) ?? ''
  const [head = ''] = /^\s*.*?\r?\n\r?\n/s.exec(part) ?? []
  const body = part.slice(head.length)
  if (/encoding:\s*base64/i.test(head)) return Buffer.from(body, 'base64')
  return Buffer.from(/encoding:\s*quoted/i.test(head) ? readQuoted(body) : body, 'latin1')
}

const UNSEEN = new Set(['head', 'script', 'style', 'template', 'title'])
const BLOCK =
  /^(?:address|article|aside|blockquote|body|d[dlt]|div|figure|footer|form|h[1-6r]|header|html|li|main|ol|p|pre|section|table|ul)$/
const LOOKS: Partial<Record<string, string>> = {
  sup: '<w:vertAlign w:val="superscript"/>',
  sub: '<w:vertAlign w:val="subscript"/>',
  del: '<w:strike/>',
  s: '<w:strike/>',
  strike: '<w:strike/>',
  u: '<w:u w:val="single"/>',
}
const writeRun = (inside: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr>${inside}</w:r>`
const writeText = (text: string, looks?: string) =>
  writeRun(`<w:t xml:space="preserve">${escapeHtml(text)}</w:t>`, looks)
const writeSign = (kind: string) => writeRun(`<w:fldChar w:fldCharType="${kind}"/>`)
/** As a field, which may go on in the next paragraph. */
const beginLink = (address: string) =>
  `${writeSign('begin')}${writeRun(`<w:instrText>HYPERLINK "${escapeHtml(address)}"</w:instrText>`)}${writeSign('separate')}`
const countLists = (node: XmlNode): number =>
  node.parent ? Number(isElement(node) && /^[ou]l$/.test(node.name)) + countLists(node.parent as XmlNode) : 0
const readSpan = ({ attribs }: XmlElement, name: string) => Math.max(Number.parseInt(attribs[name] ?? '1', 10) || 1, 1)

function writeTable(table: XmlElement): string {
  /** How many rows more a cell above takes of each column. */
  const taken: number[] = []
  const rows = listNearest(table, 'tr').map((row) => {
    let [column, cells] = [0, '']
    const goOn = () => {
      for (; taken[column]; column++) {
        taken[column]! -= 1
        cells += '<w:tc><w:tcPr><w:vMerge/></w:tcPr><w:p/></w:tc>'
      }
    }
    for (const cell of row.children.filter(isElement).filter(({ name }) => /^t[dh]$/.test(name))) {
      goOn()
      const [width, height] = [readSpan(cell, 'colspan'), readSpan(cell, 'rowspan')]
      const merge = height > 1 ? '<w:vMerge w:val="restart"/>' : ''
      cells += `<w:tc><w:tcPr><w:gridSpan w:val="${width}"/>${merge}</w:tcPr>${writeBlocks(cell.children) || '<w:p/>'}</w:tc>`
      for (const end = column + Math.min(width, 63); column < end; column++) taken[column] = height - 1
    }
    goOn()
    return `<w:tr>${cells}</w:tr>`
  })
  return `<w:tbl>${rows.join('')}</w:tbl>`
}

function writeBlocks(nodes: readonly XmlNode[]): string {
  let [blocks, runs, properties] = ['', '', '']
  const finish = () => {
    if (runs) blocks += `<w:p><w:pPr>${properties}</w:pPr>${runs}</w:p>`
    runs = properties = ''
  }
  function write(node: XmlNode, looks: string): void {
    if (!isElement(node)) {
      const text = node.type === 'text' ? node.data.replace(/[^\S\u00a0\u3000]+/g, ' ') : ''
      if (text && (runs || text !== ' ')) runs += writeText(text, looks)
      return
    }
    const { name, children } = node
    if (UNSEEN.has(name)) return
    if (name === 'br') runs += writeRun('<w:br/>')
    if (name === 'img') runs += writeText('[图]')
    const isBlock = BLOCK.test(name)
    if (isBlock) finish()
    if (name === 'table') {
      blocks += writeTable(node)
      return
    }
    if (/^h[1-6]$/.test(name)) properties = `<w:outlineLvl w:val="${Number(name.slice(1)) - 1}"/>`
    if (name === 'li') {
      const list = node.parent as XmlElement | null
      const place = (list?.children ?? []).filter((other) => isElement(other) && other.name === 'li').indexOf(node) + 1
      runs = writeText('  '.repeat(Math.max(countLists(node) - 1, 0)) + (list?.name === 'ol' ? `${place}. ` : '• '))
    }
    const address = name === 'a' ? (node.attribs.href ?? '') : ''
    if (leadsOut(address)) runs += beginLink(address)
    for (const child of children) write(child, looks + (LOOKS[name] ?? ''))
    if (leadsOut(address)) runs += writeSign('end')
    if (isBlock) finish()
  }
  for (const node of nodes) write(node, '')
  finish()
  return blocks
}

export function writeOutPage(name: string, bytes: Buffer): string {
  const html = decodeWebText(/\.mht/i.test(name) ? openArchive(bytes.toString('latin1')) : bytes)
  return writeBlocks(parseDocument(html).children)
}
