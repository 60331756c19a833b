import type MarkdownIt from 'markdown-it'

const CHINESE = /[\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef“”‘’…—]/
/** Between two of these, "**" is a power. */
const TERM = /[\p{Script=Latin}\p{Script=Greek}\d]/u
const WORD = String.raw`\p{L}\p{N}%‰`
/** What pupils are to find: "____*2=6，3*□=9". */
const GAP = '__|[□○△☆]'
const ENDS_BEFORE = new RegExp(String.raw`(?:[${WORD})\]}）】」』》]|${GAP})$`, 'u')
/** A small number belongs to what stands before it: "*v*²". */
const BEGINS_BEHIND = new RegExp(String.raw`^(?:(?![²³¹\u2070-\u209f])[${WORD}([{（【「『《]|${GAP})`, 'u')
const LONGEST_NAME = 60
/**
 * "好的~~马上来~~", "宝子们~~真的绝了~~ 快冲": a tone of voice, in place of a point. What was taken out has the rest of its sentence
 * behind it, or is an old price.
 */
const SINGS = /(?:[呀啊哦呢吧啦嘛哈哇哟喔噢嗯吗嘿咯好]|[好是]的|谢谢|收到)$/
const SUNG = /~~[^\n\d~]*~~(?:\s|$|\p{Extended_Pictographic})/uy
function isSung(text: string, start: number): boolean {
  SUNG.lastIndex = start
  return SINGS.test(text.slice(Math.max(0, start - 2), start)) || SUNG.test(text)
}
/** Nothing is emphasized that begins with one of these, or ends with one of the others. */
const CLOSING = /[)\]},;）】」』》、，。；：！？]/
const OPENING = /[([{（【「『《]/

/** "^_^", ">_<", "(*^▽^*)" */
const isFace = (before: string, after: string): boolean =>
  /[\^￣≧≦]/.test(before + after) || /^[<>=@;-]{2}$/.test(before + after)

/** "*p<0.05，**p<0.01" below a table says what its stars mean; "**p<0.05**" is emphasized. */
const SIGNIFICANCE = /^\*+\s?(?:[,，:：=]|表示|代表)?\s?[pq]值?\s?[<＜≤]/i
export const explainsStars = (text: string): boolean => SIGNIFICANCE.test(text.slice(0, 20))
function isInLegend(text: string, start: number, end: number): boolean {
  if (!explainsStars(text.slice(start))) return false
  const next = text.indexOf('*', end)
  return next < 0 || explainsStars(text.slice(next))
}

/**
 * Names and values that science writes in italics, amid Chinese words: "在*Escherichia coli*中", "其*P*值", "，*SEPT2*基因", and
 * words that are read in another way: "；*说*（yuè）通". No formula has such factors there.
 */
const NAMES = String.raw`(?<![\w)\]*])\*(?:[A-Z](?:\. ?)?[a-z]{3,}(?: [a-z.]{2,}){0,3}\*(?![\w(*])|[A-Za-z]\*(?=值|检验))|(?<=^|[，。；：、（“])\*(?:[A-Za-z][\w-]*\*(?=[\u4e00-\u9fff])|[\u4e00-\u9fff]{1,4}\*(?=[(（]))`
/** "总价=单价*Discount*数量" */
const IN_FORMULA = String.raw`(?<![=＝][^，。；\n]{0,60})`
/** "质量*m*=2kg", "F=*ma*得": what is multiplied stands before the first star, and goes on behind the second. */
const QUANTITY = String.raw`(?:(?<=[=＝])\*[A-Za-z]{1,3}\*(?=[\u4e00-\u9fff])|(?<=[\u4e00-\u9fff])\*[A-Za-z]{1,3}\*(?=[=＝、，。；]))`
const ITALICS = new RegExp(`${QUANTITY}|(?=\\*)${IN_FORMULA}(?:${NAMES})`, 'gm')
const findItalics = (text: string): ReadonlyMap<number, 'opens' | 'closes'> =>
  new Map(
    [...text.matchAll(ITALICS)].flatMap(({ index, 0: { length } }) => [
      [index, 'opens'],
      [index + length - 1, 'closes'],
    ]),
  )

/**
 * Marks open and close beside blanks, and Chinese has none: otherwise "**注意：**请看" would keep its stars. All others need
 * their blank, or a sign of punctuation: "39.9*50*0.85" and "租金*0.05%*天数" are no marks. What a redraft takes out has
 * none, either: "发票后~~三十（30）~~**十（10）**日内".
 */
export function useMarks({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    private italics?: ReturnType<typeof findItalics>

    override scanDelims(start: number, canSplitWord: boolean) {
      const marks = super.scanDelims(start, canSplitWord)
      const [before = ' ', after = ' '] = [this.src[start - 1], this.src[start + marks.length]]
      const mayOpen = !CLOSING.test(after)
      const mayClose = !OPENING.test(before)
      const isStrong = this.src[start] === '*' && marks.length > 1
      // "138****5678", "姓名（____）"
      const isGap = marks.length > (isStrong ? 3 : 2)
      // "__init__", "__APP_NAME__", the gaps "__1__" and "__③__" of a worksheet, and "__init__.py" whose end is not the word's
      const isName =
        this.src[start] === '_' &&
        (/^__(?:[a-z]\w*|[A-Z][A-Z\d_]*|\d\d?|[①-⑳]|[(（]\d{1,2}[)）])__/.test(
          this.src.slice(start, start + LONGEST_NAME),
        ) ||
          /^\.\w/.test(this.src.slice(start + marks.length, start + marks.length + 2)))
      const isSum = isStrong && ((TERM.test(before) && TERM.test(after)) || (before === ')' && after === '('))
      const isSign = this.src[start] === '*' && isInLegend(this.src, start, start + marks.length)
      if (isGap || isSum || isName || isSign || (marks.length === 1 && isFace(before, after)))
        return { ...marks, can_open: false, can_close: false }
      const part = this.src[start] === '*' && (this.italics ??= findItalics(this.src)).get(start)
      if (part) return { ...marks, can_open: part === 'opens', can_close: part === 'closes' }
      const isStruck = this.src[start] === '~' && !isSung(this.src, start)
      const isInChinese = (isStrong || isStruck) && CHINESE.test(before + after)
      const endsBefore = () => ENDS_BEFORE.test(this.src.slice(Math.max(0, start - 2), start))
      const beginsBehind = () => BEGINS_BEHIND.test(this.src.slice(start + marks.length, start + marks.length + 2))
      const opens = isInChinese ? /\S/.test(after) : marks.can_open && (isStrong || !endsBefore())
      const closes = isInChinese ? /\S/.test(before) : marks.can_close && (isStrong || !beginsBehind())
      return { ...marks, can_open: opens && mayOpen, can_close: closes && mayClose }
    }
  }
}
