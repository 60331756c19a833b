import { openDialog } from './openDialog.ts'

export type Question = {
  title: string
  text: string
  /** Names the act: "删除任务", not "确定". */ confirmText: string
  cancelText?: string
  danger?: boolean
  /** Esc leaves it open. */ insists?: boolean
}

/** True only when the user pressed the button that names the act. */
export const askToConfirm = async (
  { cancelText = '取消', danger = false, insists = false, ...question }: Question,
  /** The question has answered itself. */
  signal?: AbortSignal,
): Promise<boolean> =>
  (await openDialog(() => import('./ConfirmDialog.vue'), { cancelText, danger, insists, ...question }, signal)) === true

/**
 * For `before-close` of a form, which hears of every way out but its own "取消": a key or a press that slips costs nobody
 * what they have written. `state` says what is not done yet: "任务还没有保存".
 */
export function askBeforeDropping(state: string, isWritten: () => boolean): (close: () => void) => Promise<void> {
  let isAsking = false
  return async (close) => {
    if (isAsking) return
    isAsking = true
    const text = `${state}，关闭后填写的内容不会保留。`
    const isDropped =
      !isWritten() ||
      (await askToConfirm({ title: '放弃填写的内容', text, confirmText: '放弃', cancelText: '继续填写' }))
    isAsking = false
    if (isDropped) close()
  }
}
