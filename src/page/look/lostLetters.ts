/**
 * Whoever doesn't look writes on while no place takes their words: the window is starting, a reply is awaited, something
 * covers the composer. As soon as it has the focus, the rest of the sentence would stand there, and be sent.
 */
import { isWriting } from './beginWriting.ts'
import { listen } from './listen.ts'
import { toast } from './toast.ts'

/** Whoever pauses that long looks at what stands there. */
const PAUSE_MS = 1000

let isTorn = false
const forget = () => {
  isTorn = false
}

const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  (key.length === 1 || key === 'Process') && key !== ' ' && !ctrlKey && !metaKey && !altKey

export function hearLostLetters(): void {
  let lastKeyAt = -Infinity
  const begin = ({ key, timeStamp }: KeyboardEvent) => {
    // By the time of the keys themselves: a busy window hears them late, and all at once.
    if (timeStamp - lastKeyAt > PAUSE_MS || (key === 'Enter' && !isWriting())) forget()
    lastKeyAt = timeStamp
  }
  listen(window, 'keydown', begin, { capture: true })
  // Heard last: many a letter brings the focus to the field first, and lands there.
  listen(window, 'keydown', (event) => {
    if (!isWriting()) isTorn ||= isLetter(event)
  })
  listen(window, 'pointerdown', forget, { capture: true })
}

/** Asked by places that send with Enter: whether it would send a sentence without its beginning. That is said once; the next Enter sends. */
export function holdTornSentence(): boolean {
  if (!isTorn) return false
  forget()
  toast.warning('刚才有些字没有写进去，请补全后再发送')
  return true
}
