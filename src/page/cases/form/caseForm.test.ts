import { expect, it } from 'vitest'
import { beginCaseForm, buildSubmission, refuseTag, switchMode, type CaseForm } from './caseForm.ts'

const image = (name: string) => ({ url: `https://a/${name}.png`, name, fileType: 'image/png', size: 5 })

it('tells one thing after another that has to be mended', () => {
  const form: CaseForm = {
    ...beginCaseForm(undefined), mode: 'website', title: '标'.repeat(21), description: '<p> &nbsp; </p><p></p>', referenceLink: 'ftp://a', tags: ['一二三四五六'],
  }
  const mend: [string, () => unknown][] = [
    ['请选择分类', () => { form.categoryCode = 'office' }],
    ['参考链接必须是 http 或 https 地址', () => { form.referenceLink = '随便写写' }],
    ['请输入有效的参考链接', () => { form.referenceLink = ' ' }],
    ['请填写网页链接', () => { form.referenceLink = ' https://a/b ' }],
    ['网页封面生成失败，请重试', () => { form.mode = 'image' }],
    ['请上传封面图', () => { form.coverImage = 'https://a/1.png' }],
    ['案例标题不能超过 20 字', () => { form.title = ' 标题 ' }],
    ['请填写案例描述', () => { form.description = `<p>${'字'.repeat(2001)}</p>` }],
    ['案例描述不能超过 2000 字', () => { form.description = `<p>${'字'.repeat(2000)}</p><script>alert(1)</script>` }],
    ['请至少上传一张图片', () => { form.images = [image('1')] }],
    ['单个标签最多 5 个字', () => { form.tags = ['海报'] }],
  ]
  for (const [text, change] of mend) {
    expect(buildSubmission(form)).toMatchObject({ lack: { text } })
    change()
  }
  form.attachments = [{ name: '稿.pdf', url: 'https://a/x', fileType: '', size: 0 }]
  expect(buildSubmission(form)).toEqual({ submission: {
    title: '标题', description: `<p>${'字'.repeat(2000)}</p>`, coverImage: 'https://a/1.png', categoryCode: 'office', mediaType: 1, mediaItems: [image('1')],
    referenceLink: 'https://a/b', attachments: [{ name: '稿.pdf', url: 'https://a/x' }], agentId: null, tags: ['海报'],
  } })
  expect(buildSubmission({ ...form, mode: 'website', agentId: '9007199254740993' })).toMatchObject({ submission: {
    mediaType: 3, mediaItems: [{ url: 'https://a/1.png', name: '网页封面', fileType: 'image/jpeg' }], attachments: [], tags: [], agentId: '9007199254740993',
  } })
  expect(buildSubmission({ ...form, mode: 'video', coverImage: '', video: image('v') })).toMatchObject({ submission: { mediaType: 2, coverImage: '', mediaItems: [image('v')] } })
})

it('begins with what a case brings along, as far as it fits', () => {
  const mediaItems = [{ name: '没有地址' }, ...Array.from({ length: 10 }, (_, at) => ({ url: `http://a/${at}.png` }))]
  const form = beginCaseForm({ id: 7, description: '第一行', mediaItems, tags: ['a', 'a', '一二三四五六', 'b', 'c', 'd', 'e', 'f'], attachments: [{ fileUrl: 'https://a/%E7%A8%BF.pdf?x=1' }], agentId: 12 })
  expect([form.images.length, form.images[0], form.coverImage]).toEqual([9, { url: 'https://a/0.png', name: '案例媒体 2', fileType: '' }, 'https://a/0.png'])
  expect([form.tags, form.attachments[0]!.name, form.agentId, form.description]).toEqual([['a', 'b', 'c', 'd', 'e'], '稿.pdf', 12, '<p>第一行</p>'])
  expect(beginCaseForm({ mediaType: '2', mediaItems })).toMatchObject({ mode: 'video', images: [], video: { url: 'https://a/0.png' }, coverImage: '' })
  expect(refuseTag(form.tags, 'f')).toBe('标签最多 5 个')
})

it('takes over only what another kind of case can show', () => {
  const form = { ...beginCaseForm(undefined), images: [image('1')], coverImage: 'https://a/own.png', tags: ['a'], attachments: [{ name: '', url: 'https://a/x', fileType: '', size: 0 }] }
  expect(switchMode(form, 'video')).toMatchObject({ images: [], coverImage: 'https://a/own.png', tags: ['a'], attachments: [{}] })
  expect(switchMode({ ...form, coverImage: image('1').url }, 'video').coverImage).toBe('')
  expect(switchMode(form, 'website')).toMatchObject({ coverImage: '', tags: [], attachments: [] })
})
