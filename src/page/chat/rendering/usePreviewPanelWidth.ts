/** How wide the panel beside the conversation is: as its user dragged it, else as the style sheet says. */
import { computed, nextTick, reactive, ref, shallowRef } from 'vue'

const CHAT_CONTENT_MIN_WIDTH = 420
const PREVIEW_PANEL_MIN_WIDTH = 320
const CONTENT_PANEL_MIN_WIDTH = 680
/** Here the open panel covers the chat, and nobody drags it. */
const NARROW_WINDOW = 1180
const CONTENT_SHARE = 0.56

const isNarrow = () => innerWidth <= NARROW_WINDOW

export function clampPanelWidth(width: number, total: number, wanted: number): number {
  const room = total > 0 ? total - CHAT_CONTENT_MIN_WIDTH : Infinity
  const least = Math.max(PREVIEW_PANEL_MIN_WIDTH, Math.min(wanted, room))
  return Math.round(Math.min(Math.max(width, least), Math.max(least, room)))
}

export interface PanelElements {
  layout: HTMLElement
  panel: HTMLElement
}

export function usePreviewPanelWidth({ isDocumentOpen }: { isDocumentOpen: () => boolean }) {
  const elements = shallowRef<PanelElements>()
  const contentBrowserVisible = ref(false)
  /** From the first time it was shown. */
  const contentBrowserMounted = ref(false)
  const previewPanelResizing = ref(false)
  /** 0: the style sheet decides. */
  const previewPanelWidth = ref(0)
  const previewActualWidth = ref(0)
  /** Two arrangements, with and without the files of the agent, each with a width of its own. */
  const remembered = { content: 0, document: 0 }
  const arrangement = () => (contentBrowserVisible.value ? 'content' : 'document')
  const workspacePanelOpen = computed(() => isDocumentOpen() || contentBrowserVisible.value)
  let drag: { pointerId: number; startX: number; startWidth: number; listening: AbortController } | undefined

  const readLayoutWidth = () => elements.value?.layout.getBoundingClientRect().width ?? 0
  const readPanelWidth = () => elements.value?.panel.getBoundingClientRect().width ?? 0
  const clamp = (width: number) =>
    clampPanelWidth(
      width,
      readLayoutWidth(),
      contentBrowserVisible.value && workspacePanelOpen.value ? CONTENT_PANEL_MIN_WIDTH : PREVIEW_PANEL_MIN_WIDTH,
    )
  function rememberWidth(): void {
    if (previewPanelWidth.value > 0) remembered[arrangement()] = previewPanelWidth.value
  }
  function applyContentWidth(): void {
    if (!contentBrowserVisible.value || isNarrow()) previewPanelWidth.value = 0
    else
      previewPanelWidth.value = clamp(
        remembered.content || CONTENT_SHARE * readLayoutWidth() || CONTENT_PANEL_MIN_WIDTH,
      )
  }
  function stopResize(): void {
    drag?.listening.abort()
    drag = undefined
    previewPanelResizing.value = false
    document.body.classList.remove('workspace-preview-resizing-body')
  }

  return reactive({
    elements,
    contentBrowserVisible,
    contentBrowserMounted,
    previewPanelResizing,
    previewPanelWidth,
    workspacePanelOpen,
    workspaceLayoutStyle: computed(() =>
      workspacePanelOpen.value && previewPanelWidth.value > 0
        ? { gridTemplateColumns: `0px minmax(0, 1fr) ${previewPanelWidth.value}px` }
        : undefined,
    ),
    previewResizerStyle: computed(() => {
      const width = Math.round(previewPanelWidth.value || previewActualWidth.value)
      return width > 0 ? { right: `${width}px` } : { display: 'none' }
    }),

    /** The agent's files come into the panel, with the document that is shown or without one. */
    async showContentBrowser(): Promise<void> {
      if (!contentBrowserVisible.value) rememberWidth()
      contentBrowserMounted.value = true
      contentBrowserVisible.value = true
      await nextTick()
      applyContentWidth()
    },
    /** A file was chosen there, the first one. */
    expandContentBrowserForPreview: applyContentWidth,
    /** A document that a message names needs no files beside it. */
    showPreviewOnlyPanel(): void {
      if (contentBrowserVisible.value) rememberWidth()
      contentBrowserVisible.value = false
      previewPanelWidth.value = isNarrow() || remembered.document === 0 ? 0 : clamp(remembered.document)
    },
    hide(): void {
      rememberWidth()
      contentBrowserVisible.value = false
      stopResize()
      previewPanelWidth.value = 0
    },

    /** Whenever the panel has another size: also in each frame in which the columns move. */
    measurePreviewActualWidth(): void {
      previewActualWidth.value = readPanelWidth() || previewActualWidth.value
    },

    startResize(event: PointerEvent): void {
      if (event.button !== 0 || !workspacePanelOpen.value || isNarrow()) return
      stopResize()
      previewPanelWidth.value = clamp(
        previewPanelWidth.value || readPanelWidth() || previewActualWidth.value || PREVIEW_PANEL_MIN_WIDTH,
      )
      const listening = new AbortController()
      const { pointerId, clientX: startX } = event
      const { signal } = listening
      const current = (drag = { pointerId, startX, startWidth: previewPanelWidth.value, listening })
      previewPanelResizing.value = true
      document.body.classList.add('workspace-preview-resizing-body')
      addEventListener(
        'pointermove',
        (move) => {
          if (move.pointerId === pointerId) previewPanelWidth.value = clamp(current.startWidth + startX - move.clientX)
        },
        { signal },
      )
      const end = (up: PointerEvent) => {
        if (up.pointerId !== pointerId) return
        rememberWidth()
        stopResize()
      }
      addEventListener('pointerup', end, { signal })
      addEventListener('pointercancel', end, { signal })
    },
    stopResize,
    /** Back to what the style sheet says. */
    resetWidth(): void {
      remembered[arrangement()] = 0
      previewPanelWidth.value = 0
    },
    /** The keyboard's way to drag. */
    nudge(pixels: number): void {
      if (!workspacePanelOpen.value || isNarrow()) return
      previewPanelWidth.value = clamp((previewPanelWidth.value || readPanelWidth()) + pixels)
      rememberWidth()
    },
    followWindow(): void {
      if (!workspacePanelOpen.value) return
      if (isNarrow()) {
        rememberWidth()
        previewPanelWidth.value = 0
        return
      }
      const width = previewPanelWidth.value || remembered[arrangement()]
      if (width > 0) previewPanelWidth.value = clamp(width)
    },
  })
}
