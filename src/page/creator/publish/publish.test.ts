import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { silenceActs } from '../../look/act.ts'
import Iconfont from '../../look/Iconfont.vue'
import { normalizeMyPublishedAgentEntry } from '../../market/publishedEntries.ts'
import { RequestError } from '../../service/envelope.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'
import { useUserStore } from '../../session/user.ts'
import { encodeCover, layOutCrop, movePicture, nameCover } from './cover.ts'
import { chooseVisibility, createPublishDraft, fillDraft, hasWork } from './draft.ts'
import { buildMarketEntry } from './entry.ts'
import PriceField from './PriceField.vue'
import { openAgentPublish } from './openAgentPublish.ts'
import { normalizePriceByType, resolvePricePayload } from './price.ts'
import { submitDraft } from './submission.ts'
import { uploadVideo } from './uploads.ts'
import {
  extractAgentIntroductionResult,
  extractAgentPublishPolishResult,
  preprocessPolishedHtml,
} from './workflowAnswers.ts'

const { request } = vi.hoisted(() => ({ request: { get: vi.fn(), post: vi.fn() } }))
vi.mock('../../service/request.ts', async (original) => ({ ...(await original<object>()), request }))
vi.mock('../../service/ossUpload.ts', async (original) => ({ ...(await original<object>()), uploadFileToOss: vi.fn() }))
const opened = vi.hoisted(() => vi.fn())
vi.mock('../../look/openDialog.ts', () => ({ openDialog: opened }))

const writer = { id: 'writer', displayName: '周报助手', avatarUrl: 'file:///home/me/workspace/a.png' } as AgentRecord
const other = { id: 'other', displayName: '别的', avatarUrl: 'https://x.example/o.png' } as AgentRecord
const published = normalizeMyPublishedAgentEntry({
  agent: {
    id: '7',
    agentName: '周报',
    summary: '写周报',
    description: '<p>每周一</p>',
    icon: 'https://x.example/i.png',
    price: 9.9,
    priceType: 2,
    coverImage: 'https://x.example/c.png',
    categoryId: 3,
  },
  versions: [
    {
      id: 1,
      auditStatus: 1,
      createTime: '2026-05-01 08:00:00',
      packageUrl: 'https://x.example/writer-u-42-package-ab1.zip',
    },
  ],
})

function begin(entry?: typeof published, { allowsCash = true } = {}) {
  const draft = createPublishDraft({ agents: [other, writer], allowsCash, agentId: 'writer', ...(entry && { entry }) })
  fillDraft(draft, writer)
  return draft
}
function complete() {
  const draft = begin()
  Object.assign(draft.form, {
    intro: '写周报',
    description: '<p>每周一</p>',
    price: '9.',
    priceType: 2,
    coverImage: 'https://x.example/c.png',
    categoryId: '3',
  })
  return draft
}

it.each([
  ['007', 2, '7'],
  ['.5', 2, '0.5'],
  ['9.99', 2, '9.9'],
  ['9.', 2, '9.'],
  ['1.2.3', 2, '1.2'],
  ['abc', 2, ''],
  ['12.7', 1, '12'],
  ['0019', 1, '19'],
  ['000', 1, '0'],
  ['x', 1, ''],
  ['500-800', 1, '500'],
  ['1,280积分', 1, '1280'],
  ['39。9', 2, '39.9'],
  ['￥９．９', 2, '9.9'],
] as const)('the price %s of type %i reads %s', (typed, type, written) => {
  expect(normalizePriceByType(typed, type)).toBe(written)
})

it.each([
  ['12元/3次', 2, '12'],
  ['12.5', 1, '12'],
  ['39。9', 2, '39.9'],
  ['1,280积分', 1, '1280'],
] as const)('typed sign by sign, %s of type %i is seen whole, and then as %s', async (text, priceType, price) => {
  const draft = createPublishDraft({ agents: [writer], allowsCash: true })
  draft.form.priceType = priceType
  const field = mount(PriceField, { props: { draft }, global: { components: { Iconfont }, plugins: [createPinia()] } })
  const input = field.find('input')
  for (const sign of text) await input.setValue(input.element.value + sign)
  expect([input.element.value, draft.form.price]).toEqual([text, price])
  await input.trigger('blur')
  expect(input.element.value).toBe(price)
})

it('prices are sent in cents or in points', () => {
  expect(resolvePricePayload('09.95', 2)).toEqual({
    text: '9.9',
    price: 9.9,
    priceType: 2,
    priceAmountCent: 990,
    pricePoints: null,
  })
  expect(resolvePricePayload('12.7', 1)).toEqual({
    text: '12',
    price: 12,
    priceType: 1,
    priceAmountCent: null,
    pricePoints: 12,
  })
})

describe('a form', () => {
  it('begins with the agent, but never with a path of this machine', () => {
    expect(begin()).toMatchObject({ agentId: 'writer', form: { name: '周报助手', logoUrl: '', price: '' } })
  })

  it('shares nothing with the one before', () => {
    begin().form.attachments.push({ name: '说明书.pdf', url: 'https://x.example/a.pdf', fileType: '', size: 1 })
    expect(begin().form.attachments).toEqual([])
  })

  it('for a next version knows the agent by its package, and chooses no other one', () => {
    expect(begin(published)).toMatchObject({
      agentId: 'writer',
      form: { name: '周报', price: '9.9', priceType: 2, categoryId: '3', logoUrl: 'https://x.example/i.png' },
    })
    expect(createPublishDraft({ agents: [other], allowsCash: true, entry: published }).agentId).toBe('')
  })

  it('begins without a price where the last one was in another unit', () => {
    expect(begin(published, { allowsCash: false }).form).toMatchObject({ price: '', priceType: 1 })
  })

  it('keeps what was written for an agent, and gets what was uploaded for it, while another one is looked at', async () => {
    const draft = begin()
    expect(hasWork(draft)).toBe(false)
    draft.form.intro = '写周报'
    let finish!: (done: { url: string }) => void
    vi.mocked(uploadFileToOss).mockReturnValue(
      new Promise((resolve) => {
        finish = resolve as typeof finish
      }),
    )
    const uploading = uploadVideo(draft, new File(['x'], '演示.mp4', { type: 'video/mp4' }), () => undefined)
    fillDraft(draft, other)
    expect([draft.form.name, draft.form.intro, draft.uploads.video, hasWork(draft)]).toEqual(['别的', '', false, true])
    finish({ url: 'https://x.example/v.mp4' })
    await uploading
    expect(draft.form.videoUrl).toBe('')
    fillDraft(draft, writer)
    expect(draft).toMatchObject({
      form: { intro: '写周报', videoUrl: 'https://x.example/v.mp4', videoName: '演示.mp4' },
      uploads: { video: false },
    })
  })

  it('for one requirement has no price of its own', () => {
    const { form } = complete()
    chooseVisibility(form, 'SPECIFIC_REQUIREMENT', '88')
    expect(form).toMatchObject({ price: '0', priceType: 1, categoryId: '99', relatedDemandId: '88' })
    chooseVisibility(form, 'PUBLIC')
    expect(form).toMatchObject({ price: '', categoryId: '', relatedDemandId: '' })
  })

  it.each([
    [{ name: ' ' }, '请填写智能体名称'],
    [{ name: '一二三四五六七八九十一' }, '智能体名称不能超过 10 个字符'],
    [{ intro: '' }, '请填写一句话介绍'],
    [{ description: '<p>&nbsp;</p>' }, '请填写详细描述'],
    [{ price: '' }, '请填写售价'],
    [{ price: '0' }, '人民币售价必须大于 0'],
    [{ coverImage: '' }, '请上传封面图，或切换到「演示视频」上传视频'],
    [{ categoryId: '' }, '请选择分类'],
    [{ conversationLink: 'x y' }, '请输入有效的对话链接'],
    [{ conversationLink: 'ftp://x.example' }, '对话链接必须是 http 或 https 地址'],
  ])('with %j is refused: %s', (wrong, text) => {
    const draft = complete()
    Object.assign(draft.form, wrong)
    expect(() => buildMarketEntry(draft, '')).toThrow(text)
  })

  it('with a picture alone says enough', () => {
    const draft = complete()
    draft.form.description = '<p><img src="https://x.example/a.png"></p>'
    expect(buildMarketEntry(draft, ' 林小满 ')).toMatchObject({ publisherName: '林小满', price: 9, demoVideoUrl: '' })
  })
})

describe('a submission', () => {
  const launcher = {
    agentCoreMemory: vi.fn(),
    agentSessionIntroSummaryWrite: vi.fn(),
    agentMarketExportPackage: vi.fn(),
    buildValues: { workflows: { baseUrl: 'https://flow.example', agentIntroduction: 'key' } },
  }
  beforeEach(() => {
    vi.clearAllMocks()
    setActivePinia(createPinia())
    useUserStore().$patch({ userId: '42', token: 't' })
    launcher.agentCoreMemory.mockResolvedValue({ success: true, content: '会写周报' })
    launcher.agentSessionIntroSummaryWrite.mockResolvedValue({ success: true })
    launcher.agentMarketExportPackage.mockResolvedValue({ success: true, packageUrl: 'https://x.example/p1.zip' })
    vi.stubGlobal('launcher', launcher)
    vi.stubGlobal('fetch', async () =>
      Response.json({
        data: { outputs: { result: '{"name":"周报助手","question":"谁？,做什么？\\n谁？,何时？,哪里？"}' } },
      }),
    )
    request.post.mockResolvedValue({ code: 200, data: {} })
  })

  it('sends what was checked, whatever is typed meanwhile', async () => {
    const draft = complete()
    launcher.agentMarketExportPackage.mockImplementation(async () => {
      Object.assign(draft.form, { name: '', price: '0' })
      return { success: true, packageUrl: 'https://x.example/p1.zip' }
    })
    expect(await submitDraft(draft)).toBe('已提交发布申请')
    expect(launcher.agentSessionIntroSummaryWrite).toHaveBeenCalledWith({
      agentId: 'writer',
      summary: { name: '周报助手', questions: ['谁？', '做什么？', '何时？'] },
    })
    expect(launcher.agentMarketExportPackage).toHaveBeenCalledWith(
      expect.objectContaining({ agentId: 'writer', packageDisplayName: '周报助手', packageAvatar: '' }),
    )
    const [path, body] = request.post.mock.lastCall!
    expect([path, Object.keys(body).length, body.agentName, body.price]).toEqual([
      '/agent-market/publish',
      18,
      '周报助手',
      9,
    ])
  })

  it('of one account does not go out under the next', async () => {
    launcher.agentMarketExportPackage.mockImplementation(async () => {
      silenceActs()
      return { success: true, packageUrl: 'https://x.example/p1.zip' }
    })
    await expect(submitDraft(complete())).rejects.toMatchObject({ isCalledOff: true })
    expect(request.post).not.toHaveBeenCalled()
  })

  it('whose answer was lost is looked up, and not sent twice', async () => {
    const lost = new RequestError('网络连接失败，请检查网络后重试')
    const list = (packageUrl: string) => ({
      code: 200,
      data: { records: [{ agent: { id: 9 }, versions: [{ packageUrl }] }] },
    })
    request.post.mockRejectedValue(lost)
    request.get
      .mockResolvedValueOnce(list('https://x.example/p1.zip'))
      .mockResolvedValueOnce(list('https://x.example/older.zip'))
      .mockRejectedValueOnce(lost)
    expect(await submitDraft(complete())).toBe('已提交发布申请')
    await expect(submitDraft(complete())).rejects.toThrow('网络连接失败')
    await expect(submitDraft(complete())).rejects.toThrow('没有收到平台的回复')
  })

  it('that failed behind the scenes is not given up by an Esc that was meant for something else', async () => {
    await openAgentPublish({ allowsCash: true })
    const draft = complete()
    draft.isShown = false
    request.post.mockRejectedValue(new RequestError('名称已被使用', { code: 400 }))
    await opened.mock.lastCall![1].submit(draft)
    expect(opened.mock.lastCall![1]).toMatchObject({ confirmText: '回到表单', cancelText: '放弃', insists: true })
  })

  it('waits for uploads, and for the same agent on its way', async () => {
    const draft = complete()
    draft.uploads.cover = true
    await expect(submitDraft(draft)).rejects.toThrow('封面图上传中，请稍后再提交')
    draft.uploads.cover = false
    const first = submitDraft(draft)
    await expect(submitDraft(complete())).rejects.toThrow('正在提交')
    await first
  })
})

describe('what the workflows write', () => {
  it('is found in whatever it is wrapped', () => {
    const answer = {
      data: {
        id: 1,
        outputs: {
          text: JSON.stringify({ summary: '写周报', keywords: '#周报， #零售, #一个十分非常特别长的关键字呀' }),
        },
      },
    }
    expect(extractAgentPublishPolishResult(answer)).toEqual({
      name: '',
      summary: '写周报',
      description: '',
      tags: ['周报', '零售', '一个十分非常特别长的关键'],
    })
    const bury = (depth: number): unknown => (depth === 0 ? { name: '周报' } : { data: bury(depth - 1) })
    expect([6, 7].map((depth) => extractAgentPublishPolishResult(bury(depth))?.name)).toEqual(['周报', undefined])
    expect(extractAgentIntroductionResult({ result: '写好了' })).toBeUndefined()
  })

  it.each([
    ['```html\n<p>好</p>\n```', '<p>好</p>'],
    ['&lt;p&gt;A &amp;amp; B&lt;/p&gt;', '<p>A &amp; B</p>'],
    ['<p>1 &lt;b 2</p>', '<p>1 &lt;b 2</p>'],
  ])('%j becomes %j', (written, html) => {
    expect(preprocessPolishedHtml(written)).toBe(html)
  })
})

describe('a cover', () => {
  const { shown, frame } = layOutCrop({ width: 400, height: 400 }, { width: 800, height: 420 })

  it('always fills its frame', () => {
    expect(frame).toEqual({ x: 190, y: (420 - 236.25) / 2, width: 420, height: 236.25 })
    expect(movePicture(shown, frame, { zoom: 0.5 })).toMatchObject({ width: 420 })
    const corner = movePicture(movePicture(shown, frame, { zoom: 2 }), frame, { by: { x: 5000, y: -5000 } })
    expect([corner.x, corner.y + corner.height]).toEqual([frame.x, frame.y + frame.height])
    expect(movePicture(corner, frame, { zoom: 0.5 })).toMatchObject({ x: frame.x, width: 420 })
  })

  const sizes: Record<string, number> = {
    'image/png 0.92': 900,
    'image/jpeg 0.82': 400,
    'image/jpeg 0.72': 300,
    'image/jpeg 0.92': 500,
  }
  const encode = async (type: string, quality: number) =>
    new Blob([new Uint8Array(sizes[`${type} ${quality}`] ?? 450)], { type })
  it.each([
    ['image/png', 300, 'image/jpeg', 300],
    ['image/png', 0, 'image/png', 900],
    ['image/gif', 460, 'image/jpeg', 450],
    ['image/webp', 400, 'image/jpeg', 400],
  ])('cut from a %s of %i is a %s of %i', async (type, size, kind, bytes) => {
    const cover = await encodeCover(encode, { type, size })
    expect([cover.type, cover.size]).toEqual([kind, bytes])
  })

  it('that cannot be made small enough is refused', async () => {
    await expect(encodeCover(encode, { type: 'image/png', size: 200 })).rejects.toThrow('裁剪后图片仍大于原图')
    expect(['封面.v2.PNG', ' '].map((name) => nameCover(name, 'image/jpeg'))).toEqual([
      '封面.v2-16x9.jpg',
      'cover-16x9.jpg',
    ])
  })
})
