import { expect, it } from 'vitest'
import { placeCaretPanel, placeMenu, placeReferencePanel } from './placement.ts'
import {
  asksForReference,
  asksForSkill,
  resolveChatReferenceTriggerRange,
  resolveChatSkillSlashTriggerRange,
} from './triggers.ts'

/** "^" is the caret. */
it.each([
  ['@^', '0 ""'],
  ['好@写^作', '1 "写"'],
  ['me@^', undefined],
  ['a @b c^', undefined],
  ['@a@^', undefined],
  ['[[SKILL_INLINE:x|@提及]]^', undefined],
  ['[[AGENT_INLINE:w|写]]@^', '20 ""'],
  ['^@', undefined],
  ['a[b] @x\n^', undefined],
])('"@" in %j: %s', (text, found) => {
  const caret = text.indexOf('^')
  const range = resolveChatReferenceTriggerRange(text.replace('^', ''), caret)
  expect(range && `${range.start} "${range.query}"`).toBe(found)
})
it('lets Enter send figures behind "@", not names', () => {
  const typed = ['80', '60%1RM', '7.5kg', '', '3号店', 'img_20']
  expect(typed.filter(asksForReference)).toEqual(['', '3号店', 'img_20'])
})
/** With "!" Enter picks at once. */
it.each([
  ['/^', '0!'],
  ['用/周报^', '1'],
  ['用 /周报^', '2!'],
  ['60km/h^', '4'],
  ['电脑怎么 shutdown /s^', '14'],
  ['ls /^', '3'],
  ['布洛芬 0.2g /日^', '9'],
  ['阿莫西林 3次 /天^', '8'],
  ['40gtt /min^', '6'],
  ['use /ppt^', '4!'],
  ['做 PPT /周^', '6!'],
  ['ls -l\n/^', '6!'],
  ['[[AGENT_INLINE:w|写]] /^', '21!'],
  ['[[AGENT_INLINE:w|写]]/^', '20!'],
  ['https:/^', undefined],
  ['https://^', undefined],
  ['https://a.example/b^', undefined],
  ['https://a.example。/^', '18'],
  ['/a b^', undefined],
  ['[[SKILL_INLINE:x|PPT/PDF]]^', undefined],
])('"/" in %j: %s', (text, found) => {
  const draft = text.replace('^', '')
  const range = resolveChatSkillSlashTriggerRange(draft, text.indexOf('^'))
  expect(range && `${range.start}${asksForSkill(draft, range) ? '!' : ''}`).toBe(found)
})

it('keeps what floats inside the window', () => {
  const space = { width: 1000, height: 700 }
  const menu = { width: 224, height: 174 }
  expect(
    [
      { x: 10, y: 10 },
      { x: 990, y: 690 },
      { x: 0, y: 0 },
    ].map((at) => placeMenu(at, menu, space)),
  ).toEqual([
    { left: '10px', top: '10px' },
    { left: '768px', top: '516px' },
    { left: '8px', top: '8px' },
  ])
  const panel = { width: 400, height: 440 }
  expect(
    [
      { left: 100, top: 600, height: 24 },
      { left: 900, top: 100, height: 24 },
      { left: 0, top: 300, height: 0 },
    ].map((caret) => placeReferencePanel(caret, panel, space)),
  ).toMatchObject([
    { left: '100px', top: '150px' },
    { left: '588px', top: '134px' },
    { left: '12px', top: '12px' },
  ])
  const list = { width: 320, height: 360 }
  expect(
    [{ left: 100, top: 600, bottom: 624 }, { left: 900.4, top: 100, bottom: 124 }, null].map((caret) =>
      placeCaretPanel(caret, list, space),
    ),
  ).toEqual([
    { left: '100px', bottom: '108px', maxHeight: '360px' },
    { left: '672px', top: '132px' },
    { left: '8px', bottom: '328px', maxHeight: '360px' },
  ])
  expect(placeCaretPanel({ left: 100, top: 250, bottom: 274 }, list, { width: 740, height: 450 })).toEqual({
    left: '100px',
    bottom: '208px',
    maxHeight: '234px',
  })
})
