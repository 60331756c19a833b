import { normalizePublicHttpsUrl } from '#shared/url.ts'
import { callOff } from '../../look/act.ts'
import { uploadFileToOss, type UploadOptions } from '../../service/ossUpload.ts'

export const MEGABYTE = 1024 * 1024
export const LARGEST_IMAGE_MB = 20
export const IMAGE_TYPES = 'image/png,image/jpeg,image/jpg,image/webp'

export const VIDEO_TYPES = 'video/mp4,video/quicktime'
/** Some systems don't know the type of a film, but everybody knows its ending. */
export const isFilm = ({ name, type }: File): boolean =>
  VIDEO_TYPES.split(',').includes(type.trim().toLowerCase()) || /\.(?:mp4|mov)$/i.test(name)

/** Puts a file of a case online; `lost` is said when nobody knows where. Whoever called it off hears nothing more of it. */
export async function uploadCaseFile(
  file: File,
  lost: string,
  signal: AbortSignal,
  options: UploadOptions,
): Promise<string> {
  const { url } = await uploadFileToOss(file, {
    scene: 'MARKET_CASE',
    signaturePayload: { addRandomDir: true },
    ...options,
    signal,
  }).catch((error: Error) => {
    throw signal.aborted ? callOff(error) : error
  })
  if (signal.aborted) throw callOff(new Error('请求已取消'))
  const address = normalizePublicHttpsUrl(url)
  if (!address) throw new Error(lost)
  return address
}

/** For files of any size: as long as something arrives they have all the time they need, and the user sees how far they are. */
export const unhurried = (tell: (percent: number) => void): UploadOptions => ({
  timeout: 0,
  onProgress: ({ percent }) => tell(percent),
})

/** The chosen files; the same ones can be chosen again. */
export function takeFiles({ target }: Event): File[] {
  const chooser = target as HTMLInputElement
  const files = [...(chooser.files ?? [])]
  chooser.value = ''
  return files
}
