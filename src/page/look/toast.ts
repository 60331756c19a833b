import { ElMessage } from 'element-plus/es'
import 'element-plus/theme-chalk/el-badge.css'
import 'element-plus/theme-chalk/el-message.css'
import { h } from 'vue'
import Iconfont from './Iconfont.vue'

const ICONS = { success: 'done', warning: 'warn', error: 'fail', info: 'info' } as const

const show = (type: keyof typeof ICONS) => (message: string) => {
  ElMessage({ type, message, icon: () => h(Iconfont, { name: ICONS[type] }), grouping: true, duration: 3000 })
}

/** An error that ended something and stands nowhere else: it stays until it is closed, by the user or by the answered function. */
function showLasting(message: string): () => void {
  return ElMessage({ type: 'error', message, icon: () => h(Iconfont, { name: ICONS.error }), grouping: true, duration: 0, showClose: true }).close
}

/** A slip of ink at the top, for results of the user's own act. */
export const toast = { success: show('success'), warning: show('warning'), error: show('error'), info: show('info'), lasting: showLasting }

/** The failure's own text, else the given one. */
export const describeFailure = (error: unknown, fallback: string): string => (error instanceof Error && error.message) || fallback
