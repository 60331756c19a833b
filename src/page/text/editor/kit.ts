import type { Extensions } from '@tiptap/core'
import Placeholder from '@tiptap/extension-placeholder'
import { TableKit } from '@tiptap/extension-table'
import TextAlign from '@tiptap/extension-text-align'
import { Color, FontSize, TextStyle } from '@tiptap/extension-text-style'
import StarterKit from '@tiptap/starter-kit'
import { AddressEnds } from './addressEnds.ts'
import { ResizableImage } from './resizableImage.ts'

/** What a description may hold: as much as `normalizeRichTextHtml` lets through. */
export const buildExtensions = (readPlaceholder: () => string): Extensions => [
  StarterKit.configure({
    heading: { levels: [1, 2, 3, 4] },
    // Links are opened by the editor: the kit's way would lead past the check of foreign addresses.
    link: {
      openOnClick: false,
      autolink: true,
      defaultProtocol: 'https',
      HTMLAttributes: { target: '_blank', rel: 'noopener noreferrer' },
    },
  }),
  AddressEnds,
  TextStyle,
  Color,
  FontSize,
  TextAlign.configure({ types: ['heading', 'paragraph'], alignments: ['left', 'center', 'right', 'justify'] }),
  TableKit.configure({ table: { resizable: false } }),
  Placeholder.configure({ placeholder: readPlaceholder }),
  ResizableImage,
]
