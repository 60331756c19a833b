import { expect, it } from 'vitest'
import {
  isMarketAgentUpdateAvailable,
  resolveMarketLatestVersion,
  resolveMarketLatestVersionId,
} from './agentIdentity.ts'

it.each([
  ['9', '12', false],
  ['12', 9, true],
  ['12', '12', false],
  ['9007199254740993', '9007199254740992', true],
  ['v2', 'v1', true],
  ['v2', 'v2', false],
  ['', '1', false],
  ['2', undefined, false],
])('finds version %s newer than %s: %s', (remote, local, isNewer) => {
  expect(isMarketAgentUpdateAvailable(remote, local)).toBe(isNewer)
})

it('finds the latest version in every shape that the market gives an agent', () => {
  const version = { versionId: 7, packageUrl: 'p' }
  for (const item of [
    { latestVersion: version },
    { latestVersion: '1.2.0', agent: { latestVersion: version } },
    { raw: { agent: { latestVersion: version } } },
  ]) {
    expect([resolveMarketLatestVersion(item), resolveMarketLatestVersionId(item)]).toEqual([version, '7'])
  }
  expect(resolveMarketLatestVersionId({ versions: [{ id: 1 }], agent: { versions: [{ id: 2 }] } })).toBe('2')
  expect(resolveMarketLatestVersionId({ latestVersionId: 3, latestVersion: version })).toBe('3')
})
