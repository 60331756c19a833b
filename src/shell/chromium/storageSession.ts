import type { DownloadDecision, DownloadRequest, StorageSession } from '../index.ts'
import type { ProtocolSession } from './protocol.ts'

/** Every permission that a page may ask for, by its web name. */
const PERMISSIONS = [
  'microphone', 'camera', 'clipboard-read', 'clipboard-write', 'notifications', 'geolocation', 'midi', 'persistent-storage', 'display-capture',
  'local-fonts', 'window-management', 'idle-detection', 'background-sync', 'background-fetch', 'storage-access', 'nfc', 'payment-handler', 'screen-wake-lock',
]

export type SessionRules = StorageSession & {
  answerDownload(download: DownloadRequest): DownloadDecision
  /** Runs something of the shell's own that needs a permission, whatever the rule gives to pages. */
  withPermission<T>(permission: string, run: () => Promise<T>): Promise<T>
}

type SessionSettings = {
  browser: ProtocolSession
  partition: string
  browserContextId?: string
  /** Where the rules hold; without it they hold everywhere. */
  origin?: () => string
  rewriteSocketHeaders(rewrite: (address: string, headers: Record<string, string>) => Record<string, string>): void
  defaultDownload: (download: DownloadRequest) => DownloadDecision
}

export function createStorageSession({ browser, partition, browserContextId, origin, rewriteSocketHeaders, defaultDownload }: SessionSettings): SessionRules {
  let downloadRule = defaultDownload
  let permissionRule: ((permission: string, origin: string) => boolean) | undefined
  const setPermission = (name: string, setting: 'granted' | 'denied' | 'prompt') => {
    const where = origin?.()
    return browser.send('Browser.setPermission', {
      permission: name === 'clipboard-write' ? { name, allowWithoutSanitization: true } : { name },
      setting, ...(where ? { origin: where } : {}), ...(browserContextId ? { browserContextId } : {}),
    })
  }
  const settingOf = (name: string) => (permissionRule ? (permissionRule(name, origin?.() ?? '') ? 'granted' : 'denied') : 'prompt')
  return {
    partition,
    // The browser keeps the answers itself, so they hold for checks and requests, and before any page can ask.
    decidePermission: (rule) => {
      permissionRule = rule
      for (const name of PERMISSIONS) setPermission(name, settingOf(name)).catch(() => undefined)
    },
    decideDownload: (rule) => { downloadRule = rule },
    rewriteLoopbackSocketHeaders: rewriteSocketHeaders,
    answerDownload: (download) => downloadRule(download),
    withPermission: async (name, run) => {
      if (settingOf(name) === 'granted') return run()
      await setPermission(name, 'granted')
      try {
        return await run()
      } finally {
        await setPermission(name, settingOf(name)).catch(() => undefined)
      }
    },
  }
}
