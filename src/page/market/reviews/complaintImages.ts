/** Pictures that go online while the rest of a form is still being written. */
import { computed, onScopeDispose, ref } from 'vue'
import { attempt, callOff } from '../../look/act.ts'
import { toast } from '../../look/toast.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'

export const MAX_IMAGES = 5
const MAX_IMAGE_SIZE = 20 * 1024 * 1024
const UPLOAD_TIMEOUT_MS = 45_000

export interface ComplaintImage {
  name: string
  /** On this machine, as long as the form is open. */ preview: string
  state: 'uploading' | 'success' | 'fail'
  percent: number
  url: string
}

const findFault = ({ type, size }: File): string =>
  !/^image\//i.test(type) ? '仅支持上传图片附件' : size > MAX_IMAGE_SIZE ? '图片大小不能超过 20MB' : ''

export function useComplaintImages() {
  const images = ref<ComplaintImage[]>([])
  /** Ends the upload of an image that nobody wants any more. */
  const releases = new Map<string, () => void>()
  onScopeDispose(() => {
    for (const release of releases.values()) release()
  })

  function add(files: readonly File[]): void {
    if (images.value.length + files.length > MAX_IMAGES) return toast.warning(`最多只能上传 ${MAX_IMAGES} 张图片`)
    for (const file of files) {
      const fault = findFault(file)
      if (fault) toast.warning(fault)
      else void upload(file)
    }
  }

  async function upload(file: File): Promise<void> {
    const preview = URL.createObjectURL(file)
    const ending = new AbortController()
    releases.set(preview, () => {
      ending.abort()
      URL.revokeObjectURL(preview)
    })
    images.value.push({ name: file.name, preview, state: 'uploading', percent: 0, url: '' })
    const image = images.value.at(-1)!
    const isOnline = await attempt('上传图片失败', async () => {
      const options = {
        fileStem: file.name.trim() || 'agent-complaint-image',
        timeout: UPLOAD_TIMEOUT_MS,
        signal: ending.signal,
      }
      const { url } = await uploadFileToOss(file, {
        ...options,
        onProgress: ({ percent }) => {
          image.percent = percent
        },
      }).catch((error: Error) => {
        throw ending.signal.aborted ? callOff(error) : error
      })
      image.url = url
    })
    image.state = isOnline ? 'success' : 'fail'
  }

  function remove(image: ComplaintImage): void {
    images.value = images.value.filter(({ preview }) => preview !== image.preview)
    releases.get(image.preview)?.()
    releases.delete(image.preview)
  }

  const has = (state: ComplaintImage['state']) => computed(() => images.value.some((image) => image.state === state))
  return { images, add, remove, isUploading: has('uploading'), hasFailed: has('fail') }
}
