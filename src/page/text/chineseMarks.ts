import type MarkdownIt from 'markdown-it'

const CHINESE = /[\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef“”‘’…—]/

/** Marks open and close beside blanks, and Chinese has none: otherwise "**注意：**请看" would keep its stars. */
export function useChineseMarks({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const marks = super.scanDelims(start, canSplitWord)
      const [before = ' ', after = ' '] = [this.src[start - 1], this.src[start + marks.length]]
      if (!canSplitWord || !CHINESE.test(before + after)) return marks
      return { ...marks, can_open: marks.can_open || /\S/.test(after), can_close: marks.can_close || /\S/.test(before) }
    }
  }
}
