/** Bringing attachments into another order, by mouse with a preview, and by keys. The list itself changes once, when the order is decided. */
import { computed, nextTick, onScopeDispose, ref, shallowRef, type Ref } from 'vue'
import type { ChatAttachment } from '#shared/chat/record.ts'
import type { ActiveAgent } from '../../agents/slices.ts'
import { moveItemToIndexById, resolveAttachmentInsertionSlot, type LayoutItem } from '../attachments/dragLayout.ts'
import type { Attachments } from '../slices.ts'
import { createChipMotion } from './chipMotion.ts'

const CHAT_ATTACHMENT_SLOT_HYSTERESIS_PX = 6

interface Drag {
  readonly id: string
  /** The order belongs to the agent that was active when the drag began. */
  readonly agentId: string
  readonly sourceIndex: number
  readonly strip: HTMLElement
  /** Among the other chips; the source's own place leaves the order as it is. */
  slot: number
  pointer?: { x: number; y: number }
  frame: number
}

const NO_PREVIEW: ReadonlyMap<string, number> = new Map()

export const resolveChatAttachmentSortLabel = ({ name, kind }: ChatAttachment): string =>
  name.trim() || (kind === 'document' ? '未命名文档' : '图片')

/** Where each chip lies by its layout. What an animation shows meanwhile doesn't count. */
const collectDropLayout = (strip: HTMLElement): LayoutItem[] =>
  [...strip.children].flatMap((chip) =>
    chip instanceof HTMLElement && chip.dataset.attachmentId
      ? {
          id: chip.dataset.attachmentId,
          left: chip.offsetLeft,
          top: chip.offsetTop,
          width: chip.offsetWidth,
          height: chip.offsetHeight,
        }
      : [],
  )

/** In a strip of many rows. The browser would scroll to where the chip is still seen on its way. */
function showChip(handle: HTMLElement): void {
  const chip = handle.closest<HTMLElement>('.chat-attachment-item')
  const strip = chip?.closest('.chat-attachments')
  if (chip && strip) strip.scrollTop = chip.offsetTop - (strip.clientHeight - chip.offsetHeight) / 2
}

function setDragImage({ dataTransfer, clientX, clientY }: DragEvent, chip: HTMLElement): void {
  const { left, top, width, height } = chip.getBoundingClientRect()
  const ghost = chip.cloneNode(true) as HTMLElement
  ghost.className = 'chat-attachment-drag-ghost'
  ghost.removeAttribute('draggable')
  ghost.setAttribute('aria-hidden', 'true')
  ghost.style.cssText = `width: ${width}px; height: ${height}px`
  for (const part of ghost.querySelectorAll('.chat-attachment-remove')) part.remove()
  for (const part of ghost.querySelectorAll('[draggable]')) part.removeAttribute('draggable')
  document.body.append(ghost)
  const within = (value: number, size: number) => Math.min(Math.max(value, 0), size)
  dataTransfer?.setDragImage(ghost, within(clientX - left, width), within(clientY - top, height))
  setTimeout(() => ghost.remove())
}

export function useAttachmentSorting(
  {
    chatAttachments,
    moveChatAttachmentToIndex,
    moveChatAttachmentToTarget,
  }: Pick<Attachments, 'chatAttachments' | 'moveChatAttachmentToIndex' | 'moveChatAttachmentToTarget'>,
  { activeAgentId }: Pick<ActiveAgent, 'activeAgentId'>,
  canSort: Readonly<Ref<boolean>>,
  say: (text: string) => void,
) {
  const drag = shallowRef<Drag>()
  const previewOrder = shallowRef(NO_PREVIEW)
  /** The strip's own list transition rests while chips move by this module's hand. */
  const isMoving = ref(false)
  const motion = createChipMotion()
  const others = () => chatAttachments.value.filter(({ id }) => id !== drag.value?.id)
  let revision = 0

  const mark = computed(() => {
    if (!drag.value || previewOrder.value.size === 0) return undefined
    const rest = others()
    const slot = drag.value.slot
    return rest[slot] ? { id: rest[slot].id, side: 'before' } : { id: rest.at(-1)?.id, side: 'after' }
  })

  /** Chips slide from where they are seen to where the change puts them. */
  function changeOrder(
    strip: HTMLElement | undefined,
    focus: { draggedId: string; place: number },
    change: () => void,
  ): void {
    const before = strip && motion.note(strip)
    motion.cancel()
    const begun = (revision += 1)
    isMoving.value = true
    change()
    void nextTick(() => {
      if (begun !== revision) return
      if (strip && before) motion.play(strip, before, focus)
      isMoving.value = false
    })
  }

  function preview(of: Drag, slot: number): void {
    changeOrder(of.strip, { draggedId: of.id, place: slot }, () => {
      of.slot = slot
      previewOrder.value = new Map(
        moveItemToIndexById(chatAttachments.value, of.id, slot).map(({ id }, place) => [id, place]),
      )
    })
  }

  function followPointer(of: Drag): void {
    cancelAnimationFrame(of.frame)
    of.frame = 0
    if (!of.pointer) return
    const { left, top } = of.strip.getBoundingClientRect()
    const point = { x: of.pointer.x - left + of.strip.scrollLeft, y: of.pointer.y - top + of.strip.scrollTop }
    const { insertionIndex } = resolveAttachmentInsertionSlot(collectDropLayout(of.strip), point, {
      sourceId: of.id,
      previousInsertionIndex: of.slot,
      hysteresis: CHAT_ATTACHMENT_SLOT_HYSTERESIS_PX,
    })
    if (insertionIndex >= 0 && insertionIndex !== of.slot) preview(of, insertionIndex)
  }

  function clearPreview(of: Drag): void {
    cancelAnimationFrame(of.frame)
    of.frame = 0
    delete of.pointer
    if (previewOrder.value.size === 0) return
    changeOrder(of.strip, { draggedId: of.id, place: of.sourceIndex }, () => {
      of.slot = of.sourceIndex
      previewOrder.value = NO_PREVIEW
    })
  }

  function endDrag({ slidesBack = true } = {}): void {
    const of = drag.value
    if (!of) return
    cancelAnimationFrame(of.frame)
    const isShifted = slidesBack && previewOrder.value.size > 0
    changeOrder(isShifted ? of.strip : undefined, { draggedId: of.id, place: of.sourceIndex }, () => {
      drag.value = undefined
      previewOrder.value = NO_PREVIEW
    })
  }
  onScopeDispose(() => endDrag({ slidesBack: false }))

  function announceChatAttachmentPosition(id: string): void {
    const place = chatAttachments.value.findIndex((attachment) => attachment.id === id)
    const attachment = chatAttachments.value[place]
    if (!attachment) return
    say(`${resolveChatAttachmentSortLabel(attachment)}已移至第 ${place + 1} 项，共 ${chatAttachments.value.length} 项`)
  }

  return {
    draggedId: computed(() => drag.value?.id ?? ''),
    mark,
    previewOrder,
    isMoving,

    handleChatAttachmentDragStart(event: DragEvent, { id }: ChatAttachment, sourceIndex: number): void {
      const chip = (event.currentTarget as HTMLElement).closest<HTMLElement>('.chat-attachment-item')
      const strip = chip?.closest<HTMLElement>('.chat-attachments')
      if (!canSort.value || !strip || !chip) return event.preventDefault()
      motion.cancel()
      revision += 1
      if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer?.setData('text/plain', id)
      setDragImage(event, chip)
      drag.value = { id, agentId: activeAgentId.value, sourceIndex, strip, slot: sourceIndex, frame: 0 }
    },
    /** Also for entering: a chip that is let go at the very moment it comes over another one would else be refused. */
    handleChatAttachmentDragOver(event: DragEvent): void {
      const of = drag.value
      if (!of) return
      event.preventDefault()
      event.stopPropagation()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
      of.pointer = { x: event.clientX, y: event.clientY }
      of.frame ||= requestAnimationFrame(() => followPointer(of))
    },
    handleChatAttachmentDragLeave({ relatedTarget, clientX, clientY }: DragEvent): void {
      const of = drag.value
      if (!of || (relatedTarget instanceof Node && of.strip.contains(relatedTarget))) return
      const { left, right, top, bottom } = of.strip.getBoundingClientRect()
      const isOver = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
      if (!isOver) clearPreview(of)
    },
    handleChatAttachmentContainerDrop(event: DragEvent): void {
      const of = drag.value
      if (!of) return
      event.preventDefault()
      event.stopPropagation()
      of.pointer = { x: event.clientX, y: event.clientY }
      followPointer(of)
      if (of.slot === of.sourceIndex) return endDrag()
      moveChatAttachmentToIndex(of.id, of.slot, { agentId: of.agentId })
      announceChatAttachmentPosition(of.id)
      endDrag({ slidesBack: false })
    },
    handleChatAttachmentDragEnd: () => endDrag(),

    handleChatAttachmentSortKeydown(event: KeyboardEvent, { id }: ChatAttachment): void {
      const list = chatAttachments.value
      const from = list.findIndex((attachment) => attachment.id === id)
      const to =
        {
          ArrowLeft: from - 1,
          ArrowUp: from - 1,
          ArrowRight: from + 1,
          ArrowDown: from + 1,
          Home: 0,
          End: list.length - 1,
        }[event.key] ?? -1
      const target = list[to]
      if (!canSort.value || from < 0 || !target || to === from) return
      event.preventDefault()
      event.stopPropagation()
      moveChatAttachmentToTarget(id, target.id, { agentId: activeAgentId.value })
      announceChatAttachmentPosition(id)
      // A handle that moves in the document loses the focus, and the next key would go nowhere.
      const handle = event.currentTarget as HTMLElement
      void nextTick(() => {
        handle.focus({ preventScroll: true })
        showChip(handle)
      })
    },
  }
}
