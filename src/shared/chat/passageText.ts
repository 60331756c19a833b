/** How the passages of a document are written into a message. */
import { cutText as takeStart } from '../values.ts'
import { HALF_LINK } from './documentLinks.ts'
import { measureText, MOST_PASSAGE_LENGTH } from './passages.ts'
import type { DocumentChunk } from './record.ts'
import { sum } from './searchTerms.ts'

/** Half a phone number is another number, and half an address leads elsewhere. */
const HALF_NUMBER = /\d[\d,.]{0,30}$/
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const kept = takeStart(text, length - 1).replace(HALF_LINK, '')
  return `${(/\d/.test(text.charAt(length - 1)) ? kept.replace(HALF_NUMBER, '') : kept).trimEnd()}…`
}

export const writePassage = ({ label, head, text }: DocumentChunk) =>
  `- ${label}：${head ? `${head}\n` : ''}${cutText(text, MOST_PASSAGE_LENGTH + text.length - measureText(text))}`
export const sumLengths = (lines: readonly string[]) => sum(lines.map((line) => line.length + 1))
