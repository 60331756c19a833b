import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { toast } from '../../look/toast.ts'
import { placePictures, resolveNeighbourPath, resolvePreviewContentRelativePath } from './previewedDocument.ts'
import { useDocumentPreview } from './useDocumentPreview.ts'
import { clampPanelWidth } from './usePreviewPanelWidth.ts'

const agents = {
  a: { id: 'a', displayName: '陆衡', workspace: '/home/me/a' },
  b: { id: 'b', displayName: '林序', workspace: '/home/me/b' },
} as unknown as Record<string, AgentRecord>
const open = (path: string, more = {}) => ({
  source: 'local' as const,
  path,
  workspacePath: '',
  name: path,
  mode: 'markdown' as const,
  ...more,
})

const files = new Map<string, string>()
const read = ({ targetPath = '' }) => Promise.resolve({ success: true, content: files.get(targetPath) ?? '' })
const host = {
  readMarkdownFile: vi.fn(read),
  readLocalHtmlFile: vi.fn(read),
  stopLocalHtmlPreview: vi.fn(async () => ({ success: true })),
  serveLocalHtmlPreview: vi.fn(async () => ({ success: true, url: 'http://127.0.0.1:1/a?v=1' })),
  uploadLocalHtmlShare: vi.fn(async ({ targetPath = '', workspace = '' }) => ({
    success: true,
    url: `https://bucket.example${workspace}/${targetPath}`,
  })),
  agentContentPreview: vi.fn(),
  writeClipboardText: vi.fn(async () => true),
}
const uploadMarkdown = vi.fn(async ({ path }: { path: string }) => ({
  url: `https://share.example/${path}`,
  missing: [] as string[],
}))

let active = 'a'
const start = (more = {}) =>
  useDocumentPreview({
    ...more,
    activeAgent: () => agents[active],
    sharing: {
      createMarkdownDocumentShareLink: uploadMarkdown,
      rewriteShareOssUrl: (url) => url.replace('bucket', 'share'),
    },
  })
beforeEach(() => {
  vi.clearAllMocks()
  vi.stubGlobal('launcher', host)
  setActivePinia(createPinia())
  active = 'a'
  for (const kind of ['success', 'warning', 'error'] as const) vi.spyOn(toast, kind).mockImplementation(() => undefined)
})

describe('loading', () => {
  it('shows only the newest of two documents, whichever comes first', async () => {
    const { promise, resolve } = Promise.withResolvers<{ success: boolean; content: string }>()
    host.readMarkdownFile.mockReturnValueOnce(promise)
    const panel = start()
    const first = panel.handlePreviewDocument(open('/slow.md'))
    files.set('/fast.md', '快')
    await panel.handlePreviewDocument(open('/fast.md'))
    resolve({ success: true, content: '慢' })
    await first
    expect(panel.preview).toMatchObject({ name: '/fast.md', rawContent: '快', loading: false })
  })

  it('stays closed when it was closed meanwhile, and leaves no server behind', async () => {
    const panel = start()
    const opening = panel.handlePreviewDocument(open('/a.html', { mode: 'html' }))
    panel.closeWorkspacePanel()
    await opening
    expect(panel.preview).toMatchObject({ open: false, loading: false, error: '' })
    expect(host.stopLocalHtmlPreview).toHaveBeenCalledTimes(2)
  })

  it('tells why a document does not open, and lets the next one in', async () => {
    const panel = start()
    vi.stubGlobal('launcher', {})
    await panel.handlePreviewDocument(open('/a.md'))
    expect(panel.preview.error).toBe('当前客户端桥接未更新，请重启客户端后再试')
    vi.stubGlobal('launcher', host)
    vi.stubGlobal('fetch', async () => new Response('', { status: 404 }))
    await panel.handlePreviewDocument({ url: 'https://files.example/a.md', name: 'a.md' })
    expect(panel.preview.error).toBe('加载失败（404）')
    vi.stubGlobal('fetch', async () => new Response('长'.repeat(1024 * 1024)))
    await panel.handlePreviewDocument({ url: 'https://files.example/a.md', name: 'a.md' })
    expect(panel.preview).toMatchObject({ error: '文档过大，暂不支持预览超过 2MB 的 Markdown 文件', rawContent: '' })
    vi.stubGlobal('fetch', async () => new Response('# 短'))
    await panel.handlePreviewDocument({ url: 'https://files.example/a.md', name: 'a.md' })
    expect(panel.preview).toMatchObject({ error: '', rawContent: '# 短' })
    await panel.handlePreviewDocument({ url: 'javascript:alert(1)', name: 'a.html' })
    expect([panel.preview.name, toast.warning]).toEqual([
      'a.md',
      expect.toSatisfy(() => vi.mocked(toast.warning).mock.calls[0]![0] === '当前文件暂不支持预览'),
    ])
  })

  it('shows what an agent made, until the file is gone', async () => {
    host.agentContentPreview.mockResolvedValue({
      success: true,
      mode: 'rich',
      name: '表.xlsx',
      content: '<p class="look-ff0000-ffff00">1</p>',
      size: 2048,
      updatedAt: 5,
    })
    const panel = start()
    await panel.handleContentFileSelected({ relativePath: '数据/表.xlsx' })
    expect(panel.preview).toMatchObject({
      mode: 'rich',
      localPath: '/home/me/a/createContent/数据/表.xlsx',
      richHtml: expect.stringMatching(
        /\.look-ff0000-ffff00 { color: #ff0000; background: #ffff00;[^]*<body><p class="look-ff0000-ffff00">1<\/p><\/body>/,
      ),
    })
    expect([panel.documentPreviewMetaLabel, panel.canOpenDocumentPreviewInDefaultApp]).toEqual(['Excel · 2 KB', true])
    panel.handleContentFileMissing('other.xlsx')
    expect(panel.preview.error).toBe('')
    panel.handleContentFileMissing('数据/表.xlsx')
    expect(panel.preview.error).toBe('文件已被移动或删除')
  })

  it('knows a result by its real name, whatever blanks the message gives it', async () => {
    host.readMarkdownFile.mockResolvedValueOnce({
      success: true,
      content: '',
      path: '/home/me/a/createContent/月报.md',
    } as never)
    const panel = start()
    await panel.handlePreviewDocument(open('createContent/月 报.md'))
    expect(panel.preview).toMatchObject({
      agentContentRelativePath: '月报.md',
      localPath: '/home/me/a/createContent/月报.md',
      isEmpty: true,
    })
  })

  it('keeps a document in sight while its agent writes on, and misses no change', async () => {
    const answers: Array<(text: string) => void> = []
    host.agentContentPreview.mockImplementation(
      () =>
        new Promise((resolve) => {
          answers.push((content) => resolve({ success: true, mode: 'markdown', content, size: content.length }))
        }),
    )
    const panel = start()
    const opening = panel.handleContentFileSelected({ relativePath: 'a.md' })
    answers[0]!('一')
    await opening
    const reading = panel.handleContentChanged(['a.md'])
    expect(panel.preview).toMatchObject({ loading: true, isLoaded: true, rawContent: '一' })
    await panel.handleContentChanged(['a.md'])
    answers[1]!('一二')
    await vi.waitFor(() => expect(answers).toHaveLength(3))
    answers[2]!('一二三')
    await reading
    expect(panel.preview).toMatchObject({ loading: false, rawContent: '一二三' })
  })
})

it('a film begins anew only when it is another one', async () => {
  const panel = start()
  const urls = []
  for (const updatedAt of [7, 7, 8]) {
    host.agentContentPreview.mockResolvedValueOnce({
      success: true,
      mode: 'video',
      url: `http://127.0.0.1:1/a.mp4?v=${urls.length}`,
      size: 5,
      updatedAt,
    })
    await (urls.length
      ? panel.handleContentChanged(['a.mp4'])
      : panel.handleContentFileSelected({ relativePath: 'a.mp4' }))
    urls.push(panel.preview.mediaUrl.at(-1))
  }
  expect(urls).toEqual(['0', '0', '2'])
})

it('shows a page anew when its style sheet has changed', async () => {
  const panel = start()
  await panel.handlePreviewDocument(open('/home/me/a/createContent/页/a.html', { mode: 'html' }))
  host.agentContentPreview.mockResolvedValue({
    success: true,
    mode: 'html',
    url: 'http://127.0.0.1:1/a?v=2',
    size: 5,
    updatedAt: 7,
  })
  for (const path of ['页/周报.md', '另一页/a.css']) await panel.handleContentChanged([path])
  expect(host.agentContentPreview).not.toHaveBeenCalled()
  for (const version of ['2', '3']) {
    host.agentContentPreview.mockResolvedValue({
      success: true,
      mode: 'html',
      url: `http://127.0.0.1:1/a?v=${version}`,
      size: 5,
      updatedAt: 7,
    })
    await panel.handleContentChanged(['页/css/a.css'])
    expect(panel.preview.htmlUrl.at(-1)).toBe(version)
  }
})

it('finds what a colleague made for the answer', async () => {
  const statLocalPath = vi.fn(async ({ workspace = '' }) => ({ success: true, exists: workspace === '/home/me/b' }))
  vi.stubGlobal('launcher', {
    ...host,
    statLocalPath,
    readMarkdownFile: async ({ workspace = '', targetPath = '' }) => ({
      success: true,
      content: '第52周',
      path: `${workspace}/${targetPath}`,
    }),
  })
  const panel = start({ colleagues: () => [agents.b!] })
  await panel.handlePreviewDocument(open('createContent/第52周经营周报.md'))
  expect(panel.preview).toMatchObject({
    rawContent: '第52周',
    workspacePath: '/home/me/b',
    agentContentAgentId: 'b',
    agentContentRelativePath: '第52周经营周报.md',
  })
})

describe('sharing', () => {
  it('uploads a document once, and again when it says something else', async () => {
    const panel = start()
    // The cover may be another photo by now.
    const cover = '![封面](封面.jpg)'
    for (const text of ['一', '一', cover, cover, '二']) {
      files.set('/a.md', text)
      await panel.handlePreviewDocument(open('/a.md'))
      await panel.shareDocumentPreview()
      panel.closeWorkspacePanel()
    }
    expect([uploadMarkdown.mock.calls.length, host.writeClipboardText.mock.calls.length]).toEqual([4, 5])
    await panel.handlePreviewDocument(open('/a.md'))
    await panel.reloadDocumentPreview()
    await panel.shareDocumentPreview()
    expect(uploadMarkdown).toHaveBeenCalledTimes(5)
  })

  it('shares and shows the price that the agent has written since, also of a file outside its results', async () => {
    const panel = start()
    files.set('/手卡.md', '￥61.9')
    await panel.handlePreviewDocument(open('/手卡.md'))
    files.set('/手卡.md', '￥41.9')
    await panel.shareDocumentPreview()
    expect(uploadMarkdown).toHaveBeenCalledWith(expect.objectContaining({ content: '￥41.9' }))
    await panel.followNamedFile()
    expect(panel.preview).toMatchObject({ rawContent: '￥41.9', name: '/手卡.md', loading: false })
  })

  it('says who the main agent is, not what the machine calls it', async () => {
    agents.main = { id: 'main', displayName: 'main', workspace: '/home/me/main' } as AgentRecord
    active = 'main'
    const panel = start()
    await panel.handlePreviewDocument(open('/a.md'))
    await panel.shareDocumentPreview()
    expect(uploadMarkdown).toHaveBeenCalledWith(expect.objectContaining({ agentName: '全能助手·quel' }))
  })

  it('keeps the pages of two agents apart', async () => {
    files.set('createContent/a.html', '<p>')
    const panel = start()
    const urls = []
    for (const workspacePath of ['/home/me/a', '/home/me/b', '/home/me/a'])
      urls.push(await panel.ensureLocalHtmlShareUrl({ path: 'createContent/a.html', workspacePath }))
    expect(urls).toEqual(['a', 'b', 'a'].map((agent) => `https://share.example/home/me/${agent}/createContent/a.html`))
    expect(host.uploadLocalHtmlShare).toHaveBeenCalledTimes(2)
    // Its style sheet and its prices may say something else by now.
    for (const page of [
      '<link rel="stylesheet" href="a.css">',
      '<style>body { background: url("封面.jpg") }</style>',
      "<script>fetch('prices.json').then(show)</script>",
    ]) {
      host.uploadLocalHtmlShare.mockClear()
      files.set('createContent/a.html', page)
      for (const workspacePath of ['/home/me/a', '/home/me/a'])
        await panel.ensureLocalHtmlShareUrl({ path: 'createContent/a.html', workspacePath })
      expect(host.uploadLocalHtmlShare).toHaveBeenCalledTimes(2)
    }
  })

  it('is no success when nothing was copied', async () => {
    host.writeClipboardText.mockResolvedValueOnce(false)
    const panel = start()
    await panel.handlePreviewDocument(open('/a.md'))
    await panel.shareDocumentPreview()
    expect(toast.error).toHaveBeenCalledWith('生成分享链接失败')
    expect([vi.mocked(toast.success).mock.calls, panel.preview.shareBusy]).toEqual([[], ''])
  })
})

it.each([
  ['/HOME/me/a/createContent/x/报告.md', 'x/报告.md'],
  ['createContent\\x.md', 'x.md'],
  ['notes/createContent/a/b.md', 'a/b.md'],
  ['createContent/../secret.md', ''],
  ['/home/me/b/createContent/x.md', ''],
  ['~/b/createContent/x.md', ''],
])('%s lies in the results at %j', (path, place) => {
  expect(resolvePreviewContentRelativePath(path, '/home/me/a/')).toBe(place)
})

it.each([
  ['%E6%98%8E%E7%BB%86.xlsx', '月报/明细.xlsx'],
  ['../a%20b.md', 'a b.md'],
  ['100%25.md#top', '月报/100%.md'],
  ['EP.07#%E7%BB%88%E7%A8%BF.md', '月报/EP.07#终稿.md'],
  ['https://example.com/a.md', ''],
  ['/etc/passwd', ''],
  ['#top', ''],
])('%s beside a report is %j', (address, place) => {
  expect(resolveNeighbourPath('月报/六月.md', address)).toBe(place)
})
it('a report shows the pictures beside it', () => {
  const pictures = placePictures(
    '<p><img src="a.png"><img src="#032.png"><img src="https://example.com/b.png#032.png"></p>',
    'http://127.0.0.1:1/r.md?v=1',
  )
  expect(pictures).toBe(
    '<p><img src="http://127.0.0.1:1/a.png"><img src="http://127.0.0.1:1/%23032.png"><img src="https://example.com/b.png#032.png"></p>',
  )
})

it.each([
  [900, 740, 320, 320],
  [900, 1000, 680, 580],
  [100, 1500, 680, 680],
  [2000, 1500, 320, 1080],
  [2000, 0, 320, 2000],
])('%d px in a layout of %d px, %d wanted: %d', (width, total, wanted, result) => {
  expect(clampPanelWidth(width, total, wanted)).toBe(result)
})
