import { once } from 'node:events'
import fs from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { createZip } from '../core/archive.ts'
import { clientPaths } from '../core/clientHome.ts'
import { readRuntimeAuthPayload } from '../core/homeAuth.ts'
import { machine } from '../core/machine.ts'
import { answerSyncRecommendedSkills, findRecommendedSkillsPackageRoot } from './recommendedSkills.ts'
import { answerClientStaticConfig } from '../runtime/staticConfig.ts'

let host: HostFixture
let config: string
let bundle: string
const asked: string[] = []
const server = createServer((request, response) => {
  const { pathname } = new URL(request.url!, 'http://x')
  asked.push(pathname)
  response.end(pathname === '/static_config.json' ? config : fs.readFileSync(bundle))
})
beforeEach(async () => {
  host = createHostFixture()
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  Object.assign(machine().env, {
    CLIENT_STATIC_CONFIG_URL: `${origin}/static_config.json`,
    RECOMMENDED_SKILLS_PACKAGE_URL: `${origin}/recomendSkills.zip?v=1`,
  })
  asked.length = 0
  bundle = path.join(host.home, 'bundle.zip')
})
afterEach(() => {
  server.close()
  host.release()
})

const pack = async (files: Record<string, string>) => {
  const folder = fs.mkdtempSync(path.join(host.home, 'pack-'))
  for (const [name, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), content)
  }
  await createZip(folder, bundle)
  return folder
}
const keyOf = (slug: string) =>
  JSON.parse(fs.readFileSync(path.join(clientPaths().SKILLS_DIR, slug, 'env.json'), 'utf8')).API_KEY as string

test('skills are installed when the list changes, and always carry the key of the present account', async () => {
  await pack({
    'a/b/recomendSkills/search/SKILL.md': 's',
    'a/b/recomendSkills/search/env.json': '{"API_KEY":""}',
    'a/b/recomendSkills/notes/SKILL.md': 'n',
    'a/b/recomendSkills/other/SKILL.md': 'o',
  })
  config = '{"recommendSkillsList":[" search ","notes","search",""],"more":1}'
  expect(await answerSyncRecommendedSkills({ apiKey: 'key-of-account-1' })).toMatchObject({
    success: true,
    skipped: false,
    installedCount: 2,
    injectedApiKeyCount: 1,
    remoteRecommendSkillsList: ['search', 'notes'],
  })
  expect(fs.readdirSync(clientPaths().SKILLS_DIR).sort()).toEqual(['notes', 'search'])
  expect(await answerSyncRecommendedSkills({ apiKey: 'key-of-account-2' })).toMatchObject({
    success: true,
    skipped: true,
    reason: 'config-unchanged',
  })
  expect(keyOf('search')).toBe('key-of-account-2')
  expect(asked.filter((address) => address.endsWith('.zip'))).toHaveLength(1)
  expect(await answerClientStaticConfig()).toMatchObject({ success: true, staticConfig: { more: 1 } })
  expect(asked).toHaveLength(3)

  config = '{"recommendSkillsList":[]}'
  expect(await answerSyncRecommendedSkills()).toMatchObject({ reason: 'remote-list-empty' })
  expect(readRuntimeAuthPayload().recommendSkillsList).toEqual([])
  expect(fs.readdirSync(clientPaths().SKILLS_DIR)).toHaveLength(2)
  expect(fs.readdirSync(machine().tmpDir)).toEqual([])
})

test('a sync that fails says why, and the next one tries again', async () => {
  const fail = async (error: string) =>
    expect(await answerSyncRecommendedSkills()).toMatchObject({ success: false, error: expect.stringContaining(error) })
  config = '[]'
  await fail('static_config.json 内容无效')
  config = '{"recommendSkillsList":"search"}'
  await fail('static_config.json 缺少 recommendSkillsList 数组')
  config = '{"recommendSkillsList":["search","gone"]}'
  await pack({ 'search/readme': 'x' })
  await fail('未在技能包中找到 recomendSkills 目录或有效技能目录')
  await pack({ 'search/SKILL.md': 's', 'search/env.json': '{"API_KEY":""}' })
  await fail('预置技能包缺少 recommendSkillsList 中声明的技能: gone')
  expect(fs.existsSync(clientPaths().SKILLS_DIR)).toBe(false)
  config = '{"recommendSkillsList":["search"]}'
  await fail('当前登录账号缺少 llmApiKey，无法为预置技能 search 写入 API_KEY')
  // A folder where a file belongs: the file cannot be written.
  fs.rmSync(path.join(clientPaths().SKILLS_DIR, 'search', 'SKILL.md'))
  fs.mkdirSync(path.join(clientPaths().SKILLS_DIR, 'search', 'SKILL.md', 'x'), { recursive: true })
  await fail('预置技能 search 有 1 个文件未能写入：SKILL.md')
  expect(readRuntimeAuthPayload().recommendSkillsList).toBeUndefined()
  expect(fs.readdirSync(machine().tmpDir)).toEqual([])
})

test('the bundle folder is looked for in a fixed order, not in folders of the system', async () => {
  const folder = await pack({
    '__MACOSX/recomendSkills/x': '',
    '.h/recomendSkills/x': '',
    'a/recomendSkills/x': '',
    'b/c/recomendSkills/x': '',
  })
  expect(path.relative(folder, findRecommendedSkillsPackageRoot(folder))).toBe('b/c/recomendSkills')
})
