import { beforeEach, expect, it, vi } from 'vitest'
import { resolveExternalBrowserUrl } from '../text/externalLink.ts'
import { runAgentIntroductionWorkflow, runSkillRecommendationWorkflow } from './workflow.ts'

const answer = vi.fn((_address: string, _init: RequestInit) =>
  Promise.resolve(Response.json({ data: { status: 'succeeded' } })),
)

beforeEach(() => {
  answer.mockClear()
  vi.stubGlobal('fetch', answer)
  vi.stubGlobal('launcher', {
    buildValues: { workflows: { baseUrl: 'https://flow.example//', skillRecommendation: ' key ' } },
  })
})

it('runs a workflow and hands back its whole answer', async () => {
  expect(await runSkillRecommendationWorkflow({ content: 7, query: '画图' })).toEqual({ data: { status: 'succeeded' } })
  const [address, { headers, body }] = answer.mock.lastCall!
  expect(address).toBe('https://flow.example/v1/workflows/run')
  expect(headers).toMatchObject({ Authorization: 'Bearer key' })
  expect(JSON.parse(String(body))).toEqual({
    inputs: { content: '7', query: '画图', installed_skills: '' },
    response_mode: 'blocking',
    user: '',
  })
})

it('sends nothing without its settings, and tells of a failed run', async () => {
  await expect(runAgentIntroductionWorkflow({ content: '' })).rejects.toThrow('缺少 Dify API Key')
  vi.stubGlobal('launcher', {})
  await expect(runSkillRecommendationWorkflow({})).rejects.toThrow('缺少工作流服务地址')
  expect(answer).not.toHaveBeenCalled()
  vi.stubGlobal('launcher', {
    buildValues: { workflows: { baseUrl: 'https://flow.example', skillRecommendation: 'key' } },
  })
  answer.mockResolvedValueOnce(Response.json({ data: { status: ' FAILED ', error: '额度用完' } }))
  await expect(runSkillRecommendationWorkflow({})).rejects.toThrow('额度用完')
  answer.mockResolvedValueOnce(Response.json({ data: { status: 'failed' } }))
  await expect(runSkillRecommendationWorkflow({})).rejects.toThrow('推荐技能失败')
  answer.mockResolvedValueOnce(Response.json({ message: 'no' }, { status: 401 }))
  await expect(runSkillRecommendationWorkflow({})).rejects.toMatchObject({ message: 'no', status: 401 })
})

it.each([
  ['HTTPS://Example.COM', 'https://example.com/'],
  ['http://127.0.0.2/a', 'http://127.0.0.2/a'],
  ['http://localhost:18789/', ''],
  ['http://[::1]/', ''],
  ['https://127.0.0.1', ''],
  ['mailto:a@b.example', ''],
  ['file:///etc/passwd', ''],
  [' ', ''],
  [null, ''],
])('opens %s as %s', (value, address) => {
  expect(resolveExternalBrowserUrl(value)).toBe(address)
})

it('opens no address of the page itself, which is what a relative link leads to', () => {
  vi.stubGlobal('location', { href: 'http://page.example/#/chat', origin: 'http://page.example' })
  expect(['docs/a.html', '#a', '//other.example/a'].map(resolveExternalBrowserUrl)).toEqual([
    '',
    '',
    'http://other.example/a',
  ])
  vi.unstubAllGlobals()
})
