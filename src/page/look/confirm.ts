import { openDialog } from './openDialog.ts'

export type Question = { title: string; text: string; /** Names the act: "删除任务", not "确定". */ confirmText: string; cancelText?: string; danger?: boolean; /** Esc leaves it open. */ insists?: boolean }

/** True only when the user pressed the button that names the act. */
export const askToConfirm = async ({ cancelText = '取消', danger = false, insists = false, ...question }: Question): Promise<boolean> =>
  (await openDialog(() => import('./ConfirmDialog.vue'), { cancelText, danger, insists, ...question })) === true
