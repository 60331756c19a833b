/**
 * Host and gateway speak English where they report a failure of their own. This makes a reader that
 * shows known phrases in the user's language: the first phrase that the message contains decides.
 */
export const messageLocalizer =
  (phrases: readonly (readonly [phrase: string, text: string])[]) =>
  (message: unknown, fallback = '操作失败'): string => {
    const text = String(message ?? '').trim()
    if (text === '') return fallback
    if (!/[a-z]/i.test(text)) return text
    const lowered = text.toLowerCase()
    return phrases.find(([phrase]) => lowered.includes(phrase))?.[1] ?? text
  }

export type Localize = ReturnType<typeof messageLocalizer>
