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
  return uploadFileToOss(file, { timeout: UPLOAD_WITHIN_MS, ...options })
}

const MARGIN = 16
const GAP = 16
const MOST_WIDTH = 720

export interface PopupPlace { left: number; top: number; width: number; columns: number }

/** Beside the picture that is changed, and inside the window. A height of 0 is not known yet. */
export function placeAvatarPopup(preview: { right: number; top: number }, height: number, viewport: { width: number; height: number }): PopupPlace {
  const width = Math.min(MOST_WIDTH, Math.max(0, viewport.width - 2 * MARGIN))
  const left = Math.max(MARGIN, Math.min(preview.right + GAP, Math.max(MARGIN, viewport.width - MARGIN - width)))
  const lowest = height > 0 ? Math.max(MARGIN, viewport.height - MARGIN - height) : Infinity
  const top = Math.max(MARGIN, Math.min(preview.top - 8, lowest))
  return { left: Math.round(left), top: Math.round(top), width: Math.round(width), columns: width < 430 ? 4 : width < 560 ? 5 : 7 }
}
