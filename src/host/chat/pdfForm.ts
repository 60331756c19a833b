import type { PdfTextItem } from './documentText.ts'

/** What people filled into a PDF lies over its pages, and is no part of their text. */

export interface PlacedText extends PdfTextItem {
  /** Its last two numbers are the place where it begins. */
  transform?: readonly number[]
}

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

/** The page as people see it, which may have been turned: to the right, and down. */
const place = ([a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]: readonly number[], x: number, y: number) => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
})

/** Puts each entry behind the words to its left, else behind all others. */
export function writeOutForm(
  items: readonly PlacedText[],
  annotations: readonly Annotation[],
  view: readonly number[],
): PlacedText[] {
  const starts = items.map(({ str, transform }) =>
    str?.trim() && transform ? place(view, transform[4]!, transform[5]!) : undefined,
  )
  const entries = annotations
    .flatMap((annotation) => {
      const text = readEntry(annotation)
      if (!text || !annotation.rect) return []
      const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = annotation.rect
      const [one, other] = [place(view, x1, y1), place(view, x2, y2)]
      return {
        text,
        left: Math.min(one.x, other.x),
        top: Math.min(one.y, other.y),
        bottom: Math.max(one.y, other.y),
      }
    })
    .toSorted((one, other) => one.top - other.top || one.left - other.left)
  const behind = new Map<number, string[]>()
  for (const { text, left, top, bottom } of entries) {
    let nearest = items.length
    for (const [index, start] of starts.entries()) {
      const isBeside = start && start.x <= left && start.y >= top && start.y <= bottom + 2
      if (isBeside && (nearest === items.length || start.x > starts[nearest]!.x)) nearest = index
    }
    behind.set(nearest, [...(behind.get(nearest) ?? []), text])
  }
  const last = behind.get(items.length)
  return [
    ...items.map((item, index) => {
      const filled = behind.get(index)
      return filled ? { ...item, str: [item.str?.trimEnd(), ...filled].join(' ') } : item
    }),
    ...(last
      ? [
          { str: '', hasEOL: true },
          { str: last.join('\n'), hasEOL: true },
        ]
      : []),
  ]
}
