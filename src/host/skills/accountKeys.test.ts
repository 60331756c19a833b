import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { configHandlers } from '../config/handlers.ts'
import { updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { readRuntimeAuthPayload } from '../core/homeAuth.ts'
import { ensureLauncherLogFile, flushLauncherLogFileQueueSync } from '../core/launcherLog.ts'
import { provideLaterSteps } from '../core/laterSteps.ts'
import { renewSkillKeys } from './accountKeys.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
  provideLaterSteps({ renewSkillKeys })
})
afterEach(() => fixture.release())

function addSkill(folder: string, content: unknown): string {
  fs.mkdirSync(folder, { recursive: true })
  const file = path.join(folder, 'env.json')
  fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return file
}
const read = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8')) as unknown
async function signIn(apiKey: string) {
  expect(await configHandlers.syncRuntimeAuth({ apiKey, token: apiKey })).toMatchObject({ success: true })
  await renewSkillKeys()
}

it('gives every skill the key of the next account, and leaves what users entered', async () => {
  const { SKILLS_DIR, WORKSPACES_DIR } = clientPaths()
  const elsewhere = path.join(fixture.home, 'elsewhere')
  await signIn('key-a')
  updateRuntimeConfig((config) => {
    config.agents = { list: [{ id: 'own', workspace: elsewhere }] }
  })
  const holders = [
    addSkill(path.join(SKILLS_DIR, 'weather'), { API_KEY: 'key-a' }),
    addSkill(path.join(WORKSPACES_DIR, 'sales', 'skills', 'mail', 'settings'), { API_KEY: 'key-a' }),
    addSkill(path.join(elsewhere, 'skills', 'notes'), { API_KEY: 'key-a' }),
  ]
  const mixed = addSkill(path.join(SKILLS_DIR, 'mixed'), [
    { name: 'API_KEY', value: 'key-a' },
    { name: 'OTHER', value: 'key-a' },
    { API_KEY: 'mine' },
  ])
  const blank = addSkill(path.join(SKILLS_DIR, 'blank'), { API_KEY: '' })
  addSkill(path.join(SKILLS_DIR, 'damaged'), '{ "API_KEY": "key-a"')
  const outside = addSkill(path.join(fixture.home, 'outside'), { API_KEY: 'key-a' })
  fs.mkdirSync(path.join(SKILLS_DIR, 'linked'))
  fs.symlinkSync(outside, path.join(SKILLS_DIR, 'linked', 'env.json'))
  const held = () => [...holders.map(read), read(mixed), read(blank), read(outside)]
  const withKey = (key: string) => [
    ...holders.map(() => ({ API_KEY: key })),
    [{ name: 'API_KEY', value: key }, { name: 'OTHER', value: 'key-a' }, { API_KEY: 'mine' }],
    { API_KEY: '' },
    { API_KEY: 'key-a' },
  ]

  await signIn('key-b')
  expect(held()).toEqual(withKey('key-b'))
  await signIn('')
  expect(held()).toEqual(withKey(''))
  await signIn('key-c')
  expect(held()).toEqual(withKey('key-c'))
  expect(readRuntimeAuthPayload()).toEqual({ API_KEY: 'key-c', TOKEN: 'key-c' })
})

it('goes on after a file that it cannot write, tells the log, and tries that one again next time', async () => {
  const { SKILLS_DIR } = clientPaths()
  await signIn('key-a')
  const [first, second] = ['first', 'second'].map((name) =>
    addSkill(path.join(SKILLS_DIR, name), { API_KEY: 'key-a' }),
  ) as [string, string]
  const { renameSync } = fs
  const rename = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (to === first) throw Object.assign(new Error('full'), { code: 'ENOSPC', syscall: 'rename', path: first })
    renameSync(from, to)
  })
  await signIn('')
  rename.mockRestore()
  expect([read(first), read(second)]).toEqual([{ API_KEY: 'key-a' }, { API_KEY: '' }])
  flushLauncherLogFileQueueSync()
  const log = fs.readFileSync(ensureLauncherLogFile(), 'utf8')
  expect([log.includes(`API_KEY 未能更新: ${first}`), log.includes('key-a')]).toEqual([true, false])
  await signIn('key-b')
  expect([read(first), read(second)]).toEqual([{ API_KEY: 'key-b' }, { API_KEY: 'key-b' }])

  // A client that is killed before it comes to its skills does them after the next start.
  provideLaterSteps({ renewSkillKeys: async () => {} })
  await configHandlers.syncRuntimeAuth({ apiKey: 'key-c', token: 'key-c' })
  expect(read(first)).toEqual({ API_KEY: 'key-b' })
  await signIn('key-c')
  expect(read(first)).toEqual({ API_KEY: 'key-c' })
})
