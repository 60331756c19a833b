import { once } from 'node:events'
import { machine } from '../core/machine.ts'

/** Starts Chrome, or brings the running one to the front. It outlives the client. */
export const openChrome =
  (platform: NodeJS.Platform) =>
  async (executable: string, address?: string): Promise<void> => {
    const addresses = address ? [address] : []
    const [program, args] =
      platform === 'darwin'
        ? (['/usr/bin/open', ['-a', executable.slice(0, executable.indexOf('/Contents/')), ...addresses]] as const)
        : ([executable, addresses] as const)
    const chrome = machine().spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: false })
    await once(chrome, 'spawn')
    chrome.unref()
  }
