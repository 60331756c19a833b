/** Where lists, quotations and headings begin and end for those who write them. */
import type MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'
import type Token from 'markdown-it/lib/token.mjs'
import type { Environment } from './definitions.ts'

/** What stands in a line, without what it is indented by. */
const readLine = ({ src, bMarks, tShift, eMarks }: StateBlock, line: number): string =>
  src.slice(bMarks[line]! + tShift[line]!, eMarks[line])

const MONTH = '(?:Januar|Jänner|Februar|März|April|Mai|Juni|Juli|August|September|Oktober|November|Dezember)'
/**
 * An item has words beside its mark: "7." stands over a chapter. "2027. 1. 1.", "1. 1. 2027" and "1. April" are days,
 * "* VERTRAULICH *" is framed, "- - - ✂ - - -" torn off, and "- - 5 6 |" sung.
 */
const NO_ITEM = new RegExp(
  String.raw`^(?:[-*+]|\d{1,9}[.)])\s*$|^([-*+])(?:\s+\1){2,}\s+\S|^\*\s.*\s\*\s*$|^-[-\d\s.·_|]*\|\s*$|^\d+[.)]\s+(?:\d+[.)]\s|${MONTH}(?!\p{L}))`,
  'u',
)
const ITEM = /^(?:[-*+]|\d{1,9}[.)])\s+\S/
/** What is indented so far is code for markdown. */
export const INDENT = 4
/** Of a paragraph with a list in it, and of prices below each other. */
const MOST_LINES = 20
/** ">_<", ">>> 点这里 <<<" */
const FACE = /^>(?:[_.﹏]+<|>*[^<>]+<+$)/
/** "2026年", "1839–1842", "3 月份", "2026-12-30", "10:15 ", "205 教室" and "1. " tell when or where, or count what is quoted. */
const NO_AMOUNT = String.raw`\d{4}(?:\s?年|[–—-]\d{4}(?!\d))|\d\d?\s?月(?!龄)|\d+([-/.])\d+\1\d|\d\d?:\d\d[\s–—~-]|\d+\s?(?:世纪|年代|教室|房间|班|号[楼线])|\d+[.)、）\p{M}]\s*[^\s\d]`
/** "25 × 4 = ____", "0.6 ○ 3/5": a pupil who is to fill in ">" or "<" reads none before them. */
const EXERCISE = String.raw`\d(?:[\d.,/%\s]*\d)?%?(?:(?:\s?[+×÷*]\s?|\s[−–-]\s)[\d.,/%\s+×÷*()（）−–-]*\s?=|\s?(?:[○◯〇□]|[（(]\s+[)）]|_{2,})\s?\d)`
const MORE_THAN = new RegExp(String.raw`^>=?\s*(?!${NO_AMOUNT}|${EXERCISE})(?:[A-Z]{3} ?)?[\p{Sc}−-]?\d`, 'u')
const PARTS_WORDS = String.raw`\s，。；：！？…,:;!?（(`
/**
 * A limit has its unit, and what follows from it stands apart: "> 3 个月", "> 10,000 pcs: $2.95", "> 180 mmHg 需转诊", "> 80 分 优秀", but
 * "> 300 pcs is fine" and "> 30 天内付款。" are quoted. In doubt the sign stays: without it, nobody reads a limit.
 */
const IS_LIMIT = new RegExp(
  String.raw`^>(?:\S|\D*\d\P{L}{0,20}[^\p{Script=Han}${PARTS_WORDS}]*[^${PARTS_WORDS}]{0,5}(?:\s?(?:[：:→=]|[（(][^）)]*[）)]?(?:$|[：:→]))|\s[—–]\s|(?:(?<![\d\p{Script=Han}])[，\s]|(?<=\d\s?\p{Script=Han}{1,2})\s)(?!的)\p{Script=Han}))`,
  'u',
)
/** A title is underlined. Three dashes part what follows, and "-- " stands over a sender's name. */
const UNDERLINE = /^(?:={3,}|-{4,})\s*$/
/** Sentences, "Subtotal: $35.90" and "Li Lei | Export | +86 757…" */
const NO_TITLE = /[，。；：…,.;:]\s*$|[:：=].*\d|\|/

/** What stands over lists and counts them, also in strong letters: "2、", "（二）", "②", "b)", "第二步" */
const COUNTS_LISTS = [
  String.raw`\d+、`,
  '[一二三四五六七八九十]+、',
  String.raw`[(（]\d+[)）]`,
  '[(（][一二三四五六七八九十]+[)）]',
  '[①-⑳]',
  String.raw`\(?[a-z]\)\s`,
  String.raw`第[\d一二三四五六七八九十]+`,
].map((count) => new RegExp(String.raw`^(?:\*\*)?${count}`))
/** "**提交**", "提交：", "⏳ 进行中", "周一", "09:30" */
const NAMES_LISTS = [
  /^\*\*[^*]+\*\*[:：]?\s*$/,
  /[:：]\s*$/,
  /^\p{Extended_Pictographic}/u,
  /^(?:[^，。；：,;:]|(?<=\d):(?=\d)){1,16}$/,
]
const OVER_LISTS = [...COUNTS_LISTS, ...NAMES_LISTS]
const MOST_ABOVE = 100

/** Sums as children and bookkeepers write them, line below line: what each line is. */
const SUM_LINES = {
  figures: /^[¥￥$€£]?[\d□][\d□\s.,]*$/,
  result: /^=\s*[¥￥$€£]?[\d□][\d□\s.,]*$/,
  sign: /^[+\-−–×x*÷]\s*[¥￥$€£]?[\d□][\d□\s.,]*$/i,
  bar: /^[-─—_=]{2,}\s*$/,
}
const MOST_SUM_LINES = 12
const SUM = /^(?:figures )+sign (?:figures |sign )*(?:bar|result) /

/** Where the sum ends that begins in this line; undefined when none does. */
function findSumEnd(state: StateBlock, start: number, end: number): number | undefined {
  let kinds = ''
  let line = start
  for (; line < Math.min(end, start + MOST_SUM_LINES) && state.sCount[line]! >= state.blkIndent; line++) {
    const text = readLine(state, line)
    const [kind] = Object.entries(SUM_LINES).find(([, pattern]) => pattern.test(text)) ?? []
    if (!kind) break
    kinds += `${kind} `
  }
  return SUM.test(kinds) ? line : undefined
}

/** The paragraphs and titles above. What stands deeper is part of a list. */
const readOutside = (tokens: readonly Token[], end: number, depth = 0): string[] =>
  tokens
    .slice(Math.max(0, end - MOST_ABOVE), end)
    .filter(({ type, level }) => type === 'inline' && level <= depth + 1)
    .map(({ content }) => content)

/** "2、提交" stands over the next points, if "1、准备" stood over those before it, or if they are counted anew. */
function isOverNextList(state: StateBlock, line: number): boolean {
  const { tokens, lineMax } = state
  const words = readLine(state, line)
  const look = OVER_LISTS.find((each) => each.test(words))
  const isCountedAnew = state.sCount[line + 1]! <= state.sCount[line]! && /^1[.)]\s/.test(readLine(state, line + 1))
  const list = look || isCountedAnew ? tokens.findLastIndex(({ type }) => type.endsWith('list_open')) : -1
  if (list === -1) return false
  if (isCountedAnew && tokens[list]!.type === 'ordered_list_open') return true
  const isAlike = (text: string) => text.split('\n').some((other) => look?.test(other))
  const isOverList = [
    ...((state.env as Environment).above ?? []),
    ...readOutside(tokens, list, tokens[list]!.level),
  ].some(isAlike)
  if (!isOverList || COUNTS_LISTS.some((look) => look.test(words))) return isOverList
  if (tokens[list]!.type === 'bullet_list_open') return true
  // "1. 开会", "⏰ 9:00", "2. 聚餐", "⏰ 18:00": where the points are counted on, each has such a line below it.
  for (let next = line + 1; next < Math.min(lineMax, line + MOST_LINES); next++) {
    const below = readLine(state, next)
    if (ITEM.test(below)) return /^(?:\D|1[.)])/.test(below)
  }
  return false
}

/**
 * Each line as far to the right of the first as its writer put it: in accounts, that tells "贷：" from "借：". Lines that only go on below
 * a mark stand in one column, up to `usual`.
 */
export function indentLines(lines: readonly string[], columns: readonly number[], usual: number): string {
  const [first = 0, ...below] = columns
  const goesOn = below.every((column) => column === below[0] && column <= usual)
  let left = first
  const indented = lines.map((line, index) => {
    left = Math.min(left, columns[index]!)
    return ' '.repeat(goesOn ? 0 : columns[index]! - left) + line.replace(/^[ \t]+/, '')
  })
  return indented.join('\n')
}

/** "贷：主营业务收入", "（贷）現金", but not "贷款利率" */
const IS_CREDIT = /^[ \t(（*]*[贷貸]方?[\s:：)）*]/m

/** The words of a paragraph that begins in this line, indented as in a text of its own: a point begins behind its mark. */
export function indentWords(state: StateBlock, start: number, words: string): string {
  const { level, parentType, src, bMarks, tShift, sCount } = state
  if (level === 0) return words
  if (parentType === 'blockquote') return ' '.repeat(sCount[start]!) + words
  const lines = words.split('\n')
  const columns = lines.map((_, index) => sCount[start + index]!)
  // Cells
  if (parentType === 'root') return indentLines(lines, columns, Infinity)
  const [mark] = /\S+\s*$/.exec(src.slice(bMarks[start], bMarks[start]! + tShift[start]!)) ?? []
  // Many writers indent by 4 whatever belongs to "- 甲".
  const wider = mark && !IS_CREDIT.test(words) ? INDENT - mark.length : 0
  return indentLines(lines, columns, columns[0]! + wider)
}

export function useLines(parser: MarkdownIt): void {
  const { block } = parser
  const rules = block.ruler.getRules('')
  const [, , , readQuotation] = rules
  // The last rule takes whatever no other one wants.
  const [readHeading, readLast] = rules.slice(-2)
  const readParagraph: typeof readLast = (state, start, end, silent) => {
    readLast!(state, start, end, silent)
    const words = state.tokens.at(-2)!
    words.content = indentWords(state, start, words.content)
    return true
  }
  // Its figures stand below each other, and its "- 47" is no item of a list.
  block.ruler.before(
    'code',
    'sum',
    (state, start, end, silent) => {
      const next = findSumEnd(state, start, end)
      if (next === undefined || silent) return next !== undefined
      const token = state.push('fence', 'code', 0)
      token.content = state.getLines(start, next, Math.min(...state.sCount.slice(start, next)), true)
      token.map = [start, next]
      state.line = next
      return true
    },
    { alt: ['paragraph', 'reference', 'blockquote', 'list'] },
  )
  // Whoever answers between the lines of a quotation is not quoted: only lines with their own ">" belong to it. Wide blanks
  // begin a paragraph: what is told behind "- 你听。" was not said. "=====" stands over the sum of the points.
  block.ruler.push(
    'outside',
    (state, line, _end, silent) =>
      silent &&
      (state.parentType === 'blockquote' ||
        (state.sCount[line]! < state.blkIndent &&
          (/^(?:\u3000|={3,}\s*$)/.test(readLine(state, line)) || isOverNextList(state, line)))),
    { alt: ['paragraph', 'blockquote'] },
  )
  parser.core.ruler.after('block', 'above', ({ tokens, env }) => {
    const { above = [] } = env as Environment
    ;(env as Environment).above = [...above, ...readOutside(tokens, tokens.length)].slice(-MOST_ABOVE)
  })
  // Whoever orders more than that is not quoted.
  const isMoreThan = (state: StateBlock, start: number, end: number): boolean => {
    const hasSign = (line: number) => line < end && readLine(state, line).startsWith('>')
    // Nothing needs to follow from a single one, but "> 20 箱苹果" over "> 10 箱梨" is an order.
    const after = hasSign(start + 1) ? '' : '：'
    // Nobody quotes an amount right behind the sign of a list: "- > 5 天不退热，就诊。", "- >正常上限3倍".
    const place = state.bMarks[start]! + state.tShift[start]!
    const isItem =
      state.parentType === 'list' && /\S/.test(state.src.slice(state.src.lastIndexOf('\n', place) + 1, place))
    const isAmount = (words: string) =>
      isItem
        ? MORE_THAN.test(words) || /^>[^\s>]/.test(words)
        : MORE_THAN.test(words) && IS_LIMIT.test(words.trimEnd() + after)
    let line = start
    while (line < end && line < start + MOST_LINES && isAmount(readLine(state, line))) line++
    return line > start && !hasSign(line)
  }
  block.ruler.at(
    'blockquote',
    (state, start, end, silent) =>
      !FACE.test(readLine(state, start)) && !isMoreThan(state, start, end) && readQuotation!(state, start, end, silent),
    { alt: ['paragraph', 'reference', 'blockquote', 'list'] },
  )
  block.ruler.before(
    'list',
    'no_item',
    (state, start, end, silent) =>
      !silent && NO_ITEM.test(readLine(state, start)) && readParagraph(state, start, end, false),
  )
  // From point 10 on, its own points stand where those of "9. " do, and belong to it all the same.
  const tokenize = block.tokenize.bind(block)
  block.tokenize = (state, start, end) => {
    const { bMarks, tShift, blkIndent } = state
    const mark = state.src.slice(bMarks[start], bMarks[start]! + tShift[start]!)
    const place = state.parentType === 'list' ? (/(?<!\S)\d{2,9}[.)] +$/.exec(mark)?.index ?? -1) : -1
    const wider = place >= 0 ? Math.max(0, blkIndent - place - '9. '.length) : 0
    state.blkIndent -= wider
    // The first line begins behind its mark.
    bMarks[start]! += wider
    tShift[start]! -= wider
    tokenize(state, start, end)
    bMarks[start]! -= wider
  }
  // Agents mark code with fences. What they indent too far below a sentence is still a list, also right below it.
  const isIndentedItem = (state: StateBlock, line: number) =>
    state.sCount[line]! >= state.blkIndent + INDENT && ITEM.test(readLine(state, line))
  // Below "二、填空题" they go on with "3. ".
  const isCountedOn = (state: StateBlock, line: number) => {
    const words = readLine(state, line)
    return ITEM.test(words) && !NO_ITEM.test(words) && OVER_LISTS.some((look) => look.test(readLine(state, line - 1)))
  }
  block.ruler.at('paragraph', (state, start, end, silent) => {
    const endsHere = (line: number) =>
      isIndentedItem(state, line) || isCountedOn(state, line) || findSumEnd(state, line, end) !== undefined
    let next = start + 1
    while (next < end && next < start + MOST_LINES && !state.isEmpty(next) && !endsHere(next)) next++
    return readParagraph(state, start, next < end && endsHere(next) ? next : end, silent)
  })
  block.ruler.before('code', 'indented_list', (state, start, end, silent) => {
    const { blkIndent } = state
    if (silent || !isIndentedItem(state, start)) return false
    state.blkIndent = state.sCount[start]!
    state.md.block.tokenize(state, start, end)
    state.blkIndent = blkIndent
    return true
  })
  block.ruler.at('lheading', (state, start, end, silent) => {
    const isTitle =
      start + 1 < end && UNDERLINE.test(readLine(state, start + 1)) && !NO_TITLE.test(readLine(state, start))
    return isTitle && readHeading!(state, start, end, silent)
  })
}
