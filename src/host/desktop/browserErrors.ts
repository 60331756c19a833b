import type { BrowserFailure } from '#bridge/desktop.ts'
import { messageOf } from '../core/failures.ts'

export type BrowserProblem = { code: BrowserFailure; message: string }

const SETUP = '尚未连接 Chrome。请确认浏览器已打开，并按引导开启远程调试。'
const PERMISSION = '尚未获得浏览器连接许可，请到 Chrome 允许本次连接。'

/**
 * The first that matches counts. A port file that is missing also names a missing file, yet all that lacks is the user's
 * permission; a Chrome whose user refused answers 403, and that failure names the port file too.
 */
const PROBLEMS: ReadonlyArray<[pattern: RegExp, code: BrowserFailure, message: string]> = [
  [
    /unknown method|method not found|unsupported method/i,
    'runtime-update',
    '浏览器功能需要后台服务加载更新。请在当前任务结束后重启客户端。',
  ],
  [/server response: 403/i, 'permission', PERMISSION],
  [/DevToolsActivePort/i, 'setup', SETUP],
  [/ENOENT|Cannot find module|MCP.*expected|组件/s, 'component', '浏览器连接组件未就绪，请更新或重新安装客户端。'],
  [/\btimed? ?out|超时/i, 'timeout', '连接尚未完成。请留意 Chrome 的“允许”弹窗，再重试。'],
  [/denied|not allowed|permission|许可|拒绝/i, 'permission', PERMISSION],
  [/Could not connect|attach.*failed/is, 'setup', SETUP],
]

/** Failures whose code and sentence are known where they happen. */
export class BrowserConnectionError extends Error {
  readonly code: BrowserFailure
  constructor(code: BrowserFailure, message: string) {
    super(message)
    this.code = code
  }
}

export function browserError(error: unknown): BrowserProblem {
  if (error instanceof BrowserConnectionError) return { code: error.code, message: error.message }
  const text = messageOf(error) || String(error)
  const [, code, message] =
    PROBLEMS.find(([pattern]) => pattern.test(text)) ??
    ([undefined, 'connection', '浏览器连接暂不可用，请确认后台服务与 Chrome 正常运行后重试。'] as const)
  return { code, message }
}
