/** Behind words of a document that lead somewhere, the agent reads where: "点击查看（链接：https://…）". */
import { decodeLeniently } from '../url.ts'

const LINK = /（链接：([^\s（）]+)）/g
/** Where a text was cut. */
export const HALF_LINK = /（(?:链(?:接(?:：[^\s（）]*)?)?)?$/
const hasLinks = (text: string) => text.includes('（链接：')
/** Not to a place in the document itself, nor to a file of its author's. */
export const leadsOut = (address: string): boolean => /^(?:https?:\/\/|mailto:|tel:)./i.test(address)
/** Some hold a whole page. */
const MOST_ADDRESS = 1000

/** As a rule, people write "www.xx.com" for "https://www.xx.com/". Behind "@", or with more of a path, it is another address. */
function holdsAddress(text: string, address: string): boolean {
  const plain = decodeLeniently(address).replace(/^(?:https?:\/\/|mailto:|tel:)(?:www\.)?|\/$/gi, '')
  const words = decodeLeniently(text)
  if (!words.toLowerCase().includes(plain.toLowerCase())) return false
  const written = plain.replace(/[^\p{L}\p{N}]/gu, String.raw`\$&`)
  return new RegExp(String.raw`(?<![\w@-]|(?<!www)\.)${written}(?!/?[\w?#&=-]|\.\w)`, 'i').test(words)
}

/** Nothing where the words are the address. */
export function writeLink(address: string, words = ''): string {
  const known = address.trim()
  if (!leadsOut(known) || known.length > MOST_ADDRESS || holdsAddress(words, known)) return ''
  return `（链接：${known.replace(/^(?:mailto|tel):/i, '').replace(/[\s（）]/g, encodeURIComponent)}）`
}

/** What people see: rows are compared by it, and passages measured. */
export const dropLinks = (text: string): string => (hasLinks(text) ? text.replace(LINK, '') : text)

/** Programs cut one link into many, and authors write its address beside it: each line has it once. */
export function tellLinksOnce(text: string): string {
  if (!hasLinks(text)) return text
  const tell = (line: string) => {
    const words = dropLinks(line)
    return line.replace(LINK, (link, address: string, at: number) =>
      line.includes(link, at + link.length) || holdsAddress(words, address) ? '' : link,
    )
  }
  return text
    .split('\n')
    .map((line) => (hasLinks(line) ? tell(line.replace(/ +(?=（链接：)/g, '')) : line))
    .join('\n')
}

/** Of a line that is cut into pieces, each link goes with its words. */
export function cutAroundLinks(line: string, cut: (words: string) => readonly string[]): readonly string[] {
  const links = line.match(LINK) ?? []
  if (links.length === 0) return cut(line)
  return cut(line.replace(LINK, '\uFFFF')).map((piece) => piece.replace(/\uFFFF/g, () => links.shift()!))
}
