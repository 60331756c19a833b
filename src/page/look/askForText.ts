import { openDialog } from './openDialog.ts'

/** Asks for one short text. `validate` tells what is wrong with it, or nothing. Undefined when the user decided against it. */
export const askForText = ({
  value = '',
  ...question
}: {
  title: string
  label: string
  value?: string
  /** Names the act: "创建", not "确定". */
  confirmText: string
  validate: (text: string) => string
}): Promise<string | undefined> => openDialog(() => import('./TextDialog.vue'), { value, ...question })
