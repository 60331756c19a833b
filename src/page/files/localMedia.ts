/** Pictures, films and sound of this machine. No page may load them by their path, so the host serves them to ours. */
import { ref } from 'vue'
import { launcher } from '../launcher/launcher.ts'

const address = ref('')
let asking: Promise<unknown> | undefined

/** Where the host serves them; empty until it has told, and for good with a host that cannot. */
export function useLocalMediaAddress() {
  asking ??= launcher()
    .localMediaAddress?.()
    .then(
      ({ url = '' }) => {
        address.value = url
        if (!url) asking = undefined
      },
      () => {
        asking = undefined
      },
    )
  return address
}

/** `address` is what the host told; a relative path lies in the workspace. */
export const locateMedium = (address: string, path: string, workspace: string): string =>
  `${address}${encodeURIComponent(fileNameOf(path))}?${new URLSearchParams({ path, workspace })}`

export const fileNameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

const ENDINGS = {
  image: /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)$/i,
  video: /\.(?:mp4|webm|mov|m4v)$/i,
  audio: /\.(?:mp3|wav|ogg|m4a|aac|flac)$/i,
}
export type MediumKind = keyof typeof ENDINGS
export const readMediumKind = (path: string): MediumKind | undefined =>
  (Object.keys(ENDINGS) as MediumKind[]).find((kind) => ENDINGS[kind].test(path.trim()))
