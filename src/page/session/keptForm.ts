import { watch } from 'vue'
import { readRecord } from '#shared/values.ts'
import { createPageMemory, storeAtRest } from '../launcher/pageMemory.ts'
import { toast } from '../look/toast.ts'
import { resolveAccountId } from './accountId.ts'
import { useUserStore } from './user.ts'

/**
 * What is written in a form outlasts a session that runs out, and the client: whoever opens it again in the same way, which
 * `began` tells, goes on writing. `isWritten` is true while the form is there and holds something: put away or sent, it is forgotten.
 * Once the screen is gone, nobody follows the form: what changes it then calls the answer.
 */
export function keepForm(kind: string, began: string, form: object, isWritten: () => boolean): () => void {
  const memory = createPageMemory(`quelvar:forms:${resolveAccountId(useUserStore())}`)
  const left = readRecord(memory.take(kind))
  if (left.began === began && !isWritten()) {
    Object.assign(form, left.form)
    toast.success('上次没有提交的内容已恢复')
  }
  const { store, note } = storeAtRest(() => void memory.keep(kind, isWritten() ? { began, form } : undefined))
  watch(
    () => isWritten() && JSON.stringify(form),
    (now) => (now ? note(kind) : store(kind)),
  )
  return () => store(kind)
}
