import { ElMessage } from 'element-plus/es'
import 'element-plus/theme-chalk/el-badge.css'
import 'element-plus/theme-chalk/el-message.css'
import { h } from 'vue'
import { explainTechnicalText, tellInWords } from '#shared/failureText.ts'
import Iconfont from './Iconfont.vue'

const ICONS = { success: 'done', warning: 'warn', error: 'fail', info: 'info' } as const

const show = (type: keyof typeof ICONS) => (message: string) => {
  ElMessage({
    type,
    message: explain(message),
    icon: () => h(Iconfont, { name: ICONS[type] }),
    grouping: true,
    duration: 3000,
  })
}

/** A slip of ink at the top, for results of the user's own act. */
export const toast = {
  success: show('success'),
  warning: show('warning'),
  info: show('info'),
  error: (message: string) => show('error')(tellInWords(explain(message), '操作失败')),
}

/** The failure's own text, else the given one. */
export function describeFailure(error: unknown, fallback: string): string {
  const text = error instanceof Error ? explain(error.message) : ''
  return text && fallback ? tellInWords(text, fallback) : text || fallback
}

let keepRawText = (_text: string): void => undefined
/** Where the words of programs go that people are not shown. */
export const onTechnicalText = (keep: (text: string) => void) => {
  keepRawText = keep
}

function explain(text: string): string {
  const explained = explainTechnicalText(text)
  if (explained !== text) keepRawText(text)
  return explained
}
