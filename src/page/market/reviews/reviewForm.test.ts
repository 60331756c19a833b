import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { toast } from '../../look/toast.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'
import { request } from '../../service/request.ts'
import { normalizeAgentEvaluationReviewRecord } from '../evaluationRecords.ts'
import { useComplaintImages } from './complaintImages.ts'
import { checkReviewText, refuseShareLink, useReviewForm, type ReviewMode } from './reviewForm.ts'

vi.mock('../../service/ossUpload.ts')
const upload = vi.mocked(uploadFileToOss)
const online = (name: string) =>
  ({ url: `https://files.example/${name}` }) as Awaited<ReturnType<typeof uploadFileToOss>>
const get = vi.spyOn(request, 'get')
const said: string[] = []
for (const tone of ['success', 'warning', 'error'] as const)
  vi.spyOn(toast, tone).mockImplementation((text) => {
    said.push(text)
  })
const settle = () =>
  new Promise((resolve) => {
    setTimeout(resolve)
  })
const file = (name: string, type = 'image/png') => new File(['x'], name, { type })

beforeEach(() => {
  said.length = 0
  upload.mockReset().mockImplementation(async (chosen) => online((chosen as File).name))
  get.mockReset().mockResolvedValue({ code: 200, data: {} })
})
function open(mode: ReviewMode, review?: object) {
  const scope = effectScope()
  return { scope, ...scope.run(() => useReviewForm(mode, review && normalizeAgentEvaluationReviewRecord(review)))! }
}

it.each<[ReviewMode, string, boolean]>([
  ['review', '', true],
  ['review', '只有五个字', false],
  ['review', '长'.repeat(501), false],
  ['edit', '这里刚刚好有十个字了', true],
  ['followUp', '一二三四五六七八九', false],
  ['followUp', ' 一二三四五六七八九十 ', true],
  ['reply', '   ', false],
  ['reply', '谢', true],
])('as %s "%s" can be sent: %s', (mode, text, isGood) => {
  expect(checkReviewText(mode, text) === '').toBe(isGood)
})

it('refuses a link that is too long, and cuts none', () => {
  const link = (length: number) => ` https://x.example/?k=${'a'.repeat(length - 21)}`
  expect([500, 501].map(link).map(refuseShareLink)).toEqual(['', '分享链接不能超过 500 个字符'])
})

it("offers a review's own tags until the service has spoken, and then keeps what both know", async () => {
  const review = { rating: 4, tags: ['响应快', '自己写的'], content: '原来的话' }
  const { offered, form, toggleTag } = open('edit', review)
  expect(offered.value).toEqual(['响应快', '自己写的', '实用性强', '输出质量高', '性价比高', '易上手', '值得回购'])
  get.mockResolvedValue({ code: 200, data: { tags: ['实用性强', '响应快', '便宜', '快'] } })
  form.rating = 5
  await settle()
  expect([offered.value, form.tags, form.content]).toEqual([
    ['实用性强', '响应快', '便宜', '快'],
    ['响应快'],
    '原来的话',
  ])
  for (const tag of ['便宜', '快', '实用性强', '便宜']) toggleTag(tag)
  expect([form.tags, said]).toEqual([['响应快', '快'], ['最多选择 3 个标签']])

  get.mockRejectedValue(new Error('服务繁忙'))
  const unheard = open('edit', review)
  await settle()
  expect([unheard.offered.value.includes('自己写的'), unheard.form.tags]).toEqual([false, ['响应快', '自己写的']])
})

it('uploads files one after another, and keeps those that came through', async () => {
  const { addFiles, form, read } = open('review')
  upload.mockImplementation(async (chosen) => {
    if ((chosen as File).name === 'b.png') throw new Error('网络断开')
    return online((chosen as File).name)
  })
  await addFiles([file('a.DOCX'), file('b.png'), file('c.png')])
  expect([read().attachments, said]).toEqual([
    [{ fileUrl: 'https://files.example/a.DOCX', fileName: 'a.DOCX', fileType: 'docx' }],
    ['网络断开'],
  ])
  expect(upload).toHaveBeenCalledTimes(2)
  upload.mockImplementation(async (chosen) => online((chosen as File).name))
  await addFiles(['d', 'e', 'f', 'g', 'h'].map((name) => file(name)))
  expect([form.attachments.map(({ fileName }) => fileName), said.slice(1)]).toEqual([
    ['a.DOCX', 'd', 'e'],
    ['附件最多上传 3 个，已自动忽略多余文件', '附件上传成功'],
  ])
})

it('takes files that are brought while others are on their way', async () => {
  const { addFiles, form } = open('review')
  await Promise.all(
    [
      ['a', 'b'],
      ['c', 'd'],
    ].map((names) => addFiles(names.map((name) => file(name)))),
  )
  expect([form.attachments.map(({ fileName }) => fileName), said]).toEqual([
    ['a', 'b', 'c'],
    ['附件上传成功', '附件最多上传 3 个，已自动忽略多余文件', '附件上传成功'],
  ])
})

it('says nothing of an upload that was given up with its form', async () => {
  const { addFiles, scope } = open('review')
  upload.mockImplementation(
    (_file, options) =>
      new Promise((_resolve, reject) => {
        options!.signal!.addEventListener('abort', () => reject(new Error('请求已取消')))
      }),
  )
  const adding = addFiles([file('a.png')])
  await nextTick()
  scope.stop()
  await adding
  expect(said).toEqual([])
})

it('takes pictures for a complaint all at once or not at all, and forgets those that were removed', async () => {
  const { images, add, remove, isUploading, hasFailed } = effectScope().run(useComplaintImages)!
  const large = file('large.png')
  Object.defineProperty(large, 'size', { value: 20 * 1024 * 1024 + 1 })
  let answer = (_name: string): void => undefined
  upload.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = (name) => resolve(online(name))
      }),
  )
  upload.mockRejectedValueOnce(new Error('网络断开'))
  add([file('slow.png'), file('lost.png'), file('a.pdf', 'application/pdf'), large, file('good.webp', 'image/webp')])
  await settle()
  expect([images.value.map(({ state }) => state), isUploading.value, hasFailed.value]).toEqual([
    ['uploading', 'fail', 'success'],
    true,
    true,
  ])
  add([file('1.png'), file('2.png'), file('3.png')])
  expect([images.value.length, said]).toEqual([
    3,
    ['仅支持上传图片附件', '图片大小不能超过 20MB', '网络断开', '最多只能上传 5 张图片'],
  ])
  for (const image of images.value.slice(0, 2)) remove(image)
  answer('slow.png')
  await settle()
  expect(images.value.map(({ url, state }) => [url, state])).toEqual([['https://files.example/good.webp', 'success']])
})
