import { copyFile, mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import type { Dialogs, DownloadDecision } from '../index.ts'
import type { ProtocolSession } from './protocol.ts'
import type { SessionRules } from './storageSession.ts'

type Settings = { browser: ProtocolSession; folder: string; session: SessionRules; dialogs: Dialogs; browserContextId?: string | undefined }

/** A page may hand out several files at once, but not cover the client with questions. */
const MOST_QUESTIONS = 3

/** Files arrive in a folder of the shell's own while their rule, or the user, decides where they belong. */
export function watchDownloads({ browser, folder, session, dialogs, browserContextId }: Settings): void {
  const context = browserContextId ? { browserContextId } : {}
  const downloads = new Map<string, { place: Promise<string | undefined>; finished: PromiseWithResolvers<boolean> }>()
  browser.tell('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true, ...context })

  let questions = 0
  const ask = async ({ title, buttonLabel, defaultPath }: Extract<DownloadDecision, { action: 'ask' }>) => {
    if (questions >= MOST_QUESTIONS) return undefined
    questions += 1
    return dialogs.showSaveDialog({ title, buttonLabel, defaultPath }).finally(() => { questions -= 1 })
  }
  const choosePlace = async (guid: string, url: string, suggestedName: string) => {
    const decision = session.answerDownload({ url, suggestedName })
    const place = decision.action === 'refuse' ? undefined : decision.action === 'save' ? decision.path : await ask(decision)
    if (place === undefined) browser.tell('Browser.cancelDownload', { guid, ...context })
    return place
  }
  browser.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }) => {
    const finished = Promise.withResolvers<boolean>()
    const place = choosePlace(guid, url, suggestedFilename).catch(() => undefined)
    downloads.set(guid, { place, finished })
    void Promise.all([place, finished.promise]).then(async ([target, isComplete]) => {
      downloads.delete(guid)
      const file = path.join(folder, guid)
      const isSaved = target !== undefined && isComplete && await moveFile(file, target).then(() => true, () => false)
      await rm(file, { force: true })
      if (target === undefined || isSaved) return
      const detail = `${target}\n请检查网络、磁盘空间和文件夹权限，然后重新下载。`
      await dialogs.showMessageBox({ kind: 'error', title: 'quelvar', message: '文件没有保存', detail, buttons: ['知道了'], defaultButton: 0, cancelButton: 0 })
    }).catch(() => undefined)
  })
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') downloads.get(guid)?.finished.resolve(state === 'completed')
  })
}

async function moveFile(from: string, to: string): Promise<void> {
  await mkdir(path.dirname(to), { recursive: true })
  try {
    await rename(from, to)
  } catch {
    // Another disk: it can only be copied, and a part of it must not pass for the file.
    const fresh = `${to}.part-${process.pid}-copy`
    try {
      await copyFile(from, fresh)
      await rename(fresh, to)
    } finally {
      await rm(fresh, { force: true })
    }
  }
}
