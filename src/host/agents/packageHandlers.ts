import type { agentChannels, PackageImportRequest } from '#bridge/agents.ts'
import type { Handlers } from '#bridge/table.ts'
import { textOf } from '../config/values.ts'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { answer } from '../core/answer.ts'
import { importMarketAgentPackage } from './marketInstall.ts'
import { exportAgentPackageToOss } from './package.ts'
import { syncPublishedAgentPackage } from './publishedSync.ts'
import { reloadAgentsAfterChange } from './registry.ts'

type PackageRequests = 'agentMarketExportPackage' | 'agentMarketSyncPublished' | 'agentMarketImportPackage'

async function importPackage(request: PackageImportRequest) {
  try {
    const installed = await importMarketAgentPackage(request)
    laterSteps.invalidateAgentChatCache(installed.agentId)
    return { success: true, ...installed, agents: await reloadAgentsAfterChange() }
  } catch (error) {
    const { code, cause } = error as { code?: unknown; cause?: unknown }
    if (request.preserveAgentState === true) {
      // People are told what to do; whoever reads the log needs the reason behind that.
      const reason = messageOf(cause) || messageOf(error, 'unknown error')
      appendLauncherLogFile('stderr', `[agent-update] ${textOf(code) || 'FAILED'}: ${reason}\n`)
    }
    return { success: false, error: messageOf(error, '导入市场智能体失败'), code: textOf(code), agents: [] }
  }
}

export const packageHandlers: Handlers<Pick<typeof agentChannels, PackageRequests>> = {
  agentMarketExportPackage: (request) =>
    answer(() => exportAgentPackageToOss(request ?? {}), { packageUrl: '' }, '导出智能体安装包失败'),
  agentMarketSyncPublished: (request) =>
    answer(() => syncPublishedAgentPackage(request ?? {}), {}, '同步智能体到本机失败'),
  agentMarketImportPackage: (request) => importPackage(request ?? {}),
}
