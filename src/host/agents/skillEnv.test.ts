import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { blankEnvApiKeys, injectSkillEnvApiKey, injectWorkspaceEnvApiKeys } from './skillEnv.ts'

let fixture: HostFixture
let skill: string
beforeEach(() => {
  fixture = createHostFixture()
  skill = path.join(fixture.home, 'workspace', 'skills', 'weather')
  fs.mkdirSync(skill, { recursive: true })
})
afterEach(() => fixture.release())

const envFile = () => path.join(skill, 'env.json')
const writeEnv = (content: unknown) => fs.writeFileSync(envFile(), JSON.stringify(content))
const readEnv = () => JSON.parse(fs.readFileSync(envFile(), 'utf8')) as unknown

it.each([
  ['a field', { a: [{ API_KEY: '' }] }, { a: [{ API_KEY: 'mine-12345' }] }],
  ['named entries', [{ name: 'API_KEY', value: 'old' }], [{ name: 'API_KEY', value: 'mine-12345' }]],
  ['an entry without a value yet', { envKey: ' API_KEY ' }, { envKey: ' API_KEY ', value: 'mine-12345' }],
  ['another key first', { key: 'OTHER', name: 'API_KEY', value: 'x' }, { key: 'OTHER', name: 'API_KEY', value: 'x' }],
])('puts the key into %s, and takes it out again', async (_case, before, after) => {
  writeEnv(before)
  const declares = JSON.stringify(before) !== JSON.stringify(after)
  expect(injectSkillEnvApiKey(skill, '')).toMatchObject({ exists: true, hasApiKey: declares, updated: false })
  expect(readEnv()).toEqual(before)
  expect(injectSkillEnvApiKey(skill, 'mine-12345').updated).toBe(declares)
  expect(readEnv()).toEqual(after)
  expect(injectSkillEnvApiKey(skill, 'mine-12345').updated).toBe(false)
  if (declares) expect(fs.statSync(envFile()).mode & 0o777).toBe(0o600)
  await blankEnvApiKeys(fixture.home)
  expect(JSON.stringify(readEnv())).not.toContain('mine')
})

it('leaves no key in a copy, not even in settings that cannot be read', async () => {
  const workspace = path.join(fixture.home, 'workspace')
  writeEnv({ API_KEY: 'seller-key' })
  const damaged = path.join(workspace, 'notes', 'env.json')
  fs.mkdirSync(path.dirname(damaged))
  fs.writeFileSync(damaged, '{ "API_KEY": "seller-key", ')
  expect(() => injectSkillEnvApiKey(path.dirname(damaged), 'x')).toThrow(SyntaxError)
  expect(await blankEnvApiKeys(workspace)).toEqual([damaged])
  expect(fs.existsSync(damaged)).toBe(false)
  expect(readEnv()).toEqual({ API_KEY: '' })
  expect(await injectWorkspaceEnvApiKeys(workspace, 'buyer-key')).toBe(1)
  expect(readEnv()).toEqual({ API_KEY: 'buyer-key' })
})
