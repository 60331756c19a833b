/*
 * Checks that joinClipped turns a remark cut off by its cell into one piece on the row of its
 * name. Text items and drawing steps are built from the same coordinates, since the two are
 * matched by place.
 */
import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { expect, it } from 'vitest'
import { joinClipped } from './pdfClipped.ts'
import { listStarts } from './pdfRulings.ts'

// Offsets from 715, the middle row: "bottom" writes the remark at 731 and 715.
it.each([
  ['bottom', [16, 0]],
  ['top', [0, -16]],
  ['middle', [8, -8]],
])('a remark that is longer than its low row stays with its person: aligned to the %s', (_, [first, second]) => {
  const write = (str: string, x: number, y: number) => ({
    str,
    width: 11 * str.length,
    transform: [11, 0, 0, 11, x, y],
  })
  const names = ['李兰', '杨磊', '何玉'].map((name, at) => ({ ...write(name, 50, 730 - 15 * at), hasEOL: true }))
  const remark = [write('工伤期内不得终止，拟', 250, 715 + first!), write('不续签', 250, 715 + second!)]
  const draw = ({ transform }: { transform: number[] }) => [
    [OPS.beginText],
    [OPS.moveText, ...transform.slice(4)],
    [OPS.showText],
  ]
  // At 11 points, a line on 715 reaches from 712.8 to 724.9 and fits between 711 and 726; one on
  // 731 does not.
  const clip = [[OPS.save], [OPS.eoClip], [OPS.constructPath, OPS.endPath, [null], [249, 711, 361, 726]]]
  const steps = [...names.flatMap(draw), ...clip, ...remark.flatMap(draw), [OPS.restore]]
  const drawing = { fnArray: steps.map(([kind]) => kind as number), argsArray: steps.map(([, ...values]) => values) }
  const read = joinClipped([...names, ...remark], listStarts(drawing, OPS)).filter(({ str }) => str?.trim())
  // The joined remark takes over the exact base of 杨磊, so both share one key.
  const lines = Map.groupBy(read, ({ transform }) => transform![5])
  expect([...lines.values()].map((line) => line.map(({ str }) => str))).toEqual([
    ['李兰'],
    ['杨磊', '工伤期内不得终止，拟不续签'],
    ['何玉'],
  ])
})
