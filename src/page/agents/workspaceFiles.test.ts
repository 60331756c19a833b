import { beforeEach, expect, it, vi } from 'vitest'
import { toast } from '../look/toast.ts'
import { formatRelativeTime, isDirtyFile, useWorkspaceFiles } from './workspaceFiles.ts'

const document = (content: string) => ({
  fileName: 'AGENTS.md',
  filePath: '',
  exists: true,
  size: 1,
  updatedAt: 1,
  content,
})
const said = {
  success: vi.spyOn(toast, 'success').mockReturnValue(),
  error: vi.spyOn(toast, 'error').mockReturnValue(),
}
let saves: Array<{ request: { agentId: string; content: string }; answer: (answer: object) => void }>
let agent = 'a'
let read: (agentId: string) => Promise<object>
beforeEach(() => {
  vi.clearAllMocks()
  agent = 'a'
  saves = []
  read = async (agentId) => ({ success: true, files: [document(`rules of ${agentId}\n`)] })
  vi.stubGlobal('launcher', {
    agentWorkspaceMarkdownFiles: (agentId: string) => read(agentId),
    agentWorkspaceMarkdownSave: (request: { agentId: string; content: string }) =>
      new Promise((answer) => {
        saves.push({ request, answer })
      }),
  })
})

it('shows what the host stored, and keeps what was typed while it did', async () => {
  const files = useWorkspaceFiles(() => agent)
  await files.load()
  files.write('one\r\n\n')
  const first = files.saveActiveFile()
  await files.saveActiveFile()
  expect(saves).toHaveLength(1)
  saves[0]!.answer({ success: true, file: document('one\n') })
  await first
  expect([files.activeFile.value.draft, files.hasChanges.value]).toEqual(['one\n', false])

  files.write('two')
  const second = files.saveActiveFile()
  files.write('two and more')
  files.select('SOUL.md')
  saves[1]!.answer({ success: true, file: document('two\n') })
  await second
  files.select('AGENTS.md')
  expect([files.activeFile.value.draft, files.activeFile.value.stored, isDirtyFile(files.activeFile.value)]).toEqual([
    'two and more',
    'two\n',
    true,
  ])
})

it('a text from Windows that is typed and restored has not changed', async () => {
  read = async () => ({ success: true, files: [document('one\r\ntwo')] })
  const files = useWorkspaceFiles(() => agent)
  await files.load()
  files.write('one\ntwo!')
  files.write('one\ntwo')
  expect(files.hasChanges.value).toBe(false)
})

it('does not write over what the agent has written meanwhile, unless the user says so', async () => {
  const files = useWorkspaceFiles(() => agent)
  await files.load()
  files.write('mine')
  const refused = files.saveActiveFile()
  saves[0]!.answer({ success: false, error: '文件已在别处修改', file: document('remembered\n') })
  await refused
  expect(files.activeFile.value).toMatchObject({ draft: 'mine', newer: 'remembered\n' })
  const save = files.saveOverNewer()
  expect(saves[1]!.request).toMatchObject({ content: 'mine', basedOn: 'remembered\n' })
  saves[1]!.answer({ success: true, file: document('mine\n') })
  await save
  expect([files.hasChanges.value, said.error.mock.calls.length]).toEqual([false, 0])
})

it('says why a file stays as it is, and reads it anew without touching the others', async () => {
  const soul = { ...document('?'), fileName: 'SOUL.md', problem: 'SOUL.md 不是 UTF-8 编码' }
  read = async () => ({ success: true, files: [document('rules\n'), soul] })
  const files = useWorkspaceFiles(() => agent)
  await files.load()
  files.write('mine')
  files.select('SOUL.md')
  expect(files.activeFile.value).toMatchObject({ draft: '?', problem: 'SOUL.md 不是 UTF-8 编码' })
  read = async () => ({ success: true, files: [document('rules\n'), { ...soul, content: '你好', problem: undefined }] })
  await files.readActiveFileAgain()
  expect(files.activeFile.value).toMatchObject({ draft: '你好', problem: undefined })
  files.select('AGENTS.md')
  expect(files.activeFile.value.draft).toBe('mine')
})

it("never brings one agent's rules to another", async () => {
  const files = useWorkspaceFiles(() => agent)
  await files.load()
  files.write('for a')
  const save = files.saveActiveFile()
  agent = 'b'
  await files.load()
  saves[0]!.answer({ success: true, file: document('for a\n') })
  await save
  expect([files.activeFile.value.draft, files.saving.value]).toEqual(['rules of b\n', false])

  // Files that could not be read are not empty ones, nor those of the agent before.
  read = async () => ({ success: false, error: '未找到智能体：c' })
  agent = 'c'
  await files.load()
  expect([files.failure.value, files.activeFile.value.draft, files.loading.value]).toEqual([
    '未找到智能体：c',
    '',
    false,
  ])
  expect(said.error).toHaveBeenCalledOnce()
})

it.each([
  [59, '刚刚'],
  [-5, '刚刚'],
  [61, '1 分钟前'],
  [7200, '2 小时前'],
  [90_000, '1 天前'],
])('a file of %i s ago is "%s" old', (seconds, age) =>
  expect(formatRelativeTime(1e12 - seconds * 1000, 1e12)).toBe(age),
)
