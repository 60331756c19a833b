import { effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { UploadOptions, UploadProgress } from '../../service/ossUpload.ts'
import { useActiveAgent } from '../../agents/activeAgent.ts'
import { toast } from '../../look/toast.ts'
import { buildIncomingAttachmentFileKey, normalizeAttachment } from './attachmentRecord.ts'
import { describeFailedFiles } from './incomingFiles.ts'
import { useAttachments } from './useAttachments.ts'

/** Uploads end when a case says so. */
const uploads = new Map<string, { options: UploadOptions; end: (error?: string) => Promise<void> }>()
vi.mock('../../service/ossUpload.ts', () => ({
  uploadFileToOss: (file: File, options: UploadOptions) =>
    new Promise((resolve, reject) => {
      uploads.set(file.name, {
        options,
        async end(error) {
          if (error === undefined) resolve({ url: `https://files.example/${file.name}` })
          else reject(new Error(error))
          await new Promise((settle) => {
            setTimeout(settle)
          })
        },
      })
    }),
}))
const parseDocumentAttachment = vi.fn()
const revoked = vi.fn()

const scope = effectScope()
const isInstalling = ref(false)
const installed: string[] = []
const agent = useActiveAgent()
const open = () =>
  scope.run(() =>
    useAttachments(agent, {
      isInstalling: () => isInstalling.value,
      install: async (path, options, takeOtherFile) => {
        if (path.includes('选片')) takeOtherFile?.()
        else installed.push(`${path} for ${options?.agentId}`)
        return !path.includes('选片')
      },
      sync: async () => true,
    }),
  )!

const picture = new File(['png'], 'a.png', { type: 'image/png', lastModified: 1 })
const notes = new File(['text'], 'notes.txt', { type: 'text/plain' })
const report = new File(['pdf'], 'report.pdf')
const show = (list: readonly { name: string; uploadStatus?: string }[]) =>
  list.map(({ name, uploadStatus }) => name + (uploadStatus ? ' …' : '')).join(', ')

beforeEach(() => {
  uploads.clear()
  revoked.mockClear()
  vi.stubGlobal('launcher', {
    parseDocumentAttachment,
    getPathForFile: (file: File) => (file.name.startsWith('lost') ? '' : `/home/${file.name}`),
  })
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:picture')
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(revoked)
  parseDocumentAttachment.mockResolvedValue({
    success: true,
    data: { text: 'Umsatz', summary: 'PDF · 1 页', sections: [{ label: '第 1 页', text: 'Umsatz' }] },
  })
  agent.switchTo('a')
})
afterEach(() => vi.restoreAllMocks())

it('finishes files in place, in the list of the agent that they were added to', async () => {
  const state = open()
  const adding = state.addChatAttachments([picture, picture, report, notes])
  expect(show(state.chatAttachments.value)).toBe('a.png …, report.pdf …, notes.txt …')
  expect(state.chatAttachments.value[0]!.localPreviewUrl).toBe('blob:picture')
  agent.switchTo('b')
  expect(state.chatAttachments.value).toEqual([])
  uploads.get('notes.txt')!.options.onProgress!({ percent: 35 } as UploadProgress)
  expect(state.getChatAttachmentsForAgent('a').map(({ uploadStatusText }) => uploadStatusText)).toEqual([
    '正在上传...',
    '正在上传并解析...',
    '正在上传... 35%',
  ])
  for (const name of ['notes.txt', 'a.png']) await uploads.get(name)!.end()
  expect(revoked).toHaveBeenCalledWith('blob:picture')
  expect(show(state.getChatAttachmentsForAgent('a'))).toBe('a.png, report.pdf …, notes.txt')
  await uploads.get('report.pdf')!.end()
  await adding
  agent.switchTo('a')
  expect(state.chatAttachments.value[1]).toMatchObject({
    id: 'document-https://files.example/report.pdf',
    documentType: 'pdf',
    linkOnly: false,
    extractedSummary: 'PDF · 1 页',
    documentChunks: [{ label: '第 1 页', text: 'Umsatz' }],
  })
  // What keeps its own name must not take the place of an older file.
  for (const name of ['a.png', 'notes.txt'])
    expect(uploads.get(name)!.options).toMatchObject({
      preserveFileName: true,
      signaturePayload: { addRandomDir: true },
    })
})

it('lets go of what was taken away, and begins no file twice', async () => {
  const state = open()
  const adding = [state.addChatAttachments([picture]), state.addChatAttachments([picture])]
  expect([show(state.chatAttachments.value), revoked.mock.calls.length]).toEqual(['a.png …', 1])
  state.removeChatAttachment(state.chatAttachments.value[0]!.id)
  expect(uploads.get('a.png')!.options.signal!.aborted).toBe(true)
  await uploads.get('a.png')!.end('请求已取消')
  await Promise.all(adding)
  expect(state.chatAttachments.value).toEqual([])
})

it('takes the documents of several people that look the same from outside, and each of them once', async () => {
  const state = open()
  const write = (who: string) => new File([`应聘：${who}`], '简历.doc', { lastModified: 1 })
  const [wang, li] = [write('王玮'), write('李娜')]
  void state.addChatAttachments([wang, li, write('王玮')])
  await vi.waitFor(() => expect(show(state.chatAttachments.value)).toBe('简历.doc …, 简历.doc …'))
  void state.addChatAttachments([write('赵一')])
  await vi.waitFor(() => expect(state.chatAttachments.value).toHaveLength(3))
})

it('takes every picture of one paste, however alike they are', async () => {
  const state = open()
  const files = ['左.png', '右.png', 'image.png'].map((name) => new File(['png'], name, { type: 'image/png' }))
  const pasting = state.handleChatPaste({
    clipboardData: { files, items: [], getData: () => '' },
    preventDefault() {},
  } as never)
  expect(show(state.chatAttachments.value)).toBe('左.png …, 右.png …')
  for (const name of ['左.png', '右.png']) await uploads.get(name)!.end()
  await pasting
})

it('fails when nothing came in, and warns when something is missing', async () => {
  const warning = vi.spyOn(toast, 'warning').mockReturnValue(undefined)
  const state = open()
  const alone = expect(state.addChatAttachments([notes])).rejects.toThrow('notes.txt：网络连接失败')
  await uploads.get('notes.txt')!.end('网络连接失败')
  await alone
  expect(state.failedChatFiles.value).toMatchObject([{ name: 'notes.txt', reason: '网络连接失败' }])
  const again = state.retryFailedChatFiles()
  await uploads.get('notes.txt')!.end()
  await again
  expect([show(state.chatAttachments.value), state.failedChatFiles.value]).toEqual(['notes.txt', []])
  state.setChatAttachments([])
  parseDocumentAttachment.mockResolvedValue({ success: true, data: { text: ' ', summary: '', sections: [] } })
  const both = state.addChatAttachments([report, notes])
  await uploads.get('notes.txt')!.end('')
  // The other one may take an hour.
  expect(state.failedChatFiles.value).toMatchObject([{ name: 'notes.txt' }])
  await uploads.get('report.pdf')!.end()
  await both
  expect(show(state.chatAttachments.value)).toBe('report.pdf')
  expect(warning.mock.calls).toEqual([
    ['notes.txt：上传失败'],
    ['report.pdf：当前文档暂未提取到可读文字，可能是扫描件、图片型 PDF 或受保护文件。'],
  ])
})

it('puts files that failed at first where they stood: the second applicant stays the second', async () => {
  vi.spyOn(toast, 'warning').mockReturnValue(undefined)
  const state = open()
  const names = ['王伟.txt', '李芳.txt', '张娜.txt', '刘敏.txt']
  const adding = state.addChatAttachments(names.map((name) => new File([name], name)))
  for (const name of ['刘敏.txt', '李芳.txt', '王伟.txt']) await uploads.get(name)!.end('网络连接失败')
  await uploads.get('张娜.txt')!.end()
  await adding
  const again = state.retryFailedChatFiles()
  for (const name of names) await uploads.get(name)!.end()
  await again
  expect(state.chatAttachments.value.map(({ name }) => name)).toEqual(names)
})

it('names the files that are missing, and why', () => {
  const failed = (reason: string, ...names: string[]) => names.map((name) => ({ file: notes, name, reason }))
  expect(describeFailedFiles([...failed('网络连接失败', 'a', 'b', 'c', 'd'), ...failed('文档已损坏', 'e.pdf')])).toBe(
    'a、b、c 等 4 个文件：网络连接失败；e.pdf：文档已损坏',
  )
})

it('tells what becomes of a folder that was dropped', async () => {
  const state = open()
  const folder = new File([], '婚礼 A机位')
  vi.spyOn(folder, 'slice').mockReturnValue({ arrayBuffer: () => Promise.reject(new Error('a folder')) } as never)
  const adding = expect(state.addChatAttachments([folder])).rejects
  const told = adding.toThrow('婚礼 A机位：文件夹请先压缩，或打开后选中里面的文件')
  await uploads.get(folder.name)!.end('网络连接失败')
  await told
  state.dismissFailedChatFiles()
})

it('sends no shortcut in place of the document that it stands for', async () => {
  const state = open()
  const shortcut = new File(['L'], '需求文档.docx - 快捷方式.lnk')
  await expect(state.addChatAttachments([shortcut])).rejects.toThrow('这是快捷方式，请添加它指向的原文件')
  expect([uploads.size, show(state.chatAttachments.value)]).toEqual([0, ''])
  state.dismissFailedChatFiles()
})

it('installs dropped packages first, and keeps the other files and archives for the agent they were dropped on', async () => {
  const failure = vi.spyOn(toast, 'error').mockReturnValue(undefined)
  const state = open()
  const files = ['客户选片.zip', 'skill.ZIP', 'lost.zip'].map((name) => new File(['zip'], name))
  files.push(notes)
  const dropping = state.handleChatDrop({ dataTransfer: { files }, preventDefault() {} } as never)
  expect([state.installingChatSkillPackage.value, uploads.size]).toEqual([true, 0])
  agent.switchTo('b')
  await vi.waitFor(() => uploads.get('notes.txt')!.end())
  await uploads.get('客户选片.zip')!.end()
  await dropping
  expect([installed, show(state.getChatAttachmentsForAgent('a')), show(state.chatAttachments.value)]).toEqual([
    ['/home/skill.ZIP for a'],
    '客户选片.zip, notes.txt',
    '',
  ])
  expect(failure).toHaveBeenCalledWith('lost.zip 无法读取本地路径，请通过技能菜单选择技能包导入')
})

it('attaches a picture of this machine that is dragged out of a reply, in place of its address', async () => {
  const address = 'http://127.0.0.1:4000/key/%E5%87%B9%E7%89%88%E6%9C%BA.png?path=a.png'
  const fetched = vi.fn(async () => new Response(new Blob(['png'], { type: 'image/png' })))
  vi.stubGlobal('fetch', fetched)
  const state = open()
  const drop = (html: string, effectAllowed = 'all') =>
    state.handleChatDrop({
      dataTransfer: { files: [], effectAllowed, getData: () => html },
      preventDefault() {},
    } as never)
  await drop(`<img src="${address}">`, 'move') // An attachment that changes places.
  await drop(`<p>见图 <img src="${address}"></p>`)
  await drop('<img src="https://news.example/a.png">')
  expect(fetched).not.toHaveBeenCalled()
  const dropping = drop(`<img src="${address}" alt="凹版机">`)
  await vi.waitFor(() => uploads.get('凹版机.png')!.end())
  await dropping
  expect([fetched.mock.calls, show(state.chatAttachments.value)]).toEqual([[[address]], '凹版机.png'])
})

it('moves a chip only when the order changes', () => {
  const state = open()
  const [x, y, z] = state.setChatAttachments(
    ['x', 'y', 'z'].map((id) => ({ id, kind: 'image' as const, url: `https://files.example/${id}.png` })),
  )
  const before = state.chatAttachments.value
  expect(state.moveChatAttachmentToIndex('y', 1)).toBe(before)
  expect(state.moveChatAttachmentToTarget('x', 'z')).toEqual([y, z, x])
  expect(state.moveChatAttachmentToIndex('x', 0, { agentId: 'b' })).toEqual([])
})

it.each([
  [
    { materialId: 7, name: '店长', ossUrl: 'https://x.example/a.png' },
    { kind: 'cloud-material', id: 'cloud-material-7', cloudMaterialId: '7', url: 'https://x.example/a.png' },
  ],
  [
    { materialId: '0', name: 'a.png' },
    { kind: 'image', mimeType: 'image/png' },
  ],
  [
    { name: 'a.docx', url: 'https://x.example/a.docx' },
    { kind: 'document', linkOnly: false, documentType: 'word', iconName: 'icon-word' },
  ],
  [
    { name: 'a.pptx', documentChunks: [{ text: ' ' }, { text: 'b' }] },
    { linkOnly: true, documentType: 'pptx', documentChunks: [{ id: 'document-chunk-1', label: '片段 2', text: 'b' }] },
  ],
  [
    { kind: 'image', dataUrl: 'https://x.example/a.png' },
    { kind: 'image', url: 'https://x.example/a.png' },
  ],
])('takes %j for what it is', (raw, attachment) => {
  expect(normalizeAttachment(raw as never)).toMatchObject(attachment)
})

it('takes a picture that the clipboard offers under two names for one', () => {
  const again = new File(['png'], 'image.png', { type: 'image/png', lastModified: 9 })
  expect(buildIncomingAttachmentFileKey(again)).toBe(buildIncomingAttachmentFileKey(picture))
  expect(buildIncomingAttachmentFileKey(new File(['text'], 'other.txt'))).not.toBe(
    buildIncomingAttachmentFileKey(notes),
  )
})

it('says nothing of uploads that end with the session', async () => {
  const told = [vi.spyOn(toast, 'warning'), vi.spyOn(toast, 'error')].map((tell) => tell.mockReturnValue(undefined))
  const state = open()
  const pasting = state.handleChatPaste({
    clipboardData: { files: [notes], items: [], getData: () => '' },
    preventDefault() {},
  } as never)
  scope.stop()
  expect(uploads.get('notes.txt')!.options.signal!.aborted).toBe(true)
  await uploads.get('notes.txt')!.end('请求已取消')
  await pasting
  expect(told.flatMap(({ mock }) => mock.calls)).toEqual([])
})
