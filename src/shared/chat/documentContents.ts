/** Where no word of a question stands in a document, as of a manual in another language, its headings tell where to look. */
import { BELOW, MOST_PASSAGE_LENGTH } from './passages.ts'
import { cutText } from './passageText.ts'
import type { DocumentChunk } from './record.ts'

/** What passages are called that stand below no heading, or by their place alone. */
const PLACE = /^(?:第 \d+ 页|Word 正文|片段 \d+|页[眉脚])$/
const MOST_LEVELS = 3
/** Two headings of thirty tell nobody where to look. */
const LEAST_CONTENTS = 100

/** "7. Replacing the pads（第 6 页）" */
function writeHeading(label: string, levels: number): string {
  const parts = label.split(BELOW).map((part) => part.replace(/（\d+）$|(?:《.*》)? 第 \d+–\d+ 行$/, ''))
  const [place] = parts.filter((part) => PLACE.test(part))
  const heading = parts.filter((part) => !PLACE.test(part)).slice(0, levels)
  return heading.length > 0 ? heading.join(BELOW) + (place ? `（${place}）` : '') : ''
}

/** Without those further down where there are too many. */
export function listContents(chunks: readonly DocumentChunk[], room: number): DocumentChunk[] {
  const most = Math.min(MOST_PASSAGE_LENGTH, room / 4)
  if (most < LEAST_CONTENTS) return []
  const write = (levels: number) => {
    const headings = new Map<string, string>()
    for (const { label } of chunks) {
      const heading = writeHeading(label, levels)
      const name = heading.replace(/（第 \d+ 页）$/, '')
      if (name && !headings.has(name)) headings.set(name, heading)
    }
    return headings.size > 1 ? [...headings.values()].join('\n') : ''
  }
  const texts = Array.from({ length: MOST_LEVELS }, (_, at) => write(MOST_LEVELS - at))
  const text = texts.find(({ length }) => length <= most) ?? cutText(texts.at(-1)!, most)
  return text ? [{ id: 'document-contents', label: '全文标题', text }] : []
}
