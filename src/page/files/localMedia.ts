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

/** `address` is what the host told; a relative path lies in the first of the workspaces that has it. */
export const locateMedium = (address: string, path: string, ...workspaces: string[]): string =>
  `${address}${encodeURIComponent(fileNameOf(path))}?${new URLSearchParams([
    ['path', path],
    ...workspaces.filter(Boolean).map((workspace) => ['workspace', workspace]),
  ])}`

export const fileNameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
