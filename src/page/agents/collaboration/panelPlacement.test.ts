import { expect, it } from 'vitest'
import {
  clampCollaborationPanelPosition,
  resolveCollaborationPanelAvailableSize,
  resolveCollaborationPanelDefaultPosition,
  resolveCollaborationPanelRoom,
} from './panelPlacement.ts'
import { artifactMeta, formatBytes, shortTaskId, splitLongText } from './panelTexts.ts'

it('the panel stays inside the conversation', () => {
  const box = { left: 100, top: 50, right: 900, bottom: 650 }
  const size = { width: 382, height: 300 }
  expect(resolveCollaborationPanelAvailableSize(box)).toEqual({ maxWidth: 776, maxHeight: 576 })
  expect(resolveCollaborationPanelDefaultPosition(box, size)).toEqual({ left: 506, top: 62 })
  expect(clampCollaborationPanelPosition({ left: -1000, top: 5000 }, box, size)).toEqual({ left: 112, top: 338 })
  expect(resolveCollaborationPanelDefaultPosition({ left: 0, top: 0, right: 300, bottom: 10 }, size)).toEqual({
    left: 12,
    top: 12,
  })
})

it('the panel leaves the question free: it ends above it, or begins below it', () => {
  const box = { left: 100, top: 50, right: 900, bottom: 650 }
  const room = (top: number, right = 880) => {
    const { top: start, bottom } = resolveCollaborationPanelRoom(box, { left: 700, top, right, bottom: top + 46 }, 382)
    return [start, bottom]
  }
  expect([room(400), room(258), room(257), room(100), room(20), room(0), room(700), room(100, 400)]).toEqual([
    [50, 400],
    [50, 258],
    [303, 650],
    [146, 650],
    [66, 650],
    [50, 650],
    [50, 650],
    [50, 650],
  ])
})

it('says sizes and ids shortly', () => {
  expect([1023, 1024, 10_239, 10_240, 1_048_575, 1_048_576, 10_485_760, 0, Number.NaN].map(formatBytes)).toEqual([
    '1023 B',
    '1.0 KB',
    '10.0 KB',
    '10 KB',
    '1024 KB',
    '1.0 MB',
    '10 MB',
    '',
    '',
  ])
  expect([shortTaskId('1234567890123456'), shortTaskId('12345678901234567'), shortTaskId(' ')]).toEqual([
    '1234567890123456',
    '12345678…234567',
    '—',
  ])
  expect(artifactMeta({ id: 'a' })).toBe('任务产物')
})

it.each(['一行字，写得很长。\n', '没有换行😀'])('parts of a long text stay as they are while it grows', (line) => {
  const [before, after] = [splitLongText(line.repeat(5_000)), splitLongText(line.repeat(6_000))]
  expect(after.join('')).toBe(line.repeat(6_000))
  expect(after.slice(0, before.length - 1)).toEqual(before.slice(0, -1))
  expect(before.length).toBeGreaterThan(2)
})
