/** What stands in a Word document, and on none of its pages. */
import type { SettingReader } from './wordStyles.ts'
import { findElement, isElement, isEmptyRun, isOn, listNearest, type XmlElement, type XmlTree } from './wordXml.ts'

const FIELD_PARTS = new Set(['w:rPr', 'w:fldChar', 'w:instrText'])
const YES = /^(?:1|true|on)$/

/**
 * Hidden answers of an exam, and what a field only reckons with: `IF «性别» = "男" "先生" "女士"`. Where a form was copied from a web
 * page, "窗体顶端" is hidden by its style. `fields` are the open ones.
 */
export function dropUnseen(
  parent: XmlTree | XmlElement,
  read: SettingReader,
  hasHiddenStyle = false,
  fields: string[] = [],
): void {
  const run = 'name' in parent && parent.name === 'w:r' ? parent : undefined
  const own = run && read(run, 'w:rPr', 'w:vanish')
  const isHidden = run && (own ? YES.test(own) : hasHiddenStyle)
  parent.children = parent.children.filter((node) => {
    if (!isElement(node)) return true
    if (node.name === 'w:fldChar') {
      const state = node.attribs['w:fldCharType'] ?? ''
      if (state !== 'begin') fields.pop()
      if (state !== 'end') fields.push(state)
    }
    const isUnseen = run && !FIELD_PARTS.has(node.name) && (isHidden || fields.includes('begin'))
    if (isUnseen) return false
    if (node.name !== 'w:p') {
      dropUnseen(node, read, hasHiddenStyle, fields)
      return true
    }
    const isStyled = YES.test(read(node, 'w:rPr', 'w:vanish') ?? '')
    // A field that never ends must not cost more than its paragraph.
    dropUnseen(node, read, isStyled)
    const mark = findElement(node, 'w:pPr', 'w:rPr', 'w:vanish')
    const isHiddenParagraph = mark ? isOn(mark) : isStyled
    return !isHiddenParagraph || ['w:r', 'm:r'].some((kind) => !listNearest(node, kind).every(isEmptyRun))
  })
}
