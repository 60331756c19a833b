import { beforeEach, describe, expect, it, vi } from 'vitest'
import { mount } from '@vue/test-utils'
import { effectScope, nextTick } from 'vue'
import * as client from './materialClient.ts'
import type { Material, MaterialGroup } from './materialClient.ts'
import MaterialUploadDialog from './MaterialUploadDialog.vue'
import { formatMaterialTime, formatUploadFileSize, splitMaterialName, validateName } from './materialTexts.ts'
import { ALL_MATERIAL_GROUPS_VALUE, useMaterialLibrary } from './useMaterialLibrary.ts'

vi.mock('./materialClient.ts')
const toasts = vi.hoisted(() => [] as string[])
vi.mock('../look/toast.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  toast: { success: (text: string) => toasts.push(text), error: (text: string) => toasts.push(text) },
  describeFailure: (error: Error) => error.message,
}))

it.each([
  ['clip.mov', 'https://x.example/clip.mp4', 'clip', '.mp4'],
  ['notes', '', 'notes', ''],
  ['a.b.PNG', 'https://x.example/%E5%9B%BE.png?v=1', 'a.b', '.png'],
  ['.png', '', '.png', ''],
])('%s stored at "%s" is edited as "%s" and keeps "%s"', (name, ossUrl, base, extension) =>
  expect(splitMaterialName({ name, ossUrl })).toEqual({ base, extension }),
)

it('tells sizes, days and what is wrong with a name', () => {
  expect([-1, 1023, 1536, 5 * 1024 ** 2, 1.5 * 1024 ** 3].map(formatUploadFileSize)).toEqual([
    '0 B',
    '1023 B',
    '1.5 KB',
    '5.0 MB',
    '1.50 GB',
  ])
  expect([formatMaterialTime('2026-03-07 09:00:00'), formatMaterialTime('soon'), formatMaterialTime()]).toEqual([
    '03/07',
    '',
    '',
  ])
  expect([' ', 'a'.repeat(65), 'a'.repeat(64)].map(validateName)).toEqual([
    '名称不能为空',
    '名称不能超过 64 个字符',
    '',
  ])
})

describe('the library', () => {
  const card = { id: '9007199254740993', name: 'a.png' } as unknown as Material
  const group = { id: 7, name: '封面', isDefault: false, sort: 0 } as MaterialGroup
  const asked = () => vi.mocked(client.fetchMaterialList).mock.calls.map(([query]) => [query?.pageNum, query?.groupId])
  const onChanged = vi.fn()
  /** Twelve cards make a page. */
  let total = 25
  const open = async () => {
    total = 25
    vi.mocked(client.fetchMaterialList).mockImplementation(async ({ pageNum } = {}) => {
      const totalPages = Math.ceil(total / 12)
      return {
        records: Number(pageNum) > totalPages ? [] : [card],
        pageNum: Number(pageNum),
        pageSize: 12,
        total,
        totalPages,
      }
    })
    const library = effectScope().run(() => useMaterialLibrary(onChanged))!
    await vi.waitFor(() => expect(library.materials.isLoading).toBe(false))
    return library
  }
  beforeEach(() => {
    vi.resetAllMocks()
    toasts.length = 0
    vi.mocked(client.fetchMaterialGroups).mockResolvedValue([group])
  })

  it('goes back a page when the last card of one is deleted, or moves away', async () => {
    const library = await open()
    vi.mocked(client.deleteMaterial).mockImplementation(async () => {
      total -= 1
    })
    vi.mocked(client.updateMaterial).mockImplementation(async () => {
      total = 12
      return card
    })
    await library.materials.turn(3)
    await library.removeMaterial(card)
    expect([library.materials.pageNum, library.materials.isLoading]).toEqual([2, false])
    await library.removeMaterial(card)
    expect(library.materials.pageNum).toBe(2)
    await library.saveMaterial(card, { name: 'a.png', groupId: 8 })
    expect(library.materials.pageNum).toBe(1)
  })

  it('shows the new group, and all groups again when it is gone', async () => {
    const library = await open()
    vi.mocked(client.createMaterialGroup).mockResolvedValue({ id: 7 })
    await library.createGroup('封面')
    await library.deleteGroup(group)
    expect(asked()).toEqual([
      [1, ''],
      [1, '7'],
      [1, ''],
    ])
    vi.mocked(client.createMaterialGroup).mockResolvedValue(null)
    await library.createGroup('无名')
    expect(library.activeGroupId.value).toBe(ALL_MATERIAL_GROUPS_VALUE)
    expect(onChanged).toHaveBeenCalledTimes(3)
  })

  it('drops the late answer of an earlier question, and tells a failure from an empty library', async () => {
    const library = await open()
    let answerLate = (_page: client.MaterialPage) => {}
    vi.mocked(client.fetchMaterialList).mockReturnValueOnce(
      new Promise((resolve) => {
        answerLate = resolve
      }),
    )
    const late = library.materials.turn(2)
    vi.mocked(client.fetchMaterialList).mockRejectedValueOnce(new Error('服务繁忙'))
    await library.materials.turn(3)
    answerLate({ records: [card], pageNum: 2, pageSize: 12, total: 1, totalPages: 1 })
    await late
    expect([library.materials.failure, library.materials.records.length, library.materials.isLoading]).toEqual([
      '服务繁忙',
      0,
      false,
    ])
  })

  it('says each time that the groups could not be read: without one nothing can be uploaded', async () => {
    vi.mocked(client.fetchMaterialGroups).mockRejectedValue(new Error('服务繁忙'))
    const library = await open()
    await library.groups.again()
    await vi.waitFor(() => expect(toasts).toEqual(['服务繁忙', '服务繁忙']))
  })

  it('keeps the dialog open after a failed upload, and takes one at a time', async () => {
    const library = await open()
    vi.mocked(client.uploadMaterial).mockRejectedValueOnce(new Error('上传超时')).mockResolvedValueOnce(undefined)
    const file = new File(['x'], 'a.mp4')
    const both = await Promise.all([library.upload(file, '7'), library.upload(file, '7')])
    expect([both, toasts]).toEqual([[false, false], ['a.mp4：上传超时']])
    expect([await library.upload(file, '7'), library.uploading.value]).toEqual([true, false])
  })

  it('takes a picture that is dropped on the frame for it', async () => {
    vi.mocked(client.inferMaterialAssetType).mockReturnValue('Image')
    const dialog = mount(MaterialUploadDialog, {
      props: { library: await open() },
      global: { stubs: { teleport: true, ElSelect: true, iconfont: true } },
    })
    await nextTick()
    await dialog.get('.pick').trigger('drop', { dataTransfer: { files: [new File(['x'], 'logo草稿A.png')] } })
    expect(dialog.get('.chosen').text()).toContain('logo草稿A.png')
    dialog.unmount()
  })

  it('goes on with an upload whose screen was closed, and the next screen shows what has arrived', async () => {
    const scope = effectScope()
    let arrive = () => undefined as void
    vi.mocked(client.uploadMaterial).mockReturnValueOnce(
      new Promise((resolve) => {
        arrive = () => resolve(undefined)
      }),
    )
    const sending = scope.run(() => useMaterialLibrary(onChanged))!.upload(new File(['x'], 'EP.07.wav'), '7')
    scope.stop()
    const library = await open()
    onChanged.mockClear()
    expect(library.uploading.value).toBe(true)
    const dialog = mount(MaterialUploadDialog, {
      props: { library },
      global: { stubs: { teleport: true, ElSelect: true, iconfont: true } },
    })
    await nextTick()
    expect(dialog.text()).toContain('正在上传 1/1EP.07.wav')
    arrive()
    expect([await sending, library.uploading.value, toasts.at(-1)]).toEqual([true, false, '素材上传成功'])
    expect(onChanged).toHaveBeenCalled()
  })
})
