/** Documents of megabytes, drawn piece by piece: the window answers meanwhile. */
import { computed, onScopeDispose, ref, watch } from 'vue'
import { remember } from '../engine/same.ts'

/** Drawn at once. Only then can a link find an address that stands further down. */
const WHOLE_LENGTH = 100_000
const PIECE_LENGTH = 25_000

/** As much of a text as is to be drawn by now; the rest follows frame by frame. */
export function useGrowingText(text: () => string) {
  const shown = ref(0)
  let frame = 0
  function grow(): void {
    if (shown.value >= text().length) return
    frame = requestAnimationFrame(() => {
      shown.value += PIECE_LENGTH
      grow()
    })
  }
  watch(text, (now, before) => {
    cancelAnimationFrame(frame)
    // What was only added to goes on where it is.
    if (!before || !now.startsWith(before)) shown.value = now.length > WHOLE_LENGTH ? PIECE_LENGTH : WHOLE_LENGTH
    grow()
  }, { immediate: true })
  onScopeDispose(() => cancelAnimationFrame(frame))
  return { isLong: computed(() => text().length > WHOLE_LENGTH), grown: computed(() => text().slice(0, shown.value)) }
}

/** Fifty thousand elements of a list would take longer than the text in them. */
export const joinBlocks = (blocks: readonly string[], size = 50): string[] =>
  Array.from({ length: Math.ceil(blocks.length / size) }, (_, group) => blocks.slice(group * size, (group + 1) * size).join(''))

const BLOCKS_IN_GROUP = 10
const frameAll = (parts: readonly string[]) => parts.map((html) => `<div>${html}</div>`)

/**
 * The blocks of a long reply in groups that a browser lays out one by one, all in one text: it reads that several times
 * faster than many short ones. Remembered, since rows come and go while somebody scrolls.
 */
export const groupBlocks = remember((blocks: readonly string[]): readonly string[] => [frameAll(joinBlocks(frameAll(blocks), BLOCKS_IN_GROUP)).join('')])

/** Some hundred lines each, so that a browser lays out only those in sight. */
export function cutAtLines(text: string, length = 20_000): Array<{ text: string; lines: number }> {
  const parts = []
  for (let start = 0; start < text.length;) {
    const end = text.indexOf('\n', start + length) + 1 || text.length
    const part = text.slice(start, end)
    parts.push({ text: part, lines: part.split('\n').length })
    start = end
  }
  return parts
}
