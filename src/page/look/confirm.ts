import ConfirmDialog from './ConfirmDialog.vue'
import { openDialog } from './openDialog.ts'

type Question = { title: string; text: string; confirmText: string; cancelText?: string; isDangerous?: boolean; mustAnswer?: boolean }

/** True when the user says yes. Several lines of text become paragraphs. */
export const confirm = async (question: Question): Promise<boolean> =>
  await openDialog(async () => ({ default: ConfirmDialog }), question) === true
