import path from 'node:path'
import type { ChatPerfReport, coreChannels, SecureSession } from '#bridge/core.ts'
import type { Handlers } from '#bridge/table.ts'
import { NODE_DOWNLOAD_PAGE } from '#shared/buildSettings.ts'
import { currentDashboardUrl } from '../gateway/currentConsole.ts'
import { answer } from '../core/answer.ts'
import { clientPaths } from '../core/clientHome.ts'
import { recordRendererDiagnostic } from '../core/diagnostics.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine, pathRulesOf } from '../core/machine.ts'
import { explainLostService } from '../core/lostService.ts'
import { getClientReleasePlatform } from '../core/releasePlatform.ts'
import { keepPageMemory, keepPageText, loadPageMemory, loadPageText } from '../core/pageMemory.ts'
import { loadSecureSession, saveSecureSession } from '../core/secureSession.ts'
import { shell } from '../core/shellAccess.ts'
import { parseWebAddress } from './windowOpenPolicy.ts'

const textOf = (value: unknown) => (value == null ? '' : String(value).trim())

/** Web addresses and absolute local paths are all that the system's opener ever receives. */
export function classifyOpenTarget(target: string, platform = machine().platform): 'web' | 'path' | 'other' {
  // A drive letter looks like a scheme, so paths are asked first; "\\host\share" would reach another machine.
  const isLocalPath = pathRulesOf(platform).isAbsolute(target) && !/^[\\/]{2}/.test(target)
  if (isLocalPath && (platform !== 'win32' || /^[A-Za-z]:[\\/]/.test(target))) return 'path'
  return parseWebAddress(target) ? 'web' : 'other'
}

async function openTarget(target: string, kind: 'web' | 'path'): Promise<void> {
  if (kind === 'web') return shell().opener.openExternal(target)
  const failure = await shell().opener.openPath(path.normalize(target))
  if (failure) throw new Error(failure)
}

export async function openExternal(given: unknown): Promise<{ success: boolean; error?: string }> {
  const target = textOf(given)
  if (target === '') return { success: false, error: '链接不能为空' }
  const kind = classifyOpenTarget(target)
  if (kind === 'other') return { success: false, error: '只能打开网页地址或本地路径' }
  await openTarget(target, kind)
  return { success: true }
}

const DEFAULT_CONSOLE_ADDRESS = 'http://127.0.0.1:18789'

/** The gateway's console in the user's own browser. No screen asks yet, so the page has no method for it. */
export function openDashboard(given: unknown): undefined {
  const target = textOf(given) || currentDashboardUrl() || DEFAULT_CONSOLE_ADDRESS
  const kind = classifyOpenTarget(target)
  if (kind !== 'other') openTarget(target, kind).catch(() => undefined)
}

const perfName = (value: unknown, limit = Infinity) =>
  textOf(value)
    .replace(/[^A-Za-z0-9_.-]+/g, '-')
    .slice(0, limit)

function perfValue(value: unknown): string {
  if (typeof value === 'number' && Number.isFinite(value)) return `${Math.round(value)}ms`
  return textOf(value).replace(/\s+/g, '_').slice(0, 120)
}

export function formatChatPerfLine({ stage, agentId, runId, metrics }: ChatPerfReport): string {
  const run = textOf(runId).slice(0, 12)
  const entries =
    typeof metrics === 'object' && metrics !== null && !Array.isArray(metrics) ? Object.entries(metrics) : []
  return [
    '[chat-perf]',
    `stage=${perfName(stage, 40) || 'unknown'}`,
    `agent=${perfName(agentId, 80) || 'unknown'}`,
    ...(run ? [`run=${run}`] : []),
    ...entries
      .map(([key, value]) => [perfName(key), perfValue(value)])
      .filter(([key, value]) => key && value)
      .map(([key, value]) => `${key}=${value}`),
  ].join(' ')
}

export const coreHandlers: Handlers<typeof coreChannels> = {
  getPlatform: () => machine().platform,
  getClientPlatform: getClientReleasePlatform,
  readClipboardText: () => shell().clipboard.readText(),
  async writeClipboardText(text) {
    await shell().clipboard.writeText(String(text ?? ''))
    return true as const
  },
  getDiriDuzuHome: () => clientPaths().DIRIDUZU_HOME,
  openExternal,
  explainLostService,
  listUnsavedViews: () => shell().app.listUnsavedViews(),
  installNodeGuide() {
    shell()
      .opener.openExternal(NODE_DOWNLOAD_PAGE)
      .catch(() => undefined)
    return undefined
  },
  chatPerfLog(report) {
    if (machine().platform !== 'win32') return { success: true, skipped: true }
    logLine(formatChatPerfLine(report ?? {}))
    return { success: true }
  },
  reportRendererDiagnostic: recordRendererDiagnostic,
  secureSessionLoad: loadSecureSession,
  async secureSessionSave(session: SecureSession) {
    await saveSecureSession(session)
    return { success: true }
  },
  pageMemoryLoad: loadPageMemory,
  pageMemoryKeep: (entry) =>
    answer(() => {
      keepPageMemory(entry)
      return {}
    }, {}),
  pageTextLoad: (name) => answer(() => ({ text: loadPageText(name) }), { text: '' }),
  pageTextKeep: (entry) =>
    answer(() => {
      keepPageText(entry)
      return {}
    }, {}),
}
