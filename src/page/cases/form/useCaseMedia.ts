import { computed, reactive } from 'vue'
import { createTurns } from '#shared/async.ts'
import { attempt, useAct } from '../../look/act.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { expectPicture } from '../../look/picture.ts'
import { toast } from '../../look/toast.ts'
import {
  hasMedia,
  MODE_LABELS,
  MOST_ATTACHMENTS,
  MOST_IMAGES,
  switchMode,
  type CaseForm,
  type CaseMedia,
  type MediaMode,
} from './caseForm.ts'
import { IMAGE_TYPES, isFilm, LARGEST_IMAGE_MB, MEGABYTE, unhurried, uploadCaseFile } from './uploads.ts'

export const LARGEST_VIDEO_MB = 300
const LARGEST_ATTACHMENT_MB = 500

const describe = (file: File, url: string, fallback: string): CaseMedia => ({
  url,
  name: file.name.trim() || fallback,
  fileType: file.type,
  size: file.size,
})

/** What a case shows, and how it gets online. Uploads end with the form that they were chosen in. */
export function useCaseMedia(
  form: CaseForm,
  { closing, isSubmitting }: { closing: AbortSignal; isSubmitting: () => boolean },
) {
  /** A film and attachments can be on their way side by side. */
  const state = reactive({ imagesComing: 0, videoPercent: 0, attachmentPercent: 0 })

  // ---- cover

  const coverUpload = useAct('封面图上传失败', async (file: File) => {
    if (!IMAGE_TYPES.split(',').includes(file.type.trim().toLowerCase()))
      throw new Error('请上传 PNG、JPG 或 WEBP 图片')
    if (file.size > LARGEST_IMAGE_MB * MEGABYTE) throw new Error(`封面图大小不能超过 ${LARGEST_IMAGE_MB}MB`)
    await expectPicture(file)
    const { mode } = form
    const url = await uploadCaseFile(file, '上传成功但未返回封面地址', closing, { fileStem: 'case-cover' })
    // A web page has got a cover of its own meanwhile, and what is no longer one has none.
    if (form.mode !== mode && [form.mode, mode].includes('website')) return undefined
    form.coverImage = url
    return '封面图上传成功'
  })
  const isCoverLocked = computed(() => coverUpload.isRunning || isSubmitting())
  function chooseCover(url: string): void {
    if (!isCoverLocked.value) form.coverImage = url
  }

  // ---- pictures

  const videoUpload = useAct('视频上传失败', async (file: File) => {
    if (!isFilm(file)) return { warning: '请上传 MP4 或 MOV 视频' }
    if (file.size > LARGEST_VIDEO_MB * MEGABYTE) return { warning: `视频不能超过 ${LARGEST_VIDEO_MB}MB` }
    state.videoPercent = 0
    const url = await uploadCaseFile(file, '上传成功但未返回视频地址', closing, {
      fileStem: 'case-video',
      ...unhurried((percent) => {
        state.videoPercent = percent
      }),
    })
    form.video = describe(file, url, '案例视频')
    return undefined
  })
  const isUploading = computed(() => state.imagesComing > 0 || videoUpload.isRunning)
  const isLocked = computed(() => isUploading.value || isSubmitting())

  function isImageFine({ type, size }: File): boolean {
    const refusal = !type.toLowerCase().startsWith('image/')
      ? '请上传图片文件'
      : size > LARGEST_IMAGE_MB * MEGABYTE
        ? `图片不能超过 ${LARGEST_IMAGE_MB}MB`
        : ''
    if (refusal) toast.warning(refusal)
    return !refusal
  }

  const inTurn = createTurns()
  /** Those that are dropped while others are on their way follow them. */
  const addImages = (files: readonly File[]) => inTurn('', () => sendImages(files))

  async function sendImages(files: readonly File[]): Promise<void> {
    if (isSubmitting() || closing.aborted) return
    const room = MOST_IMAGES - form.images.length
    const fine = files.filter(isImageFine)
    if (fine.length > room) toast.warning(`轮播图最多上传 ${MOST_IMAGES} 张`)
    const chosen = fine.slice(0, room)
    // They come side by side, and stand in the order in which they were chosen. Until the last one is there nobody moves any.
    const before = [...form.images]
    const arrived: CaseMedia[] = []
    state.imagesComing = chosen.length
    await Promise.all(
      chosen.map((file, at) =>
        attempt('图片上传失败', async () => {
          await expectPicture(file)
          const url = await uploadCaseFile(file, '上传成功但未返回图片地址', closing, { fileStem: 'case-image' })
          arrived[at] = describe(file, url, '图片')
          form.images = [...before, ...arrived.filter(Boolean)]
        }),
      ),
    )
    form.coverImage ||= form.images[0]?.url ?? ''
    state.imagesComing = 0
  }

  function removeImage(url: string): void {
    if (isLocked.value) return
    form.images = form.images.filter((image) => image.url !== url)
    if (form.coverImage === url) form.coverImage = form.images[0]?.url ?? ''
  }

  /** Behind the target when it comes from before it, else before it. */
  function moveImage(url: string, target: string): void {
    const [from, to] = [url, target].map((wanted) => form.images.findIndex((image) => image.url === wanted)) as [
      number,
      number,
    ]
    if (from < 0 || to < 0 || from === to) return
    form.images.splice(to, 0, ...form.images.splice(from, 1))
  }

  const removeVideo = () => {
    if (!isLocked.value) form.video = undefined
  }

  // ---- kinds of cases

  async function chooseMode(next: MediaMode): Promise<void> {
    if (next === form.mode || isLocked.value) return
    const isLost =
      hasMedia(form) || (next === 'website' && (form.coverImage || form.attachments.length || form.tags.length))
    const what = `${MODE_LABELS[form.mode]}${next === 'website' ? '内容、标签和附件' : '内容'}`
    const isMeant =
      !isLost ||
      (await askToConfirm({
        title: '确认切换案例类型',
        text: `轮播图、视频和网页只能选择一种。确认切换到${MODE_LABELS[next]}后，将清空当前${what}。`,
        confirmText: '确认切换',
      }))
    if (isMeant && !isLocked.value && !closing.aborted) Object.assign(form, switchMode(form, next))
  }

  // ---- attachments

  const attachmentUpload = useAct('附件上传失败', async (chosen: readonly File[]) => {
    const room = MOST_ATTACHMENTS - form.attachments.length
    if (room <= 0) return { warning: `附件最多上传 ${MOST_ATTACHMENTS} 个` }
    const files = chosen.slice(0, room)
    if (chosen.length > room) toast.warning(`最多还能上传 ${room} 个附件，已自动忽略多余文件`)
    const large = files.find(({ size }) => size > LARGEST_ATTACHMENT_MB * MEGABYTE)
    if (large) throw new Error(`附件「${large.name || '文件'}」不能超过 ${LARGEST_ATTACHMENT_MB}MB`)
    for (const file of files) {
      state.attachmentPercent = 0
      const url = await uploadCaseFile(file, '上传成功但未返回附件地址', closing, {
        fileStem: 'case-attachment',
        preserveFileName: true,
        ...unhurried((percent) => {
          state.attachmentPercent = percent
        }),
      })
      // Attachments belong to a case that shows pictures or a film.
      if (form.mode === 'website') return undefined
      form.attachments.push({ name: file.name || '附件', url, fileType: file.type, size: file.size })
    }
    return '附件上传成功'
  })
  function removeAttachment(url: string): void {
    if (!attachmentUpload.isRunning && !isSubmitting())
      form.attachments = form.attachments.filter((file) => file.url !== url)
  }

  return reactive({
    coverUpload,
    isCoverLocked,
    chooseCover,
    videoUpload,
    isUploading,
    isLocked,
    addImages,
    removeImage,
    moveImage,
    removeVideo,
    chooseMode,
    attachmentUpload,
    removeAttachment,
    state,
  })
}
export type CaseMediaTools = ReturnType<typeof useCaseMedia>
