import type MarkdownIt from 'markdown-it'

const CHINESE = /[\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef“”‘’…—]/
/** Between two of these, "**" is a power. */
const TERM = /[\p{Script=Latin}\p{Script=Greek}\d]/u
const WORD = String.raw`\p{L}\p{N}%‰`
const ENDS_BEFORE = new RegExp(String.raw`[${WORD})\]}）】」』》]`, 'u')
const BEGINS_BEHIND = new RegExp(String.raw`[${WORD}([{（【「『《]`, 'u')
const LONGEST_NAME = 60
/** "好的~~马上来~~": a tone of voice, and nothing that was taken out. */
const SINGS = /(?:[呀啊哦呢吧啦嘛哈哇哟喔噢嗯吗嘿咯好]|[好是]的|谢谢|收到)$/
/** Nothing is emphasized that begins with one of these, or ends with one of the others. */
const CLOSING = /[)\]},;）】」』》、，。；：！？]/
const OPENING = /[([{（【「『《]/

/**
 * Marks open and close beside blanks, and Chinese has none: otherwise "**注意：**请看" would keep its stars. All others need
 * their blank, or a sign of punctuation: "39.9*50*0.85" and "租金*0.05%*天数" are no marks. What a redraft takes out has
 * none, either: "发票后~~三十（30）~~**十（10）**日内".
 */
export function useMarks({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const marks = super.scanDelims(start, canSplitWord)
      const [before = ' ', after = ' '] = [this.src[start - 1], this.src[start + marks.length]]
      const mayOpen = !CLOSING.test(after)
      const mayClose = !OPENING.test(before)
      const isStrong = this.src[start] === '*' && marks.length > 1
      // "138****5678", "姓名（____）"
      const isGap = marks.length > (isStrong ? 3 : 2)
      // "__init__", and "__init__.py" whose end is not the word's
      const isName =
        this.src[start] === '_' &&
        (/^__[a-z]\w*__/.test(this.src.slice(start, start + LONGEST_NAME)) ||
          /^\.\w/.test(this.src.slice(start + marks.length, start + marks.length + 2)))
      const isSum = isStrong && ((TERM.test(before) && TERM.test(after)) || (before === ')' && after === '('))
      if (isGap || isSum || isName) return { ...marks, can_open: false, can_close: false }
      const isStruck = this.src[start] === '~' && !SINGS.test(this.src.slice(Math.max(0, start - 2), start))
      const isInChinese = (isStrong || isStruck) && CHINESE.test(before + after)
      const opens = isInChinese ? /\S/.test(after) : marks.can_open && (isStrong || !ENDS_BEFORE.test(before))
      const closes = isInChinese ? /\S/.test(before) : marks.can_close && (isStrong || !BEGINS_BEHIND.test(after))
      return { ...marks, can_open: opens && mayOpen, can_close: closes && mayClose }
    }
  }
}
