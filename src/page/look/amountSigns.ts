/** "-880.50" and "差额：-¥880.50", but not "HT-2026", "附件-2", "10%-15%" and "8.5元-10.5元" */
const MINUS = /(?<![\p{L}\p{N})）%‰℃°])[-−][¥￥$€£]?$/u
/** "更正-35.5斤". In "大床房-299.00元" the dash parts a name from its price. */
const MINUS_OF_LOSS = /(?<=更正|调整|冲[销减]|退[款货]|利润|亏损?|损益|[差余]额|增长|[同环]比)[-−][¥￥$€£]?$/
/** "气温-5℃" and "A股-3.2%", but not "5度-10度" */
const MINUS_OF_DEGREES = /(?<=\p{Script=Han})(?<!\p{N}\s?\p{L}{1,3})[-−]$/u
/** Bookkeepers write a loss as "(12,300.50)". In "合计(12,300.50)元" and "销量 (1,200)" they remark on it. */
const OPENING = /(?<![\p{L}\p{N}]\s?)[(（][¥￥$€£]?$/u

/**
 * Where an amount begins and ends with what makes it a loss. Two presses select what browsers take for its word, without
 * the sign, and it would be pasted as a gain.
 */
export function takeSigns(text: string, start: number, end: number): readonly [number, number] {
  const [before, amount, after] = [text.slice(0, start), text.slice(start, end).trimEnd(), text.slice(end)]
  if (!/^\d/.test(amount)) return [start, end]
  const opening = /,\d{3}|\.\d\d$/.test(amount) && /^[)）](?![\p{L}\p{N}])/u.test(after) && OPENING.exec(before)
  if (opening) return [opening.index, end + 1]
  const isInDegrees = /^[%‰℃度]/.test(after)
  const minus = MINUS.exec(before) ?? MINUS_OF_LOSS.exec(before) ?? (isInDegrees && MINUS_OF_DEGREES.exec(before))
  return [minus ? minus.index : start, end]
}
