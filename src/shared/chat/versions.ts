/** People attach two drafts of one contract to hear what has changed. A message seldom has room for both: what they share can stay behind. */
import type { ChatAttachment, DocumentChunk } from './record.ts'

/** Five drafts, with the papers that belong to them. Nobody compares forty applications word by word. */
const MOST_DOCUMENTS = 10
/** "1.5倍", "12.5元", "（30）日": no number of a clause, but what the versions may differ in. */
const AMOUNT = String.raw`(?!\s?[%‰万亿千元角倍折个天日月年周小公米克吨升件台次]|\s?[kcm]?[mgtl]\b)`
/** "第四条", "3.2", "(a)", "（一）", "①" */
const SIGN = String.raw`(?:第[\d０-９零〇一二三四五六七八九十百]{1,9}[条章节款]|\d{1,3}(?:\.\d{1,3})+(?!\d)${AMOUNT}|\d{1,3}[.、](?!\d)|[（(](?:[a-z]|[ivx]{1,4}|\d{1,2}|[一二三四五六七八九十]{1,3})[)）]${AMOUNT}|[①-⑳])`
/** A clause that was put in moves the numbers of all others, also within a draft: "第三条（原第四条）". In a row, figures are what counts. */
const NUMBER = new RegExp(String.raw`^\s*${SIGN}(?:（原${SIGN}）)?\s*`)

const readLines = ({ text }: DocumentChunk) =>
  text.split('\n').flatMap((line) => (line.includes('\t') ? line : line.replace(NUMBER, '').trim()) || [])

export interface Comparison {
  /** Passages with words that another version lacks. */
  changed: ReadonlySet<DocumentChunk>
  /** The places of the other versions in the list. */
  versions: readonly number[]
}

/** Versions share most of their lines. One that was not read to its end cannot tell what it lacks. */
export function compareVersions(documents: readonly ChatAttachment[]): Comparison[] {
  if (documents.length < 2 || documents.length > MOST_DOCUMENTS)
    return documents.map(() => ({ changed: new Set(), versions: [] }))
  const passages = documents.map(({ documentChunks = [] }) =>
    documentChunks.map((chunk) => ({ chunk, lines: readLines(chunk) })),
  )
  const texts = passages.map((list) => new Set(list.flatMap(({ lines }) => lines)))
  return passages.map((list, place) => {
    const lines = list.flatMap((passage) => passage.lines)
    const versions = [...texts.keys()].filter(
      (other) =>
        other !== place &&
        !documents[other]!.unreadLength &&
        lines.filter((line) => texts[other]!.has(line)).length > lines.length / 2,
    )
    const isChanged = (line: string) => versions.some((other) => !texts[other]!.has(line))
    const changed = list.filter((passage) => passage.lines.some(isChanged)).map(({ chunk }) => chunk)
    return { changed: new Set(changed), versions }
  })
}
