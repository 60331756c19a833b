import { expect, it } from 'vitest'
import { placeAvatarPopup } from './avatarPopup.ts'
import { validateAvatarFile } from './avatarUpload.ts'

const MB20 = 20 * 1024 * 1024
const fileOf = (name: string, type: string, size = 1) =>
  Object.defineProperty(new File(['x'], name, { type }), 'size', { value: size })

it.each([
  ['a name in capitals without a type', fileOf('A.WEBP', ''), ''],
  ['a type without a name', fileOf('picture', 'image/jpeg'), ''],
  ['the largest', fileOf('a.png', 'image/png', MB20), ''],
  ['one byte more', fileOf('a.png', 'image/png', MB20 + 1), '头像大小不能超过 20MB'],
  ['a moving picture', fileOf('a.gif', 'image/gif'), '请上传 PNG、JPG 或 WEBP 图片'],
  ['no file', 'a.png', '请选择需要上传的头像'],
])('%s', (_what, file, refusal) => {
  if (refusal) expect(() => validateAvatarFile(file)).toThrow(refusal)
  else expect(validateAvatarFile(file)).toBe(true)
})

it.each([
  [1480, 600, 300, 260, [616, 292, 720, 7]],
  [1480, 1200, 300, 260, [744, 292, 720, 7]],
  [1480, 600, 700, 260, [616, 524, 720, 7]],
  [1480, 600, 10, 0, [616, 16, 720, 7]],
  [700, 600, 300, 260, [16, 292, 668, 7]],
  [591, 600, 300, 260, [16, 292, 559, 5]],
  [461, 600, 300, 260, [16, 292, 429, 4]],
])(
  'in a window of %i px, beside a picture that ends at %i and begins at %i',
  (width, right, top, height, [left, y, w, columns]) => {
    expect(placeAvatarPopup({ right, top }, height, { width, height: 800 })).toEqual({
      left,
      top: y,
      width: w,
      columns,
    })
  },
)
