/** Documents of megabytes, drawn piece by piece: the window answers meanwhile. */
import { computed, onScopeDispose, ref, watch } from 'vue'
import { oncePerFrame } from '../../look/frames.ts'
import type { MessageHtmlOptions, MessageHtmlRenderer } from './messageHtml.ts'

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
  watch(
    text,
    (now, before) => {
      cancelAnimationFrame(frame)
      // What was only added to goes on where it is.
      if (!before || !now.startsWith(before)) shown.value = now.length > WHOLE_LENGTH ? PIECE_LENGTH : WHOLE_LENGTH
      grow()
    },
    { immediate: true },
  )
  onScopeDispose(() => cancelAnimationFrame(frame))
  return { isLong: computed(() => text().length > WHOLE_LENGTH), grown: computed(() => text().slice(0, shown.value)) }
}

/** Fifty thousand elements of a list would take longer than the text in them. */
export const joinBlocks = (blocks: readonly string[], size = 50): string[] =>
  Array.from({ length: Math.ceil(blocks.length / size) }, (_, group) =>
    blocks.slice(group * size, (group + 1) * size).join(''),
  )

const PART_LENGTH = 1000
const BLOCKS_IN_PART = 10
/** An address that is defined somewhere may be used anywhere. */
const DEFINITION = /^[\s>*+\-\d.)]*\[[^[\]\n]+\]:/m
/** Behind an empty line, neither a list nor a quotation, table or code goes on with these. */
const BEGINNING = /^(?:#{1,6} |\*\*\S|[\p{L}\p{So}\u3000])/u

/** Parts of a markdown text that read alone as they do in the whole. Where that is in doubt, the whole is the only part. */
export function cutMarkdown(text: string, length = PART_LENGTH): string[] {
  if (text.includes('\r') || DEFINITION.test(text)) return [text]
  const starts = [0]
  let fence = ''
  let isAfterBlank = false
  for (let start = 0, end = 0; start < text.length; start = end + 1) {
    end = text.indexOf('\n', start)
    if (end < 0) end = text.length
    const line = text.slice(start, end)
    const [marks = '', indent = '', marker = '', words = ''] = /^( {0,3})(`{3,}|~{3,})(.*)/.exec(line) ?? []
    if (fence) {
      // Code in a list ends with its list.
      if (fence.startsWith(' ') && /^\S/.test(line)) return [text]
      if (marker.startsWith(fence.trim()) && !words.trim()) fence = ''
    } else if (marks && !(marker.startsWith('`') && words.includes('`'))) fence = indent + marker
    else if (isAfterBlank && BEGINNING.test(line)) starts.push(start)
    isAfterBlank = !line.trim()
  }
  // From below, so that the last part is a whole one: it is the one that is seen first.
  const parts = []
  for (let end = text.length, place = starts.length - 1; place >= 0; place -= 1) {
    if (end - starts[place]! < length && place > 0) continue
    parts.unshift(text.slice(starts[place], end))
    end = starts[place]!
  }
  return parts
}

const frame = (blocks: readonly string[]) => blocks.map((html) => `<div>${html}</div>`).join('')
/** Even of plain words, a part is as high as this. */
const LOWEST_PART_PX = 540
const PARTS_PER_FRAME = 4

/**
 * Draws a long reply from both ends, where it comes into sight: what lies between follows frame by frame, and keeps its
 * room until then. `isAtOnce` is for readers who may come to its middle at any moment.
 */
export function useParts(render: MessageHtmlRenderer, isAtOnce: boolean) {
  const atFirst = Math.ceil(innerHeight / LOWEST_PART_PX)
  const reach = ref(isAtOnce ? Infinity : atFirst)
  // Behind the frame, so that nobody waits for it.
  const goOn = oncePerFrame(() => {
    setTimeout(() => {
      reach.value += PARTS_PER_FRAME
    })
  })
  onScopeDispose(goOn.cancel)
  let known:
    | { source: string; options: MessageHtmlOptions; draw: readonly (() => string)[]; drawn: string[] }
    | undefined
  return (source: string, options: MessageHtmlOptions): readonly string[] => {
    if (known?.source !== source || known.options !== options) {
      const parts = cutMarkdown(source)
      const draw =
        parts.length > 1
          ? parts.map((part) => () => frame(render(part, options)))
          : joinBlocks(
              render(source, options).map((html) => frame([html])),
              BLOCKS_IN_PART,
            ).map((html) => () => html)
      known = { source, options, draw, drawn: [] }
    }
    const { draw, drawn } = known
    const isDrawn = (index: number) => draw.length - index <= reach.value || index < reach.value - atFirst
    if (reach.value * 2 - atFirst < draw.length) goOn()
    return draw.map((drawPart, index) => (isDrawn(index) ? (drawn[index] ??= drawPart()) : ''))
  }
}
