/** Where a dragged chip would land in a strip that wraps into rows. Pure, so the strip keeps the previous slot and passes it back. */
import { readNumber, readText } from '#shared/values.ts'

export interface LayoutItem {
  id: string
  left: number
  top: number
  width: number
  height: number
}

interface Box extends LayoutItem {
  right: number
  bottom: number
  centerX: number
  centerY: number
  inputIndex: number
}
interface Row {
  items: Box[]
  top: number
  bottom: number
  centerY: number
}

export interface SlotOptions {
  sourceId: string
  previousInsertionIndex?: number
  hysteresis?: number
}

/** `insertionIndex` counts the chips without the dragged one; -1 when there is no slot. */
export interface InsertionSlot {
  insertionIndex: number
  anchorId: string
  side: 'before' | 'after' | ''
}

const NO_SLOT: InsertionSlot = { insertionIndex: -1, anchorId: '', side: '' }
const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const clamp = (value: number, most: number) => Math.min(Math.max(Math.trunc(value), 0), most)
const findById = (items: readonly { id: string }[], id: string) =>
  items.findIndex((item) => item.id.trim() === id.trim())

// ---- moving

/** The source takes the target's place: a move forward puts it behind the target, a move back before it. */
export function moveItemToTargetById<Item extends { id: string }>(
  items: readonly Item[],
  sourceId: string,
  targetId: string,
): Item[] {
  const [from, to] = [findById(items, sourceId), findById(items, targetId)]
  return sourceId.trim() && targetId.trim() && from >= 0 && to >= 0
    ? moveItemToIndexById(items, sourceId, to)
    : [...items]
}

/** The index counts the places among the other items. */
export function moveItemToIndexById<Item extends { id: string }>(
  items: readonly Item[],
  sourceId: string,
  index: number,
): Item[] {
  const from = sourceId.trim() ? findById(items, sourceId) : -1
  if (from < 0 || !Number.isFinite(index)) return [...items]
  const moved = items.toSpliced(from, 1)
  return moved.toSpliced(clamp(index, moved.length), 0, items[from]!)
}

// ---- rows

function normalizeAttachmentLayoutItem(item: Partial<LayoutItem>, inputIndex: number): Box | undefined {
  const id = readText(item.id)
  const { left, top, width, height } = item
  if (!id || ![left, top, width, height].every(isFiniteNumber) || readNumber(width) <= 0 || readNumber(height) <= 0)
    return undefined
  const box = { id, left, top, width, height } as LayoutItem
  return {
    ...box,
    right: box.left + box.width,
    bottom: box.top + box.height,
    centerX: box.left + box.width / 2,
    centerY: box.top + box.height / 2,
    inputIndex,
  }
}

function groupAttachmentLayoutRows(items: readonly Box[]): Row[] {
  const rows: Row[] = []
  for (const item of items.toSorted((a, b) => a.top - b.top || a.left - b.left || a.inputIndex - b.inputIndex)) {
    const row = rows.at(-1)
    const tolerance = row ? Math.max(4, 0.35 * Math.min(item.height, row.bottom - row.top)) : 0
    if (!row || Math.abs(item.centerY - row.centerY) > tolerance) {
      rows.push({ items: [item], top: item.top, bottom: item.bottom, centerY: item.centerY })
      continue
    }
    row.items.push(item)
    row.top = Math.min(row.top, item.top)
    row.bottom = Math.max(row.bottom, item.bottom)
    row.centerY = (row.top + row.bottom) / 2
  }
  for (const row of rows) row.items.sort((a, b) => a.left - b.left || a.inputIndex - b.inputIndex)
  return rows
}

// ---- the slot

function buildAttachmentInsertionResult(candidates: readonly Box[], index: number): InsertionSlot {
  if (candidates.length === 0 || index < 0) return NO_SLOT
  const insertionIndex = clamp(index, candidates.length)
  const anchor = candidates[insertionIndex]
  return { insertionIndex, anchorId: (anchor ?? candidates.at(-1)!).id, side: anchor ? 'before' : 'after' }
}

const isInside = (box: Box, { x, y }: { x: number; y: number }, margin: number) =>
  x >= box.left - margin && x <= box.right + margin && y >= box.top - margin && y <= box.bottom + margin

/** The hysteresis keeps the slot from flickering while the pointer trembles at the middle of a chip. */
export function resolveAttachmentInsertionSlot(
  items: readonly Partial<LayoutItem>[],
  pointer: { x: number; y: number },
  options: SlotOptions,
): InsertionSlot {
  const boxes = items.flatMap((item, index) => normalizeAttachmentLayoutItem(item, index) ?? [])
  const sourceId = options.sourceId.trim()
  if (!sourceId || !isFiniteNumber(pointer.x) || !isFiniteNumber(pointer.y)) return NO_SLOT

  const rows = groupAttachmentLayoutRows(boxes)
  const withoutSource = (row: Row) => row.items.filter(({ id }) => id !== sourceId)
  const candidates = rows.flatMap(withoutSource)
  if (candidates.length === 0) return NO_SLOT

  const previous = isFiniteNumber(options.previousInsertionIndex)
    ? clamp(options.previousInsertionIndex, candidates.length)
    : undefined
  const hysteresis = isFiniteNumber(options.hysteresis) ? Math.max(0, options.hysteresis) : 0
  const source = boxes.find(({ id }) => id === sourceId)
  if (source && previous !== undefined && isInside(source, pointer, hysteresis))
    return buildAttachmentInsertionResult(candidates, previous)

  const chosen = rows.findIndex(
    (row, index) => index === rows.length - 1 || pointer.y < (row.centerY + rows[index + 1]!.centerY) / 2,
  )
  const inRow = withoutSource(rows[chosen]!)
  if (inRow.length === 0 && previous !== undefined) return buildAttachmentInsertionResult(candidates, previous)

  const before = rows.slice(0, chosen).flatMap(withoutSource).length
  const behind = inRow.findIndex(({ centerX }) => centerX > pointer.x)
  const slot = before + (behind < 0 ? inRow.length : behind)
  if (previous !== undefined && Math.abs(slot - previous) === 1) {
    const isForward = slot > previous
    const boundary = candidates[isForward ? previous : slot]!
    const hasPassed = isForward
      ? pointer.x >= boundary.centerX + hysteresis
      : pointer.x <= boundary.centerX - hysteresis
    if (inRow.includes(boundary) && !hasPassed) return buildAttachmentInsertionResult(candidates, previous)
  }
  return buildAttachmentInsertionResult(candidates, slot)
}
