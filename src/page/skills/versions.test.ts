import { expect, it } from 'vitest'
import { normalizeSkillVersionIndexPayload } from './installedRecords.ts'
import {
  buildOfficialSkillUpdateState,
  buildSkillUpdatePromptSignature,
  compareSkillVersions,
  formatSkillUpdateVersion,
} from './versions.ts'

it.each([
  ['1.9', '1.10'],
  ['1.2', '1.2.0'],
  ['1.0.0', '1.0.0-beta'],
  ['', '0'],
  ['1.0.0-alpha', '1.0.0-Beta'],
  ['v1.9.9', '2'],
  ['1.0+3', '1.0+20'],
])('%s is older than %s', (older, newer) => {
  expect(compareSkillVersions(older, newer)).toBeLessThan(0)
  expect(compareSkillVersions(newer, older)).toBeGreaterThan(0)
  expect(compareSkillVersions(newer, ` ${newer} `)).toBe(0)
})

const index = normalizeSkillVersionIndexPayload({
  list: [
    { id: 7, slug: 'a', version: '1.0' },
    { id: '7', slug: 'renamed', version: '1.1', scope: 'agent', agentId: 'x' },
    { slug: 'a', scope: 'agent', agentId: 'y' },
    { slug: 'b', version: '1.0' },
    {},
    'no',
  ],
})
const skill = { id: 7, slug: 'a', title: 'A', version: '2.0', packageUrl: 'https://x/a.zip' }

it('finds every older copy of a skill, by its number or its name', () => {
  const updateState = buildOfficialSkillUpdateState(index, skill)
  expect(updateState).toMatchObject({ hasUpdate: true, label: '3 处可更新', localVersion: '1.0' })
  expect(formatSkillUpdateVersion({ ...skill, updateState, updateKey: '7' })).toBe('2 个版本 → 2.0')
  expect(buildOfficialSkillUpdateState(index, { ...skill, packageUrl: '' }).hasUpdate).toBe(false)
  const [one, other] = [
    { ...skill, updateState, updateKey: '7' },
    { ...skill, updateState, updateKey: '8' },
  ]
  expect(buildSkillUpdatePromptSignature([one, other])).toBe(buildSkillUpdatePromptSignature([other, one]))
})
