/** "order_id" and "__init__" are names. Other underscores are marks, or a gap to fill in. */
const UNDERSCORES = /((?<=[a-z\d])_+(?=[a-z\d])|__[a-z\d]+(?:_[a-z\d]+)*__)|_+/gi

/** One line of plain text: marks of Markdown and line breaks gone. */
export const normalizeMemoryText = (text: unknown): string =>
  String(text ?? '')
    .replace(/\r|\*\*|`/g, '')
    .replace(/^[^\S\n]*[-*][^\S\n]+/gm, '')
    .replace(/^#+[^\S\n]+/gm, '')
    .replace(/^>+[^\S\n]*/gm, '')
    .replace(UNDERSCORES, '$1')
    .replace(/\s+/g, ' ')
    .trim()

/** The first sentence, cut when it is longer than that. */
export function takeShortSentence(text: unknown, maxLength = 88): string {
  const sentence = normalizeMemoryText(text).split(/(?<=[。！？.!?])\s+/, 1)[0] ?? ''
  return sentence.length <= maxLength ? sentence : `${sentence.slice(0, maxLength).trim()}...`
}
