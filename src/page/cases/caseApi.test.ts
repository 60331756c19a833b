import { beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import { deleteMarketCase, fetchMarketCaseDetail, fetchMarketCaseList, fetchMyMarketCases, publishMarketCase, readCasePage, readMyMarketCase, toggleMarketCaseLike, type CaseSubmission } from './caseApi.ts'

vi.mock('../service/request.ts', () => ({ request: { get: vi.fn(), post: vi.fn(), put: vi.fn(), delete: vi.fn() } }))
const answer = (data: unknown, code = 200) => ({ code, data })
beforeEach(() => { vi.resetAllMocks() })

const one = { id: 1 }
const twelve = Array.from({ length: 12 }, (_, id) => ({ id }))
it.each([
  [{ records: [one], pageNum: '2', pageSize: 10, total: 25 }, { records: [one], pageNum: 2, pageSize: 10, total: 25, totalPages: 3, hasMore: true }],
  [{ records: [one, null], totalPages: 1 }, { records: [one], pageNum: 1, pageSize: 12, total: 1, totalPages: 1, hasMore: false }],
  [[one], { records: [], pageNum: 1, pageSize: 12, total: 0, totalPages: 0, hasMore: false }],
  // Who cannot count may have more as long as the page came back full.
  [{ records: twelve, total: 'many' }, { records: twelve, pageNum: 1, pageSize: 12, total: 0, totalPages: 0, hasMore: true }],
])('reads the page %j', (data, page) => expect(readCasePage(data, { pageNum: 1, pageSize: 12 })).toEqual(page))

it('sends filters that say something, and page numbers that are some', async () => {
  vi.mocked(request.get).mockResolvedValue(answer(null))
  await fetchMarketCaseList({ categoryCode: ' office ', pageNum: 3.7, pageSize: -2 })
  await fetchMyMarketCases({ status: 0 })
  expect(vi.mocked(request.get).mock.calls.map(([path, options]) => [path, JSON.parse(JSON.stringify(options!.params))])).toEqual([
    ['/market-case/list', { pageNum: 3, pageSize: 20, categoryCode: 'office' }],
    ['/market-case/my-publish', { pageNum: 1, pageSize: 10, status: 0 }],
  ])
})

it('keeps any id within its step of the path, and sends nothing without one', async () => {
  vi.mocked(request.post).mockResolvedValue(answer({ liked: true }))
  // What the service does not tell must not wipe out what is known.
  expect(await toggleMarketCaseLike('../user?a=1#')).toEqual({ liked: true })
  expect(request.post).toHaveBeenCalledWith('/market-case/..%2Fuser%3Fa%3D1%23/like')
  await expect(deleteMarketCase(' ')).rejects.toThrow('案例 ID 不能为空')
  await expect(fetchMarketCaseDetail(undefined)).rejects.toThrow('案例 ID 不能为空')
  expect([request.get, request.delete].some((send) => vi.mocked(send).mock.calls.length > 0)).toBe(false)
})

const refused = { id: 7, title: 'shown', status: 1, latestAuditStatus: 2, latestAuditRemark: 'why' }
it.each([
  ['a version that was refused while an older one is shown', { ...refused, latestRevisionId: 5, revisions: [{ id: 6, auditStatus: 2, status: 9, revision: { title: 'sent' } }] }, [true, true], { title: 'sent', rejectedRevisionId: 6 }],
  ['the same, but nobody has the version any more', { ...refused, latestRevisionId: 5 }, [true, false], { title: 'shown', rejectedRevisionId: '' }],
  ['a case that never passed', refused, [false, true], { title: 'shown', rejectedRevisionId: '' }],
])('edits %s', (_, record, flags, target) => {
  const { requiresRejectedSubmission, rejectedSubmissionAvailable, editTarget } = readMyMarketCase(record)
  expect([requiresRejectedSubmission, rejectedSubmissionAvailable]).toEqual(flags)
  expect(editTarget).toMatchObject({ ...target, id: 7, marketCaseId: 7, status: 1, latestAuditStatus: 2, latestAuditRemark: 'why' })
})

it('is not published twice when the answer was lost, and an equal one from earlier is none that arrived', async () => {
  const lost = new RequestError('网络连接失败，请检查网络后重试')
  const submission = { title: '海报', description: '<p>一张</p>', coverImage: 'https://x.example/a.png', mediaItems: [{ url: 'https://x.example/b.png' }] } as unknown as CaseSubmission
  vi.mocked(request.post).mockRejectedValue(lost)
  const older = { ...submission, id: 1 }
  const publish = (...lists: (object[] | Error)[]) => {
    for (const records of lists) if (records instanceof Error) vi.mocked(request.get).mockRejectedValueOnce(records); else vi.mocked(request.get).mockResolvedValueOnce(answer({ records }))
    return publishMarketCase(submission)
  }
  await publish([older], [{ ...submission, id: 2 }, older])
  await expect(publish([older], [{ ...submission, id: 2, mediaItems: [] }, { ...submission, id: 3, description: '<p>另一张</p>' }, older])).rejects.toThrow('网络连接失败')
  await expect(publish([older], lost)).rejects.toThrow('请先在「我发布的案例」中确认')
  await expect(publish(new RequestError('维护中', { code: 500 }))).rejects.toThrow('请先在「我发布的案例」中确认')
  vi.mocked(request.post).mockClear()
  await expect(publish(lost)).rejects.toThrow('网络连接失败')
  expect(request.post).not.toHaveBeenCalled()
})
