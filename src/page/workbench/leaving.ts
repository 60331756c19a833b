/** With the account's key goes the gateway that has it: what runs there breaks off, be it for somebody who wrote to a bot. */
import { isMaterialUploading } from '../files/useMaterialLibrary.ts'
import { listTasksSoon } from '../gateway/tasksSoon.ts'
import { launcher } from '../launcher/launcher.ts'
import { noteSession } from '../look/act.ts'
import { askToConfirm } from '../look/confirm.ts'
import { filledPage } from '../look/filledPage.ts'
import { endSession } from '../session/signOut.ts'

/** Whoever has agents at work, a film on its way or words in a page or application is asked first. `listWorking` names those who work for another agent. */
export async function signOut(answering: readonly string[], listWorking: () => Promise<string[]>): Promise<void> {
  const isSameUser = noteSession()
  // They run in sessions of their own, which no conversation shows.
  const [working, jobs, unsaved] = await Promise.all([
    listWorking(),
    listTasksSoon(),
    launcher()
      .listUnsavedViews?.()
      .catch(() => undefined),
  ])
  const busyAgents = new Set([...answering, ...working])
  const tasks = jobs.filter(({ state }) => state?.runningAtMs)
  const uploads = isMaterialUploading.value ? ['素材上传'] : []
  const busy = [...busyAgents, ...tasks.map(({ name }) => name || '未命名任务'), ...uploads]
    .map((name) => `“${name}”`)
    .join('、')
  if (!isSameUser()) return
  const losses = [
    busy && `${busy}还在进行。现在退出会中断，没有完成的部分不会继续。`,
    filledPage.value && `“${filledPage.value}”里填写过内容，退出后，网页自己没有保存的内容会丢失。`,
    unsaved?.length && '打开的应用里还有内容没有保存，退出后会丢失。',
  ].filter(Boolean)
  const question = {
    title: '退出登录',
    text: losses.join(''),
    confirmText: '退出登录',
    cancelText: busy ? '继续等待' : '继续填写',
  }
  if (losses.length === 0 || (await askToConfirm(question))) await endSession()
}
