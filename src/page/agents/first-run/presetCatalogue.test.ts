import { expect, it } from 'vitest'
import { TEST_AGENT_PACKAGE_URL } from '#shared/buildSettings.ts'
import { OFFICIAL_PRESET_AGENTS } from '#shared/officialAgents.ts'
import { normalizeMainAgentPresetConfig } from './presetCatalogue.ts'

const offer = (presets: unknown) => normalizeMainAgentPresetConfig({ mainAgentInitPresets: presets }).presets
const SLOTS = [2, 1, 3, 4, 5, 6].map((number) => `official-preset-${number}`)

it.each([
  ['nothing', undefined, SLOTS],
  ['an empty list', [], SLOTS],
  ['the same ids in another order', SLOTS.toReversed().map((agentId) => ({ agentId })), SLOTS],
  ['somebody unknown, who takes the first place', [{ id: ' My Agent ' }], ['my-agent', ...SLOTS.slice(1)]],
  ['an id without letters', [{ agentId: '助手' }], ['preset-1', ...SLOTS.slice(1)]],
  [
    'a known one at the first place, who stands in two',
    [{ agentId: SLOTS[2] }],
    [SLOTS[2], SLOTS[1], ...SLOTS.slice(2)],
  ],
])('six places, always: the service sends %s', (_what, presets, ids) => {
  expect(offer(presets).map(({ agentId }) => agentId)).toEqual(ids)
})

it('what the service leaves out is filled in, and an empty list of tags is a list', () => {
  const [first] = offer([{ agentId: SLOTS[0], summary: '简介', tags: [], scenes: '写作， 改稿,校对' }])
  const { note, icon, latestVersionId } = OFFICIAL_PRESET_AGENTS[0]!
  expect(first).toEqual({
    source: 'official-preset',
    agentId: SLOTS[0],
    latestVersionId,
    agentName: '官方助手 1',
    packageUrl: TEST_AGENT_PACKAGE_URL,
    icon,
    note: '简介',
    intro: '简介',
    tags: [],
    scenes: ['写作', '改稿', '校对'],
  })
  expect(offer([{ agentId: SLOTS[0] }])[0]!.note).toBe(note)
  expect(
    offer([
      { agentId: SLOTS[0], agentName: '旧' },
      { agentId: SLOTS[0], agentName: '新' },
    ])[0]!.agentName,
  ).toBe('新')
  expect(
    normalizeMainAgentPresetConfig({
      mainAgentInitPresets: [],
      mainAgentInitialization: { description: ' 选一位 ', presets: [{ id: 'x' }] },
    }),
  ).toMatchObject({ description: '选一位', presets: SLOTS.map((agentId) => ({ agentId })) })
})
