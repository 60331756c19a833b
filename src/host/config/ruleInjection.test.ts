import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { buildDefaultAgentWorkspaceInjections } from './ruleBlocks.ts'
import {
  applyMarkdownInjectionEntriesToContent,
  applyWorkspaceMarkdownInjections,
  ensureAgentWorkspaceCoreRuleInjections,
  normalizeManagedWorkspaceMarkdownBlock,
  normalizeManagedWorkspacePathReferences,
  normalizeOfficialPresetAgentManagedMemoryPaths,
} from './ruleInjection.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())

const marked = (id: string, body: string, word = 'QUELAGENT-INJECT') =>
  `<!-- ${word}:${id}:BEGIN -->\n${body}\n<!-- ${word}:${id}:END -->`

it.each([
  ['into an empty text', ' \r\n', marked('a', 'new')],
  ["after the user's text", 'mine\r\n\r\n\r\n', `mine\n\n${marked('a', 'new')}`],
  [
    'in the place of the old block, under a legacy word too',
    `mine\n${marked('a', 'old', 'QUELVAR-INJECT')}\nafter`,
    `mine\n${marked('a', 'new')}\nafter`,
  ],
  [
    'in the place of the first of two copies',
    `${marked('a', 'old')}\n\nmid\n\n${marked('a', 'copy')}\nafter`,
    `${marked('a', 'new')}\n\nmid\n\n\nafter`,
  ],
  ['without taking another id', marked('ab', 'other'), `${marked('ab', 'other')}\n\n${marked('a', 'new')}`],
  [
    'without swallowing text after a BEGIN that lost its END',
    `<!-- QUELAGENT-INJECT:a:BEGIN -->\nmine\n${marked('a', 'old')}`,
    `<!-- QUELAGENT-INJECT:a:BEGIN -->\nmine\n${marked('a', 'new')}`,
  ],
  [
    'without touching text between marks of both words',
    `<!-- QUELVAR-INJECT:a:BEGIN -->\nmine\n${marked('a', 'old')}\nmine too\n<!-- QUELVAR-INJECT:a:END -->\nafter`,
    `<!-- QUELVAR-INJECT:a:BEGIN -->\nmine\n${marked('a', 'new')}\nmine too\n<!-- QUELVAR-INJECT:a:END -->\nafter`,
  ],
])('puts a block %s', (_name, before, after) => {
  const apply = (text: string) =>
    applyMarkdownInjectionEntriesToContent(text, [{ blockId: 'a', markdown: '\nnew\r\n' }])
  expect(apply(before)).toBe(after)
  expect(apply(after)).toBe(after)
})

it('writes "$&" as it stands', () => {
  expect(applyMarkdownInjectionEntriesToContent(marked('a', 'old'), [{ blockId: 'a', markdown: 'cost $& $1' }])).toBe(
    marked('a', 'cost $& $1'),
  )
})

it('gives a workspace its rules once and leaves a current file alone, line ends included', () => {
  const { DEFAULT_MAIN_WORKSPACE } = clientPaths()
  const files = ensureAgentWorkspaceCoreRuleInjections('~/.quelagent/workspace')
  expect(files).toEqual(['AGENTS.md', 'TOOLS.md'].map((name) => path.join(DEFAULT_MAIN_WORKSPACE, name)))
  const agents = path.join(DEFAULT_MAIN_WORKSPACE, 'AGENTS.md')
  fs.mkdirSync(DEFAULT_MAIN_WORKSPACE, { recursive: true })
  const text = applyMarkdownInjectionEntriesToContent('# 我的说明', [{ blockId: 'own', markdown: 'x' }]).replaceAll(
    '\n',
    '\r\n',
  )
  fs.writeFileSync(agents, text)
  applyWorkspaceMarkdownInjections(DEFAULT_MAIN_WORKSPACE, [{ fileName: 'AGENTS.md', blockId: 'own', markdown: 'x' }])
  expect(fs.readFileSync(agents, 'utf8')).toBe(text)
})

it('leaves a file alone that is not UTF-8, and makes one in UTF-16 readable to agents', () => {
  const { DEFAULT_MAIN_WORKSPACE } = clientPaths()
  const gbk = Buffer.from('23c4e3bac30a', 'hex')
  const write = (name: string, content: Buffer) => fs.writeFileSync(path.join(DEFAULT_MAIN_WORKSPACE, name), content)
  const read = (name: string) => fs.readFileSync(path.join(DEFAULT_MAIN_WORKSPACE, name))
  ensureAgentWorkspaceCoreRuleInjections(DEFAULT_MAIN_WORKSPACE)
  const current = read('TOOLS.md')
  write('AGENTS.md', gbk)
  write(
    'MEMORY.md',
    Buffer.concat([gbk, Buffer.from(marked('agent-long-term-memory', '~/.quelagent/workspaces/a/notes'))]),
  )
  const memory = read('MEMORY.md')
  write('TOOLS.md', Buffer.from(`\uFEFF${current.toString()}`, 'utf16le'))
  ensureAgentWorkspaceCoreRuleInjections(DEFAULT_MAIN_WORKSPACE)
  normalizeOfficialPresetAgentManagedMemoryPaths(DEFAULT_MAIN_WORKSPACE)
  expect([read('AGENTS.md'), read('MEMORY.md'), read('TOOLS.md')]).toEqual([gbk, memory, current])
})

it('chooses the rules by place and platform', () => {
  const ids = (workspace: string) =>
    buildDefaultAgentWorkspaceInjections(workspace).map(({ fileName, blockId }) => `${fileName}:${blockId}`)
  const other = path.join(clientPaths().WORKSPACES_DIR, 'main')
  expect(ids('~/.quelagent/workspace')[0]).toBe('AGENTS.md:main-agent-collaboration')
  expect(ids(other)).not.toContain('AGENTS.md:main-agent-collaboration')
  expect(ids(other).filter((id) => id.includes('windows'))).toEqual([])
  const goBack = useMachine({ platform: 'win32' })
  const onWindows = ids(other)
  goBack()
  expect(onWindows.filter((id) => id.includes('powershell'))).toEqual([
    'AGENTS.md:windows-powershell-commands',
    'TOOLS.md:windows-powershell-commands',
  ])
  expect(onWindows.indexOf('TOOLS.md:skill-directory-rules')).toBe(
    onWindows.indexOf('TOOLS.md:windows-python-runtime') + 1,
  )
})

it.each([
  ['`~\\.quelagent\\workspaces\\writer\\createContent\\a.md`', '`createContent/a.md`'],
  ['C:\\Users\\王 a\\x', 'C:\\Users\\王 a\\x'],
  ['see C:\\Users\\wang\\.diriduzu\\workspaces\\w\\docs\\b.md', 'see docs\\b.md'],
  ['/home/me/.duzudbot/workspace/docs/b.md', 'b.md'],
  ['<DiriDuzu-Home>/skills', '<quelagent-home>/skills'],
])('reads %s as %s', (before, after) => {
  expect(normalizeManagedWorkspacePathReferences(before)).toBe(after)
})

it('rewrites paths in the named block only', () => {
  const place = '~/.quelagent/workspaces/w/a.md'
  expect(normalizeManagedWorkspaceMarkdownBlock(`${place}\n${marked('m', place)}`, 'm')).toBe(
    `${place}\n${marked('m', 'a.md')}`,
  )
})
