import fs from 'node:fs'
import { createTurns } from '#shared/async.ts'
import { readRecord } from '#shared/values.ts'
import {
  findAgentConfigEntry,
  loadDiriDuzuRuntimeConfig,
  updateRuntimeConfig,
  willSaveDiriDuzuRuntimeConfig,
} from '../config/runtimeConfig.ts'
import type { RuntimeConfig } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { isWindows } from '../core/machine.ts'
import { cloneJsonObject } from '../core/stateFiles.ts'
import { isGatewayRpcOutcomeUnknownError } from '../gateway/controlErrors.ts'
import { logToFile } from '../gateway/fileLog.ts'
import {
  applyDiriDuzuRuntimeConfigViaGateway,
  canUseLegacyGatewayMutationFallback,
  logGatewayRpcFallback,
  readGatewayConfigHash,
  type GatewayConfigApplyResult,
} from '../gateway/mutations.ts'
import { stopWindowsGatewayBeforeMessagingChannelConfigWrite, type GatewayStopResult } from '../gateway/stop.ts'
import { isGatewayProcessAlive } from '../gateway/trackedProcess.ts'
import { FEISHU_CHANNEL_ID, WEIXIN_CHANNEL_ID, type ChannelId } from './bindings.ts'

/** The one way by which a binding reaches the running gateway. */

/** In what the channels differ here. */
export const CHANNEL_WRITES = {
  [FEISHU_CHANNEL_ID]: {
    name: 'feishu',
    tag: '[feishu-bind]',
    accountWaitCapMs: 15_000,
    /** Looks at the plugin and tells of a reload even when the gateway took the change up by itself. */
    alwaysChecksPlugin: true,
  },
  [WEIXIN_CHANNEL_ID]: { name: 'weixin', tag: '[weixin-bind]', accountWaitCapMs: 30_000, alwaysChecksPlugin: false },
} as const satisfies Record<
  ChannelId,
  { name: string; tag: string; accountWaitCapMs: number; alwaysChecksPlugin: boolean }
>

/** Changes a configuration in place. It may run several times, each time on a fresh one, so it does nothing else. */
export type ConfigEdit<Result> = (config: RuntimeConfig) => Result

export type ChannelConfigWrite<Result> = {
  result: Result
  changed: boolean
  /** Undefined when nothing had to change, or when the file was written instead. */
  applied?: GatewayConfigApplyResult
  /** Windows: the stop before the file was written. */
  preConfigStop?: GatewayStopResult
}

const APPLY_TIMEOUT_MS = 30_000
const MOST_ATTEMPTS = 5

function draft<Result>(edit: ConfigEdit<Result>) {
  const loaded = loadDiriDuzuRuntimeConfig()
  // A file that cannot be read right now looks like an empty one, and the gateway would be given just that.
  if (Object.keys(loaded).length === 0 && fs.existsSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH))
    throw new Error('DiriDuzu 配置暂时无法读取，请稍后重试')
  const config = cloneJsonObject(loaded)
  const result = edit(config)
  return { config, result, differs: willSaveDiriDuzuRuntimeConfig(config, loaded) }
}

/** The hash is read before the configuration: what somebody else saves after that makes the gateway refuse, and the edit runs on the new state. */
async function applyThroughGateway<Result>(
  edit: ConfigEdit<Result>,
  note: string,
): Promise<ChannelConfigWrite<Result>> {
  for (let attempt = 1; ; attempt++) {
    const baseHash = await readGatewayConfigHash()
    const { config, result, differs } = draft(edit)
    if (!differs) return { result, changed: false }
    try {
      return {
        result,
        changed: true,
        applied: await applyDiriDuzuRuntimeConfigViaGateway(config, { note, timeoutMs: APPLY_TIMEOUT_MS, baseHash }),
      }
    } catch (error) {
      const isOutdated =
        attempt < MOST_ATTEMPTS &&
        !isGatewayRpcOutcomeUnknownError(error) &&
        (await readGatewayConfigHash().then(
          (hash) => hash !== baseHash,
          () => false,
        ))
      if (!isOutdated) throw error
    }
  }
}

const turns = createTurns()

/** An agent can be deleted while its owner's phone still thinks. Only the main one needs no entry. */
function requireAgentEntry(config: RuntimeConfig, agentId: string): void {
  if (agentId !== DEFAULT_MAIN_AGENT_ID && !findAgentConfigEntry(config, agentId))
    throw new Error(`未找到智能体：${agentId}`)
}

type BindingTarget = {
  channelId: ChannelId
  agentId: string
  accountId: string
  /** Called once the configuration has changed, or may have. */
  onWritten?: () => void
}

/** Writes run one after the other, whichever agent or channel they are for. */
export const writeChannelConfig = <Result>(
  { channelId, agentId, accountId, onWritten = () => {} }: BindingTarget,
  bind: ConfigEdit<Result>,
): Promise<ChannelConfigWrite<Result>> =>
  turns('configuration', async () => {
    const { name, tag } = CHANNEL_WRITES[channelId]
    const edit: ConfigEdit<Result> = (config) => {
      requireAgentEntry(config, agentId)
      return bind(config)
    }
    const { result, differs } = draft(edit)
    if (!differs) return { result, changed: false }
    try {
      const write = await applyThroughGateway(edit, `${name} binding ${agentId}:${accountId}`)
      if (write.changed) onWritten()
      return write
    } catch (error) {
      if (isGatewayRpcOutcomeUnknownError(error)) onWritten()
      // The phone has made its bot by now: a gateway that is gone finds it when it starts.
      const isGone = readRecord(error).rpcRequestSent === false && !isGatewayProcessAlive()
      if (!isGone && !canUseLegacyGatewayMutationFallback(error)) throw error
      logGatewayRpcFallback(`config.apply:${name}-binding`, error)
      const preConfigStop = isWindows()
        ? await stopWindowsGatewayBeforeMessagingChannelConfigWrite(`${name} channel binding`)
        : undefined
      if (preConfigStop) logStop(tag, preConfigStop)
      onWritten()
      return { ...updateRuntimeConfig(edit), ...(preConfigStop ? { preConfigStop } : {}) }
    }
  })

const logStop = (tag: string, stop: GatewayStopResult) =>
  logToFile(
    [
      `${tag} fallback pre-config stop stopped=${stop.stopped ? 'yes' : 'no'} released=${stop.released ? 'yes' : 'no'}`,
      `killed=${stop.killedPids.join(',') || '<none>'} error=${stop.stopCommandFailed?.trim() || '<none>'}`,
    ].join(' '),
    stop.success ? 'stdout' : 'stderr',
  )
