/** What stands above and below the text of each page. An invoice has its number there, and the account that is to be paid. */
import path from 'node:path'
import { cutText } from '#shared/values.ts'
import {
  GONE,
  isElement,
  isOn,
  listElements,
  parseXml,
  readPlain,
  readTexts,
  type XmlNode,
  type XmlTree,
} from './wordXml.ts'

const REFERENCE = /<w:(?:headerReference|footerReference|titlePg)\b[^<>]*>/g
const EVEN_PAGES = /<w:evenAndOddHeaders\b[^<>]*>/g
/** Thousands of letters to different people can have a head each. */
const MOST_TEXT = 2000

const readTags = (text: string, pattern: RegExp) =>
  (text.match(pattern) ?? []).flatMap((tag) => listElements(parseXml(tag)))

const findMain = (parts: ReadonlyMap<string, Buffer>): string =>
  [...parts.keys()].find((name) => /^word\/document\d*\.xml$/.test(name)) ?? ''

/** What stands outside of a part, by the ids that its text has for it: other parts, and where links lead. */
export function readTargets(parts: ReadonlyMap<string, Buffer>, name: string): ReadonlyMap<string, string> {
  const relations = parts.get(`word/_rels/${path.posix.basename(name)}.rels`)?.toString() ?? ''
  return new Map(
    readTags(relations, /<Relationship\b[^<>]*>/g).map(({ attribs: { Id = '', Target = '' } }) => [Id, Target]),
  )
}

/** The names of the parts that the text only has ids for. */
export const findRelations = (parts: ReadonlyMap<string, Buffer>): Map<string, string> =>
  new Map(
    [...readTargets(parts, findMain(parts))].map(([id, target]) => [id, path.posix.resolve('/word', target).slice(1)]),
  )

/** The parts that some page shows. Heads that only the first page or even ones had stay in the file when they are switched off. */
export function findMargins(parts: ReadonlyMap<string, Buffer>): { header: string[]; footer: string[] } {
  const read = (name: string) => parts.get(name)?.toString() ?? ''
  const relations = findRelations(parts)
  const tags = readTags(read(findMain(parts)), REFERENCE)
  const isShown: Record<string, boolean> = {
    first: tags.some((tag) => tag.name === 'w:titlePg' && isOn(tag)),
    even: readTags(read('word/settings.xml'), EVEN_PAGES).some(isOn),
  }
  const find = (kind: string) => {
    const names = tags
      .filter(({ name, attribs }) => name === `w:${kind}Reference` && (isShown[attribs['w:type'] ?? ''] ?? true))
      .map(({ attribs }) => relations.get(attribs['r:id'] ?? '') ?? '')
    return [...new Set(names)].filter((name) => parts.has(name))
  }
  return { header: find('header'), footer: find('footer') }
}

const SIGNS: Readonly<Record<string, string>> = { 'w:tab': '\t', 'w:ptab': '\t', 'w:noBreakHyphen': '-' }

const writeLines = (nodes: readonly XmlNode[]): string =>
  nodes
    .map((node) => {
      if (!isElement(node) || GONE.has(node.name)) return ''
      if (node.name === 'w:t') return readPlain(readTexts(node))
      const text = SIGNS[node.name] ?? writeLines(node.children)
      return node.name === 'w:p' ? `\n${text}\n` : text
    })
    .join('')

/** "第 1 页 共 3 页", "- 2 -", "Page 1/3", and nothing at all. "2027" can be a year. */
const BESIDE = String.raw`(?:[第共总页码\s,，/|:：·–—-]|page|of)*`
const PAGE_NUMBER = new RegExp(String.raw`^${BESIDE}(?:\d{1,3}(?!\d)${BESIDE}){0,2}$`, 'i')

/** Each line once: the first page often repeats what the others have. */
export function readMargins(trees: readonly XmlTree[]): string {
  const lines = trees
    .flatMap((tree) => writeLines(tree.children).split('\n'))
    .map((line) =>
      line
        .split('\t')
        .map((part) => part.replaceAll('[图]', '').trim())
        .filter((part) => !PAGE_NUMBER.test(part))
        .join(' '),
    )
  const text = [...new Set(lines)].filter(Boolean).join('\n')
  return text.length > MOST_TEXT ? `${cutText(text, MOST_TEXT - 1)}…` : text
}
