import { ElMessage } from 'element-plus/es'
import 'element-plus/theme-chalk/el-badge.css'
import 'element-plus/theme-chalk/el-message.css'
import { h } from 'vue'
import { explainTechnicalText, tellInWords } from '#shared/failureText.ts'
import Iconfont from './Iconfont.vue'

const ICONS = { success: 'done', warning: 'warn', error: 'fail', info: 'info' } as const

const open = (type: keyof typeof ICONS, message: string, duration: number) =>
  ElMessage({
    type,
    message: explain(message),
    icon: () => h(Iconfont, { name: ICONS[type] }),
    grouping: true,
    duration,
  })
const show = (type: keyof typeof ICONS) => (message: string) => {
  open(type, message, 3000)
}

const NEWS_MS = 8000
const SIGNS_OF_LIFE = ['pointermove', 'pointerdown', 'keydown', 'wheel'] as const

/** Nobody waits for it, and nobody may be there: it stays until somebody moves, and then long enough to be found and read. */
const showUntilSeen = (type: keyof typeof ICONS) => (message: string) => {
  const slip = open(type, message, 0)
  const returned = new AbortController()
  const leaveSoon = () => {
    returned.abort()
    setTimeout(slip.close, NEWS_MS)
  }
  for (const sign of SIGNS_OF_LIFE)
    window.addEventListener(sign, leaveSoon, { capture: true, passive: true, signal: returned.signal })
}

/** A slip of ink at the top, for results of the user's own act. */
export const toast = {
  success: show('success'),
  warning: show('warning'),
  info: show('info'),
  /** What went wrong by itself, perhaps in the night. */
  news: showUntilSeen('warning'),
  /** What a scheduled task told out of sight. */
  reminder: showUntilSeen('info'),
  error: (message: string) => show('error')(tellInWords(explain(message), '操作失败')),
  /** What the user asked for so long ago that they may have gone meanwhile. */
  lateError: showUntilSeen('error'),
}

/** What they say is meant for whoever is there now. */
export const closeToasts = (): void => ElMessage.closeAll()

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
