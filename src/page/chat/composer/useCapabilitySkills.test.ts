import { effectScope, ref } from 'vue'
import { beforeEach, expect, it, vi } from 'vitest'
import type { SkillPage, SkillQuery } from '../../skills/catalogueClient.ts'
import { useCapabilitySkills } from './useCapabilitySkills.ts'

const settle = () => vi.advanceTimersByTimeAsync(0)
const summary = (...codes: string[]) => ({
  allCount: 0,
  unclassifiedCount: 0,
  items: codes.map((code) => ({ code }) as never),
})
const asked: {
  query: SkillQuery
  signal: AbortSignal
  answer: (slugs: string, more?: Partial<SkillPage>) => Promise<unknown>
  fail: () => Promise<unknown>
}[] = []
const fetchCapabilities = vi.fn(async () => summary('image', 'video') as never)
const agentId = ref('a')
let isReadable = true
const start = () =>
  effectScope().run(() =>
    useCapabilitySkills({
      agentId,
      installedSkills: ref([{ id: 7, slug: 'x' }]),
      loadInstalledSkills: async () => isReadable,
      fetchCapabilities,
      fetchSkills: (query, { signal }) =>
        new Promise((resolve, reject) => {
          asked.push({
            query,
            signal,
            fail() {
              reject(new Error('坏了'))
              return settle()
            },
            answer(slugs, more) {
              const records = [...slugs].map((slug) => ({ slug, title: slug }))
              resolve({
                records,
                total: 50,
                pageNum: query.pageNum!,
                pageSize: 24,
                hasMore: true,
                capabilitySummary: null,
                ...more,
              })
              return settle()
            },
          })
        }),
    }),
  )!
const slugs = ({ page }: ReturnType<typeof start>) => page.value.records.map(({ slug }) => slug).join('')

beforeEach(() => {
  vi.useFakeTimers()
  fetchCapabilities.mockClear()
  asked.length = 0
  agentId.value = 'a'
})

it('asks once for a word that is typed quickly, and drops what comes for the letters before', async () => {
  const skills = start()
  skills.open('image')
  await settle()
  for (const word of ['a', 'ab', 'abc ']) skills.keyword.value = word
  expect([asked[0]!.signal.aborted, skills.loading.value]).toEqual([true, true])
  await asked[0]!.answer('old')
  await vi.advanceTimersByTimeAsync(250)
  expect(asked.map(({ query }) => query.keyword)).toEqual(['', 'abc'])
  await asked[1]!.answer('new')
  expect([slugs(skills), skills.loading.value, asked[1]!.query.installedIds]).toEqual(['new', false, [7]])
})

it('pages until nothing new comes, and asks again for a page that failed', async () => {
  const skills = start()
  skills.open('image')
  await settle()
  await asked[0]!.answer('ab')
  void skills.loadMore()
  await asked[1]!.fail()
  expect([slugs(skills), skills.error.value]).toEqual(['ab', '坏了'])
  skills.retry()
  await asked[2]!.answer('bc')
  void skills.loadMore()
  await asked[3]!.answer('')
  expect([slugs(skills), asked.map(({ query }) => query.pageNum), skills.page.value.hasMore]).toEqual([
    'abc',
    [1, 2, 2, 3],
    false,
  ])
})

it('shows what it knows while it asks again, for a minute', async () => {
  const skills = start()
  skills.open('image')
  await settle()
  await asked[0]!.answer('ab')
  skills.open('video')
  await settle()
  skills.open('image')
  await settle()
  expect([slugs(skills), skills.refreshing.value]).toEqual(['ab', true])
  await vi.advanceTimersByTimeAsync(60_000)
  skills.open('image')
  await settle()
  expect([slugs(skills), skills.loading.value]).toEqual(['', true])
  agentId.value = 'b'
  expect(skills.activeCode.value).toBe('')
})

it('takes the summary of a page for newer than a question that is under way', async () => {
  let answer: (summary: object) => void = () => {}
  fetchCapabilities.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = resolve as never
      }),
  )
  const skills = start()
  void skills.loadCapabilities()
  void skills.loadCapabilities({ force: true })
  skills.open('image')
  await settle()
  await asked[0]!.answer('a', { capabilitySummary: summary('image') })
  answer(summary('old'))
  await settle()
  expect([skills.capabilities.value, fetchCapabilities.mock.calls.length]).toEqual([[{ code: 'image' }], 1])
  await skills.loadCapabilities()
  expect(fetchCapabilities).toHaveBeenCalledTimes(1)
  skills.refresh()
  await settle()
  await asked[1]!.answer('a', { capabilitySummary: summary('video') })
  expect(skills.activeCode.value).toBe('')
})

it('tells that the installed skills could not be read', async () => {
  isReadable = false
  const skills = start()
  skills.open('image')
  await settle()
  expect([skills.error.value, skills.loading.value, asked.length]).toEqual(['读取已安装技能失败，请重试', false, 0])
})
