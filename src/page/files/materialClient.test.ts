import { beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import {
  fetchMaterialGroups,
  fetchMaterialList,
  inferMaterialAssetType,
  renameMaterialGroup,
  updateMaterial,
  uploadMaterial,
} from './materialClient.ts'

vi.mock('../service/request.ts', () => ({ request: { get: vi.fn(), post: vi.fn(), put: vi.fn() } }))
const upload = vi.hoisted(() => vi.fn(async () => ({ url: 'https://files.example/a.mov' })))
vi.mock('../service/ossUpload.ts', () => ({ uploadFileToOss: upload }))
const answer = (data: unknown, code: unknown = 200) => ({ code, data })
beforeEach(() => {
  vi.clearAllMocks()
})

it.each([
  [{}, { pageNum: 1, pageSize: 20 }],
  [
    { pageNum: 2.7, pageSize: 500, assetType: 'VIDEO', groupId: 7, name: ' 店长 ' },
    { pageNum: 2, pageSize: 100, groupId: '7', assetType: 'Video', name: '店长' },
  ],
  [
    { pageNum: -1, pageSize: 'many', assetType: 'document', groupId: ' ' },
    { pageNum: 1, pageSize: 20 },
  ],
])('asks for %j as %j', async (query, params) => {
  vi.mocked(request.get).mockResolvedValue(answer(null))
  expect(await fetchMaterialList(query)).toEqual({
    records: [],
    total: 0,
    totalPages: 0,
    pageNum: params.pageNum,
    pageSize: params.pageSize,
  })
  expect(request.get).toHaveBeenCalledWith('/material/list', { params })
})

it('keeps what has an id, with the ids as they came', async () => {
  vi.mocked(request.get).mockResolvedValueOnce(
    answer({
      records: [
        { id: 0 },
        { materialId: 77, type: 'audio' },
        { id: '9007199254740993', groupId: 3, thirdAssetId: ' t ' },
      ],
      total: 45,
    }),
  )
  const page = await fetchMaterialList()
  expect(page.totalPages).toBe(3)
  expect(page.records).toMatchObject([
    { id: '77', assetsId: '77', name: '云端素材 77', assetType: 'Audio', groupId: '' },
    { id: '9007199254740993', groupId: 3, thirdAssetId: 't' },
  ])
  vi.mocked(request.get).mockResolvedValueOnce(answer([{ id: 1, name: ' ', isDefault: 1, sort: 'x' }]))
  expect(await fetchMaterialGroups()).toEqual([{ id: 1, name: '未命名分组', isDefault: true, sort: 0 }])
})

it('asks nothing for an empty id, and tells the failure', async () => {
  await expect(renameMaterialGroup(' ', 'a')).rejects.toThrow('分组 ID不能为空')
  expect(request.put).not.toHaveBeenCalled()
  vi.mocked(request.put).mockResolvedValue(answer(null, 500))
  await expect(updateMaterial('7/../group', {})).rejects.toThrow('更新素材失败')
  expect(request.put).toHaveBeenCalledWith('/material/7%2F..%2Fgroup', {}, { timeoutMs: 180_000 })
  await expect(updateMaterial(7, { name: ' ', groupId: 3 })).rejects.toThrow('更新素材失败')
  expect(request.put).toHaveBeenCalledWith('/material/7', { groupId: 3 }, { timeoutMs: 180_000 })
})

it.each([
  ['clip.MOV', '', 'Video'],
  ['voice.opus', '', ''],
  ['scan.pdf', 'image/png', 'Image'],
  ['a.png', 'video/mp4', 'Video'],
])('%s of type "%s" is "%s"', (name, type, kind) => {
  expect(inferMaterialAssetType({ name, type })).toBe(kind)
})

it('registers what it has uploaded', async () => {
  vi.mocked(request.post).mockResolvedValue(answer({ id: 5 }))
  expect(await uploadMaterial(new File(['x'], `${'a'.repeat(80)}.mov`), { groupId: 3 })).toMatchObject({
    id: 5,
    assetsId: '5',
  })
  expect(request.post).toHaveBeenCalledWith(
    '/material',
    { name: 'a'.repeat(64), assetType: 'Video', ossUrl: 'https://files.example/a.mov', groupId: 3 },
    { timeoutMs: 180_000 },
  )
  expect(upload).toHaveBeenCalledWith(
    expect.any(File),
    expect.objectContaining({ scene: 'MATERIAL', signaturePayload: { addRandomDir: true }, timeout: 0 }),
  )
  await expect(uploadMaterial(new File(['x'], 'a.txt'))).rejects.toThrow('仅支持图片、视频和音频素材')
})

it('looks for what it registered when the answer was lost, so that nobody uploads it again', async () => {
  const file = new File(['x'], 'a.mov')
  vi.mocked(request.post).mockRejectedValue(new RequestError('请求超时，请稍后重试'))
  const list = (ossUrl: string) => answer({ records: [{ id: 5, ossUrl }] })
  vi.mocked(request.get)
    .mockResolvedValueOnce(list('https://files.example/a.mov'))
    .mockResolvedValueOnce(list('https://files.example/older/a.mov'))
    .mockRejectedValueOnce(new Error())
  expect(await uploadMaterial(file, { groupId: 3 })).toMatchObject({ id: 5 })
  expect(request.get).toHaveBeenCalledWith('/material/list', { params: expect.objectContaining({ name: 'a.mov' }) })
  await expect(uploadMaterial(file)).rejects.toThrow('请求超时')
  await expect(uploadMaterial(file)).rejects.toThrow('请先在「Seedance云端素材」中确认')
})
