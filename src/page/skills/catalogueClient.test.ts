/*
 * Tests the catalogue client with the request module mocked, so no network is used. One part feeds
 * service answers through `request.post` and `request.get` and checks both the normalized result
 * and what was sent. Another checks the normalizers, the index of installed skills and the merging
 * on plain data. The last test turns the service off and expects the built-in skills instead.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '../service/envelope.ts'
import { hasApiBaseUrl, request } from '../service/request.ts'
import {
  buildInstalledSkillIndex,
  fetchOfficialSkills,
  fetchOfficialSkillsByIds,
  fetchOfficialSkillDetail,
  fetchSkillCapabilities,
  findInstalledSkill,
  mergeCapabilitySkills,
} from './catalogueClient.ts'
import { normalizeCapabilitySummary, normalizeSkillItem } from './catalogueRecords.ts'

// The rest of the real module stays in place. Vitest hoists this call above the imports, so the
// client receives the mocks as well.
vi.mock('../service/request.ts', async (load) => ({
  ...(await load<object>()),
  hasApiBaseUrl: vi.fn(() => true),
  request: { get: vi.fn(), post: vi.fn() },
}))
// Forgets recorded calls, so that assertions about requests concern only the running test.
beforeEach(() => {
  vi.clearAllMocks()
})

// A page count decides first, so page 3 of 3 is the last. Without one the totals decide: 2 × 24 =
// 48 is not below 48 but is below 49. An empty page object gives 24 < 0, hence false.
it.each([
  [{ totalPages: 3, pageNum: 3 }, false],
  [{ pageNum: 2, pageSize: 24, total: 48 }, false],
  [{ pageNum: 2, pageSize: 24, total: 49 }, true],
  [{}, false],
])('%j has more pages: %s', async (page, hasMore) => {
  vi.mocked(request.post).mockResolvedValue({ code: 200, data: { page } })
  // The blank keyword is left out of the body, '3' and 3 become one id, and 0, -1 and 'x' are
  // dropped.
  expect(await fetchOfficialSkills({ keyword: ' ', installedIds: ['3', 3, 0, -1, 'x', 7] })).toMatchObject({
    records: [],
    hasMore,
    capabilitySummary: null,
  })
  expect(request.post).toHaveBeenCalledWith('/api/skills', { pageNum: 1, pageSize: 24, installedIds: [3, 7] }, {})
})

it('asks a service that does not tell its capabilities for a page of skills instead', async () => {
  const summary = { items: [{ code: 'image_generation', name: '图片生成' }] }
  vi.mocked(request.post).mockResolvedValue({ code: 200, data: { capabilitySummary: summary } })
  // A 404 may arrive as a code in the body or as a thrown error, and both lead to the page
  // request. The 500 must reach the caller.
  vi.mocked(request.get)
    .mockResolvedValueOnce({ code: 404 })
    .mockRejectedValueOnce(new RequestError('没有', { status: 404 }))
    .mockRejectedValueOnce(new RequestError('坏了', { status: 500 }))
  expect((await fetchSkillCapabilities())?.items[0]!.label).toBe('做图片')
  expect((await fetchSkillCapabilities())?.items).toHaveLength(1)
  await expect(fetchSkillCapabilities()).rejects.toThrow('坏了')
})

it('reads what the catalogue tells', () => {
  expect(normalizeSkillItem({ name: '搜索', id: 12 })).toMatchObject({
    id: 12,
    key: '12',
    slug: '12',
    title: '搜索',
    icon: '搜',
    badge: '三方技能',
    intro: '',
  })
  // The negative count becomes 0, the first of two equal codes stays, and hidden or nameless items
  // drop out, which leaves two of five.
  expect(
    normalizeCapabilitySummary({
      allCount: -2,
      items: [
        { code: 'image_generation', name: '画图' },
        { code: 'image_generation', name: '图片生成' },
        { code: 'x', name: 'X', clientVisible: false },
        { code: 'y' },
        { code: 'z', name: 'Z', skillCount: '4' },
      ],
    }),
  ).toMatchObject({
    allCount: 0,
    items: [
      { label: '画图', icon: 'icon-tupian' },
      { code: 'z', icon: 'icon-mofa', skillCount: 4 },
    ],
  })
  expect(normalizeCapabilitySummary({ items: {} })).toBeNull()
})

it('finds an installed skill by its id, else by any of its names', () => {
  // The first entry is not installed, so id 12 goes to the second. The fourth adds nothing: its id
  // is taken, and 'B' equals the 'b' that already belongs to '3'.
  const index = buildInstalledSkillIndex([
    { id: 12, slug: 'a', installed: false },
    { id: 12, name: 'Image-Gen' },
    { id: '3', slug: 'b' },
    { id: 12, slug: 'B' },
  ])
  expect(index.ids).toEqual([3, 12])
  // The first lookup shows that an id outranks a slug, since 'b' alone would have led to '3'.
  expect(
    [{ id: 12, slug: 'b' }, { slug: 'image-gen' }, { installableSlug: 'B' }, { id: 4 }].map(
      (skill) => findInstalledSkill(index, skill)?.id,
    ),
  ).toEqual([12, 12, '3', undefined])
})

it('puts a newer copy in the place of the old one', () => {
  // The blank slug is dropped, and 'a2' replaces 'a' because both have id 1. 'c' has no id and is
  // kept under its slug.
  expect(
    mergeCapabilitySkills(
      [{ id: 1, slug: 'a', title: '' }],
      [
        { id: 2, slug: ' ', title: '' },
        { id: 1, slug: 'a2', title: '' },
        { slug: 'c', title: '' },
      ],
    ).map(({ slug }) => slug),
  ).toEqual(['a2', 'c'])
})

it('offers three skills of its own without a service', async () => {
  // Clearing the mocks does not undo this return value, so a test added below would also run
  // without a service.
  vi.mocked(hasApiBaseUrl).mockReturnValue(false)
  const slugs = async (query: object) => (await fetchOfficialSkills(query)).records.map(({ slug }) => slug)
  expect(
    await Promise.all(
      [
        { typeName: '办公效率' },
        { pageNum: 2 },
        { capabilityCode: 'x' },
        { unclassified: true, installedIds: [3] },
        { keyword: ' PPT ' },
      ].map(slugs),
    ),
  ).toEqual([['ppt-outline'], [], [], ['data-brief', 'image-gen', 'ppt-outline'], ['ppt-outline']])
  // The result follows the catalogue's order, not the order of the ids asked for.
  expect((await fetchOfficialSkillsByIds([3, 1])).map(({ id }) => id)).toEqual([1, 3])
  await expect(fetchOfficialSkillDetail(4)).rejects.toThrow('未找到技能详情')
  await expect(fetchOfficialSkillDetail('abc')).rejects.toThrow('技能 ID 无效')
  expect(request.get).not.toHaveBeenCalled()
})
