/** With the account's key goes the gateway that has it: what runs there breaks off, be it for somebody who wrote to a bot. */
import { unwrapCronJobs } from '#shared/cron/records.ts'
import { isMaterialUploading } from '../files/useMaterialLibrary.ts'
import { launcher } from '../launcher/launcher.ts'
import { noteSession } from '../look/act.ts'
import { askToConfirm } from '../look/confirm.ts'
import { endSession } from '../session/signOut.ts'

const LONGEST_LOOK_MS = 1000

/** They run in sessions of their own, which no conversation shows. A gateway that says nothing keeps nobody here. */
async function listRunningTasks(): Promise<string[]> {
  const patience = new Promise<undefined>((resolve) => {
    setTimeout(resolve, LONGEST_LOOK_MS)
  })
  const answer = await Promise.race([launcher().scheduledTasksList?.(), patience]).catch(() => undefined)
  return unwrapCronJobs(answer?.data).flatMap(({ name, state }) => (state?.runningAtMs ? [name || '未命名任务'] : []))
}

/** Whoever has agents at work, or a film on its way, is asked first. */
export async function signOut(busyAgents: readonly string[]): Promise<void> {
  const isSameUser = noteSession()
  const uploads = isMaterialUploading.value ? ['素材上传'] : []
  const busy = [...busyAgents, ...(await listRunningTasks()), ...uploads].map((name) => `“${name}”`).join('、')
  if (!isSameUser()) return
  const question = {
    title: '退出登录',
    text: `${busy}还在进行。现在退出会中断，没有完成的部分不会继续。`,
    confirmText: '退出登录',
    cancelText: '继续等待',
  }
  if (!busy || (await askToConfirm(question))) await endSession()
}
