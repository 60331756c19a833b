/** What was said so far, and the draft that it makes. */
import type { VoiceAsrEvent } from '#bridge/chat.ts'
import { normalizeDocumentText } from '#shared/chat/text.ts'

/** Sentences by their number, and the one that may still change. */
export interface Transcript {
  readonly finals: ReadonlyMap<number, string>
  readonly partial: { index: number; text: string }
}
export const NOTHING_SAID: Transcript = { finals: new Map(), partial: { index: 0, text: '' } }

export function applyVoiceAsrTranscriptEvent(before: Transcript, event: VoiceAsrEvent): Transcript {
  if (event.type !== 'partial' && event.type !== 'final' && event.type !== 'completed') return before
  const [text, index] = [event.text.trim(), event.index || 0]
  if (!text) return before
  if (event.type === 'partial') return { ...before, partial: { index, text } }
  const { finals, partial } = before
  const isSettled = partial.index === index || partial.text === text
  return {
    finals: new Map(finals).set(index > 0 ? index : finals.size + 1, text),
    partial: isSettled ? NOTHING_SAID.partial : partial,
  }
}

export function buildCurrentVoiceTranscript({ finals, partial }: Transcript): string {
  const sentences = [...finals].sort(([one], [other]) => one - other).map(([, text]) => text)
  const isKnown = partial.index > 0 && finals.get(partial.index) === partial.text
  return normalizeDocumentText([...sentences, isKnown ? '' : partial.text].filter(Boolean).join('\n'))
}

/** A comma parts sentences, unless the recogniser has put a stop there. */
const joinSentences = (transcript: string) =>
  normalizeDocumentText(transcript).replace(
    /([^\n]{1,2})\n+/g,
    (_, end: string) => end + (/[。！？；：，、…][”’」』]?$/.test(end) ? '' : /[.!?;:,]$/.test(end) ? ' ' : '，'),
  )

/** Speech follows the text that stood there, as one line: "Dear Prof. Müller, I would …" */
export function composeDictationDraft(base: string, transcript: string): string {
  const speech = joinSentences(transcript)
  const isApart = /[\p{Script=Latin}\d.!?;:,]$/u.test(base) && /^[\p{Script=Latin}\d]/u.test(speech)
  return base + (isApart ? ' ' : '') + speech
}
