import { describe, expect, it } from 'vitest'
import { moveItemToIndexById, moveItemToTargetById, resolveAttachmentInsertionSlot } from './dragLayout.ts'

const list = ['A', 'B', 'C'].map((id) => ({ id }))
const read = (items: readonly { id: string }[]) => items.map(({ id }) => id).join('')

it.each([
  ['A', 'C', 'BCA'],
  ['C', 'A', 'CAB'],
  ['B', 'B', 'ABC'],
  ['A', 'X', 'ABC'],
  ['', 'C', 'ABC'],
])('%s moves onto %s: %s', (source, target, result) => {
  expect(read(moveItemToTargetById(list, source, target))).toBe(result)
})
it.each([
  ['B', 0, 'BAC'],
  ['B', 9, 'ACB'],
  ['B', -3, 'BAC'],
  ['B', 1.7, 'ABC'],
  ['A', Number.NaN, 'ABC'],
  ['X', 0, 'ABC'],
])('%s moves to %d: %s', (source, index, result) => {
  expect(read(moveItemToIndexById(list, source, index))).toBe(result)
})

describe('the slot under the pointer', () => {
  /** Chips of 100 × 40, 10 apart: centres at 50, 160, 270 and 380. */
  const chip = (id: string, column: number, top = 0, height = 40) => ({
    id,
    left: column * 110,
    top,
    width: 100,
    height,
  })
  const row = [chip('A', 0), chip('B', 1), chip('C', 2), chip('D', 3)]
  const at = (
    x: number,
    y: number,
    options: Partial<Parameters<typeof resolveAttachmentInsertionSlot>[2]> = {},
    items = row,
  ) => {
    const { insertionIndex, anchorId, side } = resolveAttachmentInsertionSlot(
      items,
      { x, y },
      { sourceId: 'D', hysteresis: 6, ...options },
    )
    return `${insertionIndex} ${side} ${anchorId}`.trim()
  }

  it('stands before the first chip whose middle lies right of the pointer', () => {
    expect([at(40, 20), at(170, 20), at(700, 20)]).toEqual(['0 before A', '2 before C', '3 after C'])
  })
  it('waits until the pointer has clearly passed a neighbour, but not for a leap', () => {
    const was = { previousInsertionIndex: 1 }
    expect([at(165, 20, was), at(166, 20, was), at(45, 20, was), at(44, 20, was), at(280, 20, was)]).toEqual([
      '1 before B',
      '2 before C',
      '1 before B',
      '0 before A',
      '3 after C',
    ])
    expect(at(324, 20, was)).toBe('1 before B') // the dragged chip's own box, and 6 px around it
  })
  it('chooses the row by the middle between two rows', () => {
    const rows = [chip('A', 0), chip('B', 1), chip('C', 0, 52), chip('D', 1, 52)]
    expect([at(0, 45, {}, rows), at(0, 47, {}, rows)]).toEqual(['0 before A', '2 before C'])
    // A row that holds only the dragged chip keeps what was.
    expect(at(0, 80, { previousInsertionIndex: 1 }, [chip('A', 0), chip('B', 1), chip('D', 1, 52)])).toBe('1 before B')
  })
  it('takes chips of different heights for one row while their middles are near', () => {
    const withLow = (top: number) => at(40, 60, {}, [chip('A', 0), chip('B', 1, top, 20), chip('D', 3)])
    expect([withLow(17), withLow(18)]).toEqual(['0 before A', '1 before B'])
  })
  it('is nowhere without another chip, a source or a pointer', () => {
    expect([
      at(0, 0, {}, [chip('D', 0)]),
      at(0, 0, { sourceId: ' ' }),
      at(Number.NaN, 0),
      at(0, 0, {}, [{ ...chip('A', 0), width: 0 }]),
    ]).toEqual(['-1', '-1', '-1', '-1'])
  })
})
