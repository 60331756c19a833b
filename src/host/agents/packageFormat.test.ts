import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import yazl from 'yazl'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import {
  buildAgentPackageManifest,
  extractWorkspaceEntriesFromZip,
  readAgentPackageManifestFromZip,
} from './packageFormat.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())

const MANIFEST = 'diriduzu.agent.json'
const manifest = JSON.stringify({ agentId: 'a', identity: { name: 'A' } })

/** A sound packer refuses some names, so they are put in afterwards, by others of the same length. */
async function pack(files: Record<string, string>, swap: [string, string] = ['', '']): Promise<string> {
  const zip = new yazl.ZipFile()
  for (const [name, text] of Object.entries(files)) zip.addBuffer(Buffer.from(text), name, { compress: false })
  zip.end()
  const parts: Buffer[] = []
  for await (const part of zip.outputStream) parts.push(part as Buffer)
  const file = path.join(fixture.home, 'package.zip')
  const text = Buffer.concat(parts).toString('latin1')
  fs.writeFileSync(file, Buffer.from(swap[0] === '' ? text : text.replaceAll(swap[0], swap[1]), 'latin1'))
  return file
}

async function unpack(file: string, allowRootWorkspaceFallback = false): Promise<string[]> {
  const target = path.join(fixture.home, 'workspace')
  const found = await readAgentPackageManifestFromZip(file, { fallbackManifest: { id: 'x', identity: { name: 'X' } } })
  await extractWorkspaceEntriesFromZip(found, target, { allowRootWorkspaceFallback })
  return (fs.readdirSync(target, { recursive: true }) as string[])
    .filter((name) => fs.statSync(path.join(target, name)).isFile())
    .sort()
}

describe('a package', () => {
  it.each<[string, Record<string, string>, boolean, string[]]>([
    ['at the root', { [MANIFEST]: manifest, 'workspace/SOUL.md': '', 'other/x': '' }, false, ['SOUL.md']],
    ['in a folder', { [`pack/${MANIFEST}`]: manifest, 'pack/workspace/a/b': '', 'workspace/no': '' }, false, ['a/b']],
    ['with its files elsewhere', { [`pack/${MANIFEST}`]: manifest, 'workspace/yes': '' }, false, ['yes']],
    ['deep inside', { 'pack/agent/workspace/SOUL.md': '', 'pack/readme': '' }, false, ['SOUL.md']],
    [
      'without a workspace folder',
      { 'top/SOUL.md': '', 'top/b/c': '', '__MACOSX/top/x': '' },
      true,
      ['SOUL.md', 'b/c'],
    ],
    ['with two folders', { 'a/x': '', 'b/y': '', [MANIFEST]: manifest }, true, ['a/x', 'b/y']],
  ])('%s gives its workspace', async (_case, files, allowFallback, expected) => {
    expect(await unpack(await pack(files), allowFallback)).toEqual(expected)
  })

  it('of a packer that writes backslashes and leading slashes is read', async () => {
    expect(await unpack(await pack({ 'workspace/a|b': '' }, ['workspace/a|b', 'workspace\\a\\b']))).toEqual(['a/b'])
    expect(await unpack(await pack({ '|workspace/c': '' }, ['|workspace', '/workspace']))).toEqual(['a/b', 'c'])
  })

  it('reaches nothing outside the workspace', async () => {
    const file = await pack({ 'workspace/aa/aa/evil': 'x' }, ['aa/aa', '../..'])
    await expect(unpack(file)).rejects.toThrow('检测到不安全的 zip 路径：workspace/../../evil')
    expect(fs.existsSync(path.join(fixture.home, 'evil'))).toBe(false)
  })

  it.each<[Record<string, string>, string]>([
    [{ [MANIFEST]: '{' }, `${MANIFEST} 解析失败：`],
    [{ [MANIFEST]: '{"identity":{"name":"A"}}' }, `${MANIFEST} 缺少有效的 id`],
    [{ [`old/${MANIFEST}`]: manifest, [MANIFEST]: '{"id":"a"}' }, `${MANIFEST} 缺少有效的 identity.name`],
    [{ [MANIFEST]: manifest, 'a/x': '' }, '导入包缺少 workspace/ 目录'],
  ])('%j is refused', async (files, message) => {
    await expect(unpack(await pack(files))).rejects.toThrow(message)
  })
})

it.each([
  [{ avatar: 'https://x/a.png' }, 'https://x/a.png'],
  [{ avatar: 'avatars/a.png', avatarUrl: 'file:///home/me/avatars/a.png' }, 'avatars/a.png'],
  [{ avatar: '/home/me/a.png', avatarUrl: 'file:///home/me/a.png' }, undefined],
])("the manifest names no place of its maker's machine: %j", (agent, avatar) => {
  expect(
    buildAgentPackageManifest({ id: 'agent-1', displayName: 'A', ...agent }, { publisherUserId: 'User 42' }),
  ).toEqual({ id: 'agent-1-u-user-42', name: 'A', identity: { name: 'A', ...(avatar ? { avatar } : {}) } })
})
