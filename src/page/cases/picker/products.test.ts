import { expect, it } from 'vitest'
import { buildProductChoice, describeProductStatus, readProduct, toggleProduct } from './products.ts'

const product = (id: number, more = {}) => readProduct({ id, ossUrl: `https://a/${id}.JPG`, ...more }, 'image')

it('keeps pictures in the order in which they were chosen, nine at most, and one film', () => {
  const nine = Array.from({ length: 10 }, (_, at) => product(at)).reduce(toggleProduct, [])
  expect(nine.map(({ id }) => id)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8])
  expect(toggleProduct(toggleProduct(nine, product(1)), product(9)).map(({ id }) => id)).toEqual([
    0, 2, 3, 4, 5, 6, 7, 8, 9,
  ])
  expect(toggleProduct([], product(1, { ossUrl: '' }))).toEqual([])
  const [one, two] = [product(1, { taskType: 'video_task' }), product(2, { taskType: 'VIDEO_TASK' })]
  expect([toggleProduct([one], two), toggleProduct([one], one)]).toEqual([[two], []])
})

it('names what was chosen after its address', () => {
  const chosen = [
    product(1),
    product(2, { ossUrl: 'https://a/%E6%B5%B7%E6%8A%A5.webp?x=1' }),
    product(3, { ossUrl: 'https://a/%E6' }),
  ]
  expect(buildProductChoice('image', chosen)).toEqual({
    mediaType: 1,
    coverImage: 'https://a/1.JPG',
    mediaItems: [
      { url: 'https://a/1.JPG', name: '1.JPG', fileType: 'image/jpeg' },
      { url: chosen[1]!.ossUrl, name: '海报.webp', fileType: 'image/webp' },
      { url: 'https://a/%E6', name: '云端图片 3', fileType: 'image/png' },
    ],
  })
  expect(buildProductChoice('video', [])).toEqual({ mediaType: 2, coverImage: '', mediaItems: [] })
})

it.each([
  [{ taskStatus: 'running', status: 'FAILED' }, '生成中'],
  [{ ossUrl: 'https://a', taskStatus: 'FAILED' }, '已生成'],
  [{ taskStatus: 'queued' }, 'QUEUED'],
  [{}, '等待生成'],
])('describes %j as %s', (raw, label) => expect(describeProductStatus(readProduct(raw, 'video'))).toBe(label))
