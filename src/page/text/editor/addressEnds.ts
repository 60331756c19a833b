import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { linkifyChatTextSegments } from '../markdown.ts'

/**
 * The kit takes all that is written up to the next blank for the address, and in Chinese the sentence goes on right behind it.
 * A link that somebody gave to words of their own stays as it is.
 */
export const AddressEnds = Extension.create({
  name: 'addressEnds',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, _before, { doc, tr }) {
        if (!transactions.some(({ docChanged }) => docChanged)) return null
        doc.descendants(({ text = '', marks }, at) => {
          const link = marks.find(({ type }) => type.name === 'link')
          const href = String(link?.attrs.href ?? '')
          if (!link || !text || !href.endsWith(text)) return
          const [address] = linkifyChatTextSegments(text)
          const rest = text.length - address!.text.length
          if (address!.type !== 'link' || rest === 0) return
          const end = at + address!.text.length
          tr.removeMark(end, end + rest, link)
          tr.addMark(at, end, link.type.create({ ...link.attrs, href: href.slice(0, -rest) }))
        })
        return tr.steps.length ? tr : null
      },
    }),
  ],
})
