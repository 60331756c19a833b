import type { PdfTextItem } from './pdfGaps.ts'

/** What people filled into a PDF lies over its pages, and is no part of their text. */

/** As the PDF reader tells them; of each kind only some are there. */
interface Annotation {
  subtype?: string
  rect?: readonly number[]
  annotationFlags?: number
  fieldValue?: unknown
  checkBox?: boolean
  radioButton?: boolean
  exportValue?: string
  buttonValue?: string
  contentsObj?: { str?: string }
}

const HIDDEN = 2
/** Words may stand a little lower than the field beside them. */
const BASELINE = 2

function readEntry(annotation: Annotation): string {
  const { subtype, annotationFlags = 0, fieldValue, checkBox, radioButton, exportValue, buttonValue } = annotation
  if (annotationFlags & HIDDEN) return ''
  // Words that were typed onto a page without fields.
  if (subtype === 'FreeText') return annotation.contentsObj?.str?.trim() ?? ''
  if (subtype !== 'Widget') return ''
  if (checkBox) return fieldValue === exportValue ? '☒' : '☐'
  if (radioButton) return fieldValue === buttonValue ? '☒' : '☐'
  return [fieldValue]
    .flat()
    .filter((value) => typeof value === 'string')
    .join('、')
    .trim()
}

/** Along the lines of a page, whose words may stand sideways, and down from line to line. */
const placeAlong =
  ([right = 1, up = 0]: readonly number[]) =>
  (x: number, y: number) => ({
    along: (x * right + y * up) / Math.hypot(right, up),
    down: (x * up - y * right) / Math.hypot(right, up),
  })

/** Puts each entry behind the words to its left, else behind those above it. */
export function writeOutForm(items: readonly PdfTextItem[], annotations: readonly Annotation[]): PdfTextItem[] {
  const words = items.flatMap(({ str, transform }, index) => (str?.trim() && transform ? [{ index, transform }] : []))
  const place = placeAlong(words[0]?.transform ?? [])
  const starts = words.map(({ index, transform }) => ({ index, ...place(transform[4]!, transform[5]!) }))
  const entries = annotations
    .flatMap((annotation) => {
      const text = readEntry(annotation)
      const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = annotation.rect ?? []
      const [one, other] = [place(x1, y1), place(x2, y2)]
      const left = Math.min(one.along, other.along)
      return text ? [{ text, left, top: Math.min(one.down, other.down), bottom: Math.max(one.down, other.down) }] : []
    })
    .toSorted((one, other) => one.top - other.top || one.left - other.left)
  const behind = new Map<number, string[]>()
  for (const { text, left, top, bottom } of entries) {
    const beside = starts.filter(({ along, down }) => along <= left && down >= top && down <= bottom + BASELINE)
    const above = starts.filter(({ down }) => down < top)
    const nearest =
      beside.toSorted((one, other) => other.along - one.along)[0] ??
      above.toSorted((one, other) => other.down - one.down || one.along - other.along)[0]
    const index = nearest?.index ?? items.length
    behind.set(index, [...(behind.get(index) ?? []), text])
  }
  return [...items, { str: '' }].map((item, index) => {
    const filled = behind.get(index)
    return filled ? { ...item, str: [item.str?.trimEnd(), ...filled].join(' ') } : item
  })
}
