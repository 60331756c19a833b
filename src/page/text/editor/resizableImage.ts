import { ResizableNodeView } from '@tiptap/core'
import type { ResizableNodeViewDirection } from '@tiptap/core'
import Image from '@tiptap/extension-image'
import type { Node as DocumentNode } from '@tiptap/pm/model'
import { normalizeContentAlign, normalizeImageDimension, sanitizeImageSrc } from '../richText.ts'

const HANDLES: ResizableNodeViewDirection[] = [
  'top-left',
  'top',
  'top-right',
  'right',
  'bottom-right',
  'bottom',
  'bottom-left',
  'left',
]
const SMALLEST = { width: 80, height: 48 }
/** So near to the text's own width, the user means all of it. */
const SNAP = 2

/** What a dragged width becomes: undefined is the whole width of the text, whatever that will be on other screens. */
export function clampImageWidth(proposed: number, available: number): number | undefined {
  const most = Math.max(SMALLEST.width, Math.floor(available))
  return proposed >= most - SNAP ? undefined : Math.round(Math.max(SMALLEST.width, proposed))
}

const readWidth = (value: unknown) => Number(normalizeImageDimension(String(value ?? ''))) || null
const readAlign = (value: unknown) => normalizeContentAlign(String(value ?? '')) || 'left'

/** Draws what the document says. Heights are never stored, so pictures keep their shape. */
function dress(image: HTMLImageElement, frame: HTMLElement | undefined, { attrs }: DocumentNode): void {
  const source = sanitizeImageSrc(attrs.src)
  if (source && image.src !== source) image.src = source
  image.alt = String(attrs.alt ?? '').trim()
  image.title = String(attrs.title ?? '').trim()
  const width = readWidth(attrs.width)
  image.style.width = width ? `${width}px` : '100%'
  image.style.height = 'auto'
  if (frame) frame.dataset.align = readAlign(attrs.align)
}

/** A picture between the paragraphs, with a side to stand on and a width that is dragged. */
export const ResizableImage = Image.extend({
  addAttributes() {
    return {
      src: { default: null },
      alt: { default: null },
      title: { default: null },
      width: { default: null, parseHTML: (element) => readWidth(element.getAttribute('width')) },
      align: {
        default: 'left',
        parseHTML: (element) => readAlign(element.dataset.align || element.getAttribute('align')),
        renderHTML: ({ align }) => ({ 'data-align': readAlign(align) }),
      },
    }
  },

  parseHTML() {
    // What the finished text could not keep (a file of this machine, inline data) does not come in either.
    return [{ tag: 'img[src]', getAttrs: (element) => (sanitizeImageSrc(element.getAttribute('src')) ? null : false) }]
  },

  addNodeView() {
    return ({ node, getPos, editor }) => {
      const image = document.createElement('img')
      const clamp = (width: number) => clampImageWidth(width || image.offsetWidth, availableWidth(image))
      const view = new ResizableNodeView({
        element: image,
        node,
        editor,
        getPos,
        onResize(width) {
          const clamped = clamp(width)
          image.style.width = clamped ? `${clamped}px` : '100%'
          image.style.height = 'auto'
        },
        onCommit(width) {
          const at = getPos()
          if (at !== undefined)
            editor
              .chain()
              .setNodeSelection(at)
              .updateAttributes('image', { width: clamp(width) ?? null })
              .run()
        },
        onUpdate(next) {
          dress(image, view.container, next)
          return true
        },
        options: { directions: HANDLES, min: SMALLEST, preserveAspectRatio: true },
      })
      dress(image, view.container, node)

      // Until its shape is known it would be a line that cannot be hit. A broken one has to show, or nobody could remove it.
      const show = () => view.container.classList.remove('is-coming')
      view.container.classList.toggle('is-coming', !image.complete)
      image.addEventListener('load', show)
      image.addEventListener('error', show)
      return view
    }
  },
})

function availableWidth(image: HTMLElement): number {
  const content = image.closest<HTMLElement>('.ProseMirror')
  if (!content) return 0
  const { paddingLeft, paddingRight } = getComputedStyle(content)
  return content.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight)
}
