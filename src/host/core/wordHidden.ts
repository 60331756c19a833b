/** What stands in a Word document, and on none of its pages. */
import { findElement, isElement, isEmptyRun, isOn, listNearest, type XmlElement, type XmlTree } from './wordXml.ts'

const FIELD_PARTS = new Set(['w:rPr', 'w:fldChar', 'w:instrText'])

/** Hidden answers of an exam, and what a field only reckons with: `IF «性别» = "男" "先生" "女士"`. `fields` are the open ones. */
export function dropUnseen(parent: XmlTree | XmlElement, fields: string[] = []): void {
  const isRun = 'name' in parent && parent.name === 'w:r'
  const isHidden = isRun && isOn(findElement(parent, 'w:rPr', 'w:vanish'))
  parent.children = parent.children.filter((node) => {
    if (!isElement(node)) return true
    if (node.name === 'w:fldChar') {
      const state = node.attribs['w:fldCharType'] ?? ''
      if (state !== 'begin') fields.pop()
      if (state !== 'end') fields.push(state)
    }
    const isUnseen = isRun && !FIELD_PARTS.has(node.name) && (isHidden || fields.includes('begin'))
    if (isUnseen) return false
    // A field that never ends must not cost more than its paragraph.
    dropUnseen(node, node.name === 'w:p' ? [] : fields)
    const isHiddenParagraph = node.name === 'w:p' && isOn(findElement(node, 'w:pPr', 'w:rPr', 'w:vanish'))
    return !isHiddenParagraph || ['w:r', 'm:r'].some((kind) => !listNearest(node, kind).every(isEmptyRun))
  })
}
