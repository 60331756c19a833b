import { expectPicture } from '../look/picture.ts'
import { uploadFileToOss, type UploadOptions, type UploadResult } from '../service/ossUpload.ts'

const MB = 1024 * 1024
const AVATAR_UPLOAD_MAX_SIZE = 20 * MB
const AVATAR_ALLOWED_MIME_TYPES = ['image/png', 'image/jpeg', 'image/jpg', 'image/webp']
const AVATAR_ALLOWED_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp']
export const AVATAR_UPLOAD_ACCEPT = AVATAR_ALLOWED_MIME_TYPES.join(',')
const UPLOAD_WITHIN_MS = 45_000

interface SizeLimit { maxSize?: number }

/** Fails with a text for the user. Some systems report no type: then the name decides. */
export function validateAvatarFile(file: unknown, { maxSize = 0 }: SizeLimit = {}): true {
  if (!(file instanceof File)) throw new Error('请选择需要上传的头像')
  const [type, name] = [file.type, file.name].map((text) => text.trim().toLowerCase())
  if (!AVATAR_ALLOWED_MIME_TYPES.includes(type!) && !AVATAR_ALLOWED_EXTENSIONS.some((extension) => name!.endsWith(extension))) {
    throw new Error('请上传 PNG、JPG 或 WEBP 图片')
  }
  const limit = Number.isFinite(maxSize) && maxSize > 0 ? maxSize : AVATAR_UPLOAD_MAX_SIZE
  if (file.size > limit) throw new Error(`头像大小不能超过 ${(limit / MB).toFixed(1).replace(/\.0$/, '')}MB`)
  return true
}

export async function uploadAvatarFile(file: unknown, { maxSize, ...options }: UploadOptions & SizeLimit = {}): Promise<UploadResult> {
  validateAvatarFile(file, maxSize === undefined ? {} : { maxSize })
  await expectPicture(file as File)
  return uploadFileToOss(file, { timeout: UPLOAD_WITHIN_MS, ...options })
}
