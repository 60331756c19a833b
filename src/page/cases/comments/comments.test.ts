import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import * as confirm from '../../look/confirm.ts'
import Iconfont from '../../look/Iconfont.vue'
import type { Page } from '../../look/pages.ts'
import { toast } from '../../look/toast.ts'
import { RequestError } from '../../service/envelope.ts'
import { useUserStore } from '../../session/user.ts'
import CommentTree from './CommentTree.vue'
import { formatCaseTime, insertComment, patchComment, readComments, removeComment } from './comments.ts'
import { useComments, type Comments } from './useComments.ts'

beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
})

const roots = () =>
  readComments([
    {
      id: 1,
      userId: 7,
      nickname: '林小满',
      content: '好用',
      isLiked: 1,
      praiseCount: 2,
      replies: [{ id: 2, userId: 8, userName: '老陈', content: '同感', replyToUserName: '林小满' }],
    },
    { id: '3', userName: ' ', children: [{ id: 4 }] },
    { content: '没有编号' },
    null,
  ])

it('changes one comment and leaves the others the same', () => {
  const [first, second] = roots()
  expect([
    first!.userName,
    first!.liked,
    first!.likeCount,
    second!.userName,
    second!.replies[0]!.id,
    roots().length,
  ]).toEqual(['林小满', true, 2, '用户', '4', 2])
  const added = readComments([{ id: 9 }])[0]!
  expect(insertComment([first!, second!], added)).toEqual([added, first, second])
  const answered = insertComment([first!, second!], added, '4')
  expect([answered[0] === first, answered[1]!.replies.map(({ id }) => id)]).toEqual([true, ['4', '9']])
  expect(insertComment([first!], added, 'gone')).toEqual([first])
  const patched = patchComment([first!, second!], '2', { liked: true })
  expect([patched[0]!.replies[0]!.liked, patched[0] === first, patched[1] === second]).toEqual([true, false, true])
  expect(removeComment([first!, second!], '2').map(({ replies }) => replies.length)).toEqual([0, 1])
  expect(removeComment([first!, second!], '1')).toEqual([second])
})

it('tells when something was said', () => {
  vi.useFakeTimers({ now: Date.parse('2026-12-30T12:00:00+08:00') })
  expect(
    [
      '2026-12-30 11:59:01',
      '2026-12-30 12:00:09',
      '2026-12-30 11:58:59',
      '2026-12-29 12:01:00',
      '2026-12-28 00:00:00',
      '昨天',
      null,
    ].map(formatCaseTime),
  ).toEqual(['刚刚', '刚刚', '1分钟前', '23小时前', '12-28', '昨天', ''])
  vi.useRealTimers()
})

function open() {
  let comments!: Comments
  const subject = ref('501')
  const said = vi.spyOn(toast, 'success').mockReturnValue(undefined as never)
  const calls = {
    kind: 'application',
    texts: { loadFailure: '读取失败', postFailure: '发表失败', posted: '评价已发布' },
    load: vi.fn((_id: string, pageNum: number) =>
      Promise.resolve({
        records: [
          {
            id: 10 + pageNum,
            userId: 7,
            userName: '林小满',
            content: '好用',
            likeCount: 3,
            replies: [{ id: 5, userName: '老陈', content: '同感' }],
          },
        ],
        pageNum,
        total: 2,
        hasMore: pageNum < 2,
      } as Page<object>),
    ),
    post: vi.fn(() => Promise.resolve({ id: 99, content: '新的' } as unknown)),
    like: vi.fn(() => Promise.resolve({ liked: true })),
    remove: vi.fn(() => Promise.resolve()),
  }
  const screen = mount(
    defineComponent(() => {
      comments = useComments(calls, () => subject.value)
      return () => h(CommentTree, { comments, ownUserId: '7' }, { default: () => '还没有评价' })
    }),
    { global: { components: { Iconfont } } },
  )
  const findButtons = (label: string) =>
    screen.findAll('button').filter((button) => (button.attributes('title') ?? button.text()) === label)
  const press = (label: string, at = 0) => findButtons(label)[at]!.trigger('click').then(flushPromises)
  return { screen, calls, subject, said, press, comments: () => comments }
}

it('answers a reply under its root, begins again after a post, and keeps the text of one that failed', async () => {
  const { calls, comments, press, said } = open()
  await flushPromises()
  await comments().list.more()
  await press('回复', 1)
  comments().draft = ' 谢谢 '
  calls.post.mockRejectedValueOnce(new Error('含有敏感词'))
  await comments().posting.start()
  expect(comments().draft).toBe(' 谢谢 ')
  await comments().posting.start()
  expect(calls.post).toHaveBeenLastCalledWith('501', '谢谢', {
    comment: expect.objectContaining({ id: '5' }),
    root: expect.objectContaining({ id: '11' }),
  })
  expect([
    comments().draft,
    comments().answered,
    comments().list.records.map(({ id }) => id),
    said.mock.lastCall,
  ]).toEqual(['', undefined, ['11'], ['评价已发布']])
})

it('shows what was posted also when the list cannot be had again, and nothing of it under another thing', async () => {
  const { calls, comments, subject } = open()
  await flushPromises()
  calls.load.mockRejectedValueOnce(new Error('服务繁忙'))
  comments().draft = '新的'
  await comments().posting.start()
  expect([
    comments().list.records.map(({ id }) => id),
    comments().list.total,
    comments().list.failure,
    comments().list.hasMore,
  ]).toEqual([['99', '11'], 3, '', true])
  comments().draft = '晚到'
  const late = comments().posting.start()
  subject.value = '502'
  await late
  await flushPromises()
  expect(comments().list.records.map(({ id }) => id)).toEqual(['11'])
})

it('turns a heart once the service agrees, and deletes own comments after a question', async () => {
  const { screen, calls, press } = open()
  await flushPromises()
  await press('点赞')
  const heart = screen.find('[aria-pressed=true]')
  expect([heart.classes('is-bursting'), heart.text()]).toEqual([true, '3'])
  const ask = vi.spyOn(confirm, 'askToConfirm').mockResolvedValueOnce(false).mockResolvedValue(true)
  expect(screen.findAll('button').filter((button) => button.text() === '删除')).toHaveLength(1)
  await press('删除')
  expect([ask.mock.lastCall![0].text, calls.remove.mock.calls.length]).toEqual([
    '删除后不可恢复，这条评价下的 1 条回复也会一并删除。',
    0,
  ])
  calls.load.mockResolvedValue({ records: [], pageNum: 1, total: 0, hasMore: false })
  await press('删除')
  expect([calls.remove.mock.lastCall, screen.text()]).toEqual([['11'], '还没有评价'])
})

it('posts nothing twice when only the answer was lost', async () => {
  const { calls, comments } = open()
  await flushPromises()
  useUserStore().userId = '7'
  calls.post.mockRejectedValue(new RequestError('网络连接失败，请检查网络后重试'))
  const own = (id: number) => ({ records: [{ id, userId: 7, content: '好用' }], pageNum: 1, total: 1, hasMore: false })
  calls.load.mockResolvedValueOnce(own(11)).mockResolvedValueOnce(own(12))
  comments().draft = '好用'
  expect([await comments().posting.start(), comments().draft]).toEqual([false, '好用'])
  expect([await comments().posting.start(), comments().draft]).toEqual([true, ''])
})

it('whoever looks at another place finds their words again, and whom they answer, until these are posted', async () => {
  const first = open()
  await flushPromises()
  await first.press('回复', 1)
  first.comments().draft = '用了三个月，很顺手'
  await flushPromises()
  first.screen.unmount()

  const again = open()
  expect([again.comments().draft, again.comments().answered?.comment.id]).toEqual(['用了三个月，很顺手', '5'])
  // They leave again before the service has answered.
  const posting = again.comments().posting.start()
  again.screen.unmount()
  await posting
  expect(open().comments().draft).toBe('')
})

it('a pasted text is not cut: who sends it hears that it is too long, and it stays', async () => {
  const { calls, comments } = open()
  await flushPromises()
  const failed = vi.spyOn(toast, 'error').mockReturnValue(undefined as never)
  comments().draft = `${'好'.repeat(501)}\n`
  expect(await comments().posting.start()).toBe(false)
  expect([failed.mock.lastCall![0], comments().draft.length, calls.post.mock.calls.length]).toEqual([
    '最多 500 个字，现在有 501 个，请删减后再发送',
    502,
    0,
  ])
})

it.each([
  ['is gone', 12, true],
  ['is still there, on another page', 11, false],
])('a deletion whose answer was lost has succeeded when the comment %s', async (_, remaining, isDone) => {
  const { calls, comments } = open()
  await flushPromises()
  vi.spyOn(confirm, 'askToConfirm').mockResolvedValue(true)
  calls.remove.mockRejectedValue(new RequestError('网络连接失败，请检查网络后重试'))
  const pages = [{ id: 9 }, { id: remaining }].map((root, at) => ({
    records: [root],
    pageNum: at + 1,
    total: 2,
    hasMore: at === 0,
  }))
  calls.load.mockImplementation(async (_id, pageNum) => pages[pageNum - 1] as never)
  expect(await comments().removing.start(comments().list.records[0]!)).toBe(isDone)
})
