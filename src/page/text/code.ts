/** Code, and whatever else stands in columns. */
import { escapeHtml } from './markup.ts'

/**
 * Chinese, Japanese and Korean with their signs take two columns wherever code is written; the lines of boxes and arrows take one,
 * like letters.
 */
const WIDE =
  /[\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff01-\uff60\uffe0-\uffe6\u{20000}-\u{3fffd}]+/gu

/** As HTML. Chinese comes from a font of its own, which is narrower: chords would stand over the wrong words, and boxes be open. */
export const drawCode = (text: string): string => escapeHtml(text).replace(WIDE, '<span class="q-wide">$&</span>')

/** Letters and stories have none. There, figures would look small beside Chinese that takes two columns. */
export const hasColumns = (text: string): boolean => /\S {2,}\S|[\t|│├└┌─]/.test(text)
