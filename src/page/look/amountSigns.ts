/** "-880.50", "差额：-¥880.50", "更正-35.5斤", but not "HT-2026", "附件-2" and "8.5元-10.5元" */
const MINUS = /(?<![\p{Script=Latin}\p{N})）]|\p{N}\s?\p{L}{1,3})[-−][¥￥$€£]?$/u
/** Bookkeepers write a loss as "(12,300.50)". In "合计(12,300.50)元" they remark on it. */
const OPENING = /(?<![\p{L}\p{N}])[(（][¥￥$€£]?$/u

/**
 * Where an amount begins and ends with what makes it a loss. Two presses select what browsers take for its word, without
 * the sign, and it would be pasted as a gain.
 */
export function takeSigns(text: string, start: number, end: number): readonly [number, number] {
  const [before, amount, after] = [text.slice(0, start), text.slice(start, end).trimEnd(), text.slice(end)]
  if (!/^\d/.test(amount)) return [start, end]
  const opening = /,\d{3}|\.\d\d$/.test(amount) && /^[)）](?![\p{L}\p{N}])/u.test(after) && OPENING.exec(before)
  if (opening) return [opening.index, end + 1]
  const minus = MINUS.exec(before)
  const isCounted = /\p{L}[-−]$/u.test(before) && !/\./.test(amount) && !/^[元斤度%℃]/.test(after)
  return [minus && !isCounted ? minus.index : start, end]
}
