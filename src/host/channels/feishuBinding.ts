import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { cloneJsonObject } from '../core/stateFiles.ts'
import { isGatewayRpcOutcomeUnknownError } from '../gateway/controlErrors.ts'
import { logToFile, yesNo } from '../gateway/fileLog.ts'
import { feishuQrBindSessions, type TakeoverProgress } from './bindSessions.ts'
import { FEISHU_CHANNEL_ID, resolveAgentChannelAccountId } from './bindings.ts'
import { bringUpChannel, needsFullRestart, type BringUp } from './channelBringUp.ts'
import { writeChannelConfig } from './channelConfigWrite.ts'
import {
  clearChannelAllowFrom,
  readMovingAllowFrom,
  removeChannelPairingRequests,
  updateChannelAllowFrom,
} from './credentials.ts'
import {
  bindFeishuApp,
  unbindFeishuAgent,
  type FeishuApp,
  type FeishuTakeover,
  type MovedAccount,
} from './feishuConfig.ts'
import { ensureFeishuPluginReady } from './feishuPlugin.ts'

const WARNINGS: Record<Exclude<BringUp['failed'], ''>, string> = {
  reload: '配置已保存，但后台服务重载失败：',
  plugin: '配置已保存，但飞书插件重载后未就绪：',
  account: '配置已保存，但飞书通道未就绪：',
}

/** The people who could write to a bot go with it to its new account. */
function moveAllowFrom({ from, to }: MovedAccount): void {
  const senders = readMovingAllowFrom(FEISHU_CHANNEL_ID, from)
  if (senders.length > 0) updateChannelAllowFrom(FEISHU_CHANNEL_ID, to, (known) => [...known, ...senders])
  clearChannelAllowFrom(FEISHU_CHANNEL_ID, from)
}

/** A new bot listens to its maker alone. Answers whether the list became another. */
const letIn = ({ accountId, isNewBot }: FeishuTakeover, { allowFrom }: FeishuApp): boolean =>
  updateChannelAllowFrom(FEISHU_CHANNEL_ID, accountId, (known) => [...(isNewBot ? [] : known), ...allowFrom])

function forgetReplaced({ accountId, duplicateAccountIds, displacedAgentIds, moved }: FeishuTakeover): void {
  if (moved) moveAllowFrom(moved)
  for (const duplicate of duplicateAccountIds) clearChannelAllowFrom(FEISHU_CHANNEL_ID, duplicate)
  removeChannelPairingRequests(FEISHU_CHANNEL_ID, [accountId, ...duplicateAccountIds])
  for (const agentId of displacedAgentIds) forgetFeishuAgent(agentId)
}

type FeishuBindingResult = {
  accountId: string
  /** Why the bot does not answer yet; empty when it does. What was written stays. */
  warning: string
}

const UNFOLLOWED: TakeoverProgress = { written() {}, postponed: () => true }

/** Gives an agent a Feishu app as its own bot, and waits until it answers. */
export async function saveFeishuChannelBinding(
  app: FeishuApp,
  progress: TakeoverProgress = UNFOLLOWED,
): Promise<FeishuBindingResult> {
  const { agentId } = app
  const accountId = resolveAgentChannelAccountId(agentId, FEISHU_CHANNEL_ID)
  const { pendingRestart } = await ensureFeishuPluginReady()
  // Before the bot is bound: a client that ends in between must leave neither one that answers nobody nor one that obeys a former owner.
  const before = readMovingAllowFrom(FEISHU_CHANNEL_ID, accountId)
  const isListChanged = letIn(bindFeishuApp(cloneJsonObject(loadDiriDuzuRuntimeConfig()), app), app)
  const write = await writeChannelConfig(
    { channelId: FEISHU_CHANNEL_ID, agentId, accountId, onWritten: progress.written },
    (config) => bindFeishuApp(config, app),
  ).catch((error: unknown) => {
    if (!isGatewayRpcOutcomeUnknownError(error)) updateChannelAllowFrom(FEISHU_CHANNEL_ID, accountId, () => before)
    throw error
  })
  const allowFromChanged = letIn(write.result, app) || isListChanged
  forgetReplaced(write.result)
  logToFile(
    [
      `[feishu-bind] save start agent=${agentId} account=${accountId} runtimeChanged=${yesNo(write.changed)}`,
      `configVia=${write.applied ? 'gateway-rpc' : 'file'} configRestartScheduled=${yesNo(write.applied?.gatewayRestartScheduled)}`,
      `configRestartObserved=${yesNo(write.applied?.gatewayRestartObserved)} allowFromChanged=${yesNo(allowFromChanged)}`,
      `pendingRestart=${yesNo(pendingRestart)} shouldReload=${yesNo(needsFullRestart(write, pendingRestart))} mode=qr`,
    ].join(' '),
  )
  if (!write.changed && !allowFromChanged && !pendingRestart) return { accountId, warning: '' }
  const { failed, error, plugin } = await bringUpChannel(FEISHU_CHANNEL_ID, accountId, write, pendingRestart, progress)
  const warning = failed === '' ? '' : `${WARNINGS[failed]}${error}`
  logToFile(
    `[feishu-bind] plugin enabled=${yesNo(plugin?.enabled)} status=${plugin?.status ?? '<none>'} warning=${warning || '<none>'}`,
    warning === '' ? 'stdout' : 'stderr',
  )
  return { accountId, warning }
}

/** What the client keeps of an agent's bot beside the configuration. */
function forgetFeishuAgent(agentId: string): void {
  const accountId = resolveAgentChannelAccountId(agentId, FEISHU_CHANNEL_ID)
  feishuQrBindSessions.clear(agentId)
  const { LEGACY_FEISHU_AUTO_BIND_DIR } = clientPaths()
  for (const name of [accountId, `${accountId}.json`])
    fs.rmSync(path.join(LEGACY_FEISHU_AUTO_BIND_DIR, name), { recursive: true, force: true })
  clearChannelAllowFrom(FEISHU_CHANNEL_ID, accountId)
  removeChannelPairingRequests(FEISHU_CHANNEL_ID, [accountId])
}

/** The gateway reads its configuration anew by itself: a bot without an account is asked for no more. */
export function removeFeishuChannelStateForAgent(givenAgentId: string): void {
  const agentId = givenAgentId.trim()
  if (agentId === '') return
  updateRuntimeConfig((config) => unbindFeishuAgent(config, agentId))
  forgetFeishuAgent(agentId)
}
