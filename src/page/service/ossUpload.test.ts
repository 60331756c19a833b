import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { uploadFileToOss } from './ossUpload.ts'
import type { UploadOptions, UploadProgress } from './ossUpload.ts'
import { useUserStore } from '../session/user.ts'

const SIGNATURE = {
  host: 'http://files.example/',
  accessId: 'id',
  policy: 'policy',
  signature: 'signed',
  dir: '/public/7',
}
const posts: FakePost[] = []
let status = 200

class FakePost extends EventTarget {
  upload = new EventTarget()
  status = 0
  address = ''
  headers: string[] = []
  form = new FormData()
  constructor() {
    super()
    posts.push(this)
  }
  open(_method: string, address: string) {
    this.address = address
  }
  setRequestHeader(name: string) {
    this.headers.push(name)
  }
  abort() {
    for (const event of ['abort', 'loadend']) this.dispatchEvent(new Event(event))
  }
  send(form: FormData) {
    this.form = form
    this.status = status
    this.upload.dispatchEvent(Object.assign(new Event('progress'), { lengthComputable: true, loaded: 1, total: 3 }))
    if (status) for (const event of ['load', 'loadend']) this.dispatchEvent(new Event(event))
  }
}

const answerSignature = vi.fn((_address: string) => Promise.resolve(Response.json({ code: 200, data: SIGNATURE })))

beforeEach(() => {
  setActivePinia(createPinia())
  useUserStore().token = 'secret'
  posts.length = 0
  status = 200
  vi.stubGlobal('XMLHttpRequest', FakePost)
  vi.stubGlobal('fetch', answerSignature)
})

it('sends the signed form, the file last, and nothing of the session', async () => {
  const seen: UploadProgress[] = []
  const file = new File(['abc'], '季度 报告.PDF')
  const result = await uploadFileToOss(file, {
    scene: ' MATERIAL ',
    signaturePayload: { addRandomDir: true },
    onProgress: (progress) => seen.push(progress),
  })
  const [post] = posts
  expect(answerSignature.mock.lastCall![0]).toMatch(
    /\/api\/sys-file\/post-signature\/public\?addRandomDir=true&scene=MATERIAL$/,
  )
  expect([post!.address, post!.headers]).toEqual(['https://files.example/', ['Accept']])
  expect([...post!.form.keys()]).toEqual([
    'key',
    'OSSAccessKeyId',
    'policy',
    'signature',
    'success_action_status',
    'file',
  ])
  expect(result.key).toMatch(/^public\/7\/file-[\da-f]{32}\.pdf$/)
  expect(result).toMatchObject({ url: `https://files.example/${result.key}`, dir: 'public/7/' })
  expect(seen).toMatchObject([{ loaded: 1, total: 3, percent: 33 }])
})

it.each<[string, string, string, UploadOptions, RegExp]>([
  [
    'its own name',
    '../季 度\\a.tar.gz',
    '',
    { preserveFileName: true, fileStem: 'x' },
    /^public\/7\/\.\.-季 度-a\.tar\.gz$/,
  ],
  ['only dots', '..', 'image/png', { useOriginalFileName: true }, /^public\/7\/upload\.png$/],
  ['a stem', 'a.tar.gz', '', { fileStem: 'Case Cover!' }, /^public\/7\/case-cover-[\da-f]{32}\.gz$/],
  ['no ending', 'photo', 'image/jpeg', {}, /^public\/7\/photo-[\da-f]{32}\.jpg$/],
  [
    'another ending',
    'a.txt',
    '',
    { extension: '.HTML', signature: { ...SIGNATURE, dir: '' }, dir: 'own' },
    /^own\/a-[\da-f]{32}\.html$/,
  ],
])('names an object after %s', async (_name, name, type, options, key) => {
  const result = await uploadFileToOss(new File(['a'], name, { type }), options)
  expect(result.key).toMatch(key)
  expect(result.url).toBe(`https://files.example/${result.key.split('/').map(encodeURIComponent).join('/')}`)
})

it('gives an address that no quote ends', async () => {
  const { url } = await uploadFileToOss(new File(['a'], "Tom's photo.png"), { preserveFileName: true })
  expect(url).toBe('https://files.example/public/7/Tom%27s%20photo.png')
})

it('says what went wrong', async () => {
  const file = new File(['a'], 'a.txt')
  await expect(uploadFileToOss('a.txt')).rejects.toThrow('请选择需要上传的文件')
  await expect(uploadFileToOss(file, { signature: { ...SIGNATURE, policy: ' ' } })).rejects.toThrow(
    '上传签名信息不完整',
  )
  answerSignature.mockResolvedValueOnce(Response.json({ code: 500, message: '' }))
  await expect(uploadFileToOss(file)).rejects.toThrow('获取上传签名失败')
  status = 403
  await expect(uploadFileToOss(file)).rejects.toMatchObject({ status: 403 })
  status = 0
  const stop = new AbortController()
  const upload = uploadFileToOss(file, { signature: SIGNATURE, signal: stop.signal, timeout: 0 })
  await vi.waitFor(() => expect(posts.at(-1)!.form.has('file')).toBe(true))
  stop.abort()
  await expect(upload).rejects.toThrow('请求已取消')
})

it.each([
  [0, 120_000],
  [45_000, 65_000],
])(
  'with a limit of %i photos go on while anything moves, and end when the connection is gone',
  async (timeout, most) => {
    vi.useFakeTimers()
    status = 0
    const ended = vi.fn()
    // On a slow line they take longer together than one alone.
    const uploads = ['a.jpg', 'b.jpg'].map((name) => {
      const photo = new File([new Uint8Array(500_000)], name)
      return uploadFileToOss(photo, { signature: SIGNATURE, timeout }).catch(ended)
    })
    for (let time = 0; time < 5; time++) {
      await vi.advanceTimersByTimeAsync(50_000)
      for (const { upload } of posts) upload.dispatchEvent(new Event('progress'))
    }
    await vi.advanceTimersByTimeAsync(most - 1)
    expect(ended).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    await Promise.all(uploads)
    expect(ended.mock.calls).toMatchObject([
      [{ message: '上传超时，请检查网络后重试' }],
      [{ message: '上传超时，请检查网络后重试' }],
    ])
    expect(vi.getTimerCount()).toBe(0)
    vi.useRealTimers()
  },
)
