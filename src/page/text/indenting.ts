const INDENT = '    '

/**
 * What Tab does where the caret is: code that is typed over several lines is indented by it, and a space that comes next must not
 * press a button. Undefined where the key leads on, as anywhere else: behind words, and in a single line.
 */
export function indentByTab(
  draft: string,
  caret: number,
  isBack: boolean,
): { from: number; insert: string } | undefined {
  const line = draft.slice(draft.lastIndexOf('\n', caret - 1) + 1, caret)
  if (!draft.includes('\n') || line.trim()) return undefined
  if (!isBack) return { from: caret, insert: INDENT }
  const [blanks = ''] = / {1,4}$|\t$/.exec(line) ?? []
  return blanks ? { from: caret - blanks.length, insert: '' } : undefined
}
