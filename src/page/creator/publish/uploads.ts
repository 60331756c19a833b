/** What a creator shows with an agent goes online as soon as it is chosen, into the form that it was chosen in. */
import { IMAGE_TYPES, isFilm, LARGEST_IMAGE_MB, MEGABYTE, unhurried } from '../../cases/form/uploads.ts'
import { attempt, callOff } from '../../look/act.ts'
import { expectPicture } from '../../look/picture.ts'
import { toast } from '../../look/toast.ts'
import { resolveFileNameFromUrl } from '../../market/marketAttachments.ts'
import { normalizePublicHttpsUrl, uploadFileToOss } from '../../service/ossUpload.ts'
import type { PublishDraft, PublishForm, Upload } from './draft.ts'

export const DEMO_VIDEO_MAX_SIZE_MB = 500
export const PUBLISH_ATTACHMENT_MAX_COUNT = 3
export const PUBLISH_ATTACHMENT_MAX_SIZE_MB = 500

export const ICON_ACCEPT = `${IMAGE_TYPES},image/svg+xml`

const typeOf = ({ type }: File) => type.trim().toLowerCase()

/** Fails with a text for the user. */
function expectFile(file: File, isRightKind: boolean, wrongKind: string, what: string, mostMb: number): void {
  if (!isRightKind) throw new Error(wrongKind)
  if (file.size > mostMb * MEGABYTE) throw new Error(`${what}大小不能超过 ${mostMb}MB`)
}
export const checkCover = (file: File): void =>
  expectFile(
    file,
    IMAGE_TYPES.split(',').includes(typeOf(file)),
    '请上传 PNG、JPG 或 WEBP 图片',
    '封面图',
    LARGEST_IMAGE_MB,
  )

/** One upload of each kind at a time, for the agent whose form is shown now. Nothing is heard of one whose form has gone. */
async function upload(
  { uploads, form, end }: PublishDraft,
  kind: Upload,
  failure: string,
  run: (form: PublishForm) => Promise<string>,
): Promise<boolean> {
  if (uploads[kind]) return false
  uploads[kind] = true
  const isDone = await attempt(failure, () =>
    run(form).catch((error: Error) => {
      throw end.signal.aborted ? callOff(error) : error
    }),
  )
  uploads[kind] = false
  return isDone
}

const nameFor = ({ agentId }: PublishDraft, what: string) => `${agentId || 'agent'}-${what}`

export const uploadIcon = (draft: PublishDraft, file: File) =>
  upload(draft, 'logo', '图标上传失败', async (form) => {
    expectFile(file, typeOf(file).startsWith('image/'), '请上传 PNG、JPG、WEBP 或 SVG 图片', '图标', LARGEST_IMAGE_MB)
    await expectPicture(file)
    const { url } = await uploadFileToOss(file, { fileStem: nameFor(draft, 'logo'), signal: draft.end.signal })
    form.logoUrl = url
    return '图标上传成功'
  })

export const uploadCover = (draft: PublishDraft, file: File) =>
  upload(draft, 'cover', '封面图上传失败', async (form) => {
    const { url } = await uploadFileToOss(file, { fileStem: nameFor(draft, 'cover'), signal: draft.end.signal })
    form.coverImage = url
    return '封面图裁剪并上传成功'
  })

export const uploadVideo = (draft: PublishDraft, file: File, onPercent: (percent: number) => void) =>
  upload(draft, 'video', '演示视频上传失败', async (form) => {
    expectFile(file, isFilm(file), '请上传 MP4 或 MOV 视频', '演示视频', DEMO_VIDEO_MAX_SIZE_MB)
    const { url } = await uploadFileToOss(file, {
      fileStem: nameFor(draft, 'demo-video'),
      ...unhurried(onPercent),
      signal: draft.end.signal,
    })
    Object.assign(form, { videoUrl: url, videoName: file.name.trim() })
    return '演示视频上传成功'
  })

/** One after the other, each under its own name. One that is too large holds back all of them. */
export const uploadAttachments = (draft: PublishDraft, chosen: readonly File[], onPercent: (percent: number) => void) =>
  upload(draft, 'attachment', '附件上传失败', async (form) => {
    const free = PUBLISH_ATTACHMENT_MAX_COUNT - form.attachments.length
    if (free <= 0) throw new Error(`附件最多上传 ${PUBLISH_ATTACHMENT_MAX_COUNT} 个`)
    if (chosen.length > free) toast.warning(`最多还能上传 ${free} 个附件，已自动忽略多余文件`)
    const files = chosen.slice(0, free)
    const tooLarge = files.find(({ size }) => size > PUBLISH_ATTACHMENT_MAX_SIZE_MB * MEGABYTE)
    if (tooLarge) throw new Error(`附件「${tooLarge.name || '文件'}」不能超过 ${PUBLISH_ATTACHMENT_MAX_SIZE_MB}MB`)
    for (const file of files) {
      const { url } = await uploadFileToOss(file, {
        preserveFileName: true,
        signaturePayload: { addRandomDir: true },
        ...unhurried(onPercent),
        signal: draft.end.signal,
      })
      form.attachments.push({
        name: file.name.trim() || resolveFileNameFromUrl(url) || '附件',
        url: normalizePublicHttpsUrl(url),
        fileType: file.type.trim(),
        size: file.size,
      })
    }
    return '附件上传成功'
  })
