import fs from 'node:fs'
import path from 'node:path'
import type { PairingApproval, PairingRequest } from '#bridge/channels.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf } from '../config/values.ts'
import { messageOf } from '../core/failures.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { logGatewayRpcFallback } from '../gateway/mutations.ts'
import { runCommandNoSudo, runJsonCommandSilent } from '../runtime/commands.ts'
import { buildEnv } from '../runtime/environment.ts'
import { resolveDiriDuzuPackageRoot } from '../runtime/gatewayModules.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { loadGatewayOperations } from './gatewayModules.ts'

/** People who wrote to a bot and wait to be let in. The gateway's own module answers quickly, its command line always. */

const LIST_TIMEOUT_MS = 30_000
const APPROVE_TIMEOUT_MS = 60_000
const OPERATIONS = ['listChannelPairingRequests', 'approveChannelPairingCode', 'notifyPairingApproved'] as const

async function loadDiriDuzuChannelPairingModule() {
  const packageRoot = resolveDiriDuzuPackageRoot()
  const file = path.join(packageRoot, 'dist', 'plugin-sdk', 'conversation-runtime.js')
  if (packageRoot === '' || !fs.existsSync(file)) throw new Error('未找到 DiriDuzu 通道配对 SDK')
  const { operations, loadFailure } = await loadGatewayOperations([file], OPERATIONS)
  if (loadFailure !== '') throw new Error(loadFailure)
  const require = (name: (typeof OPERATIONS)[number]) => {
    const operation = operations[name]
    if (!operation) throw new Error(`DiriDuzu 通道配对 SDK 缺少 ${name}`)
    return operation
  }
  return { require, notify: operations.notifyPairingApproved }
}

/** These texts become arguments of a command, where one that begins with a dash would be an option. */
function requireArgument(value: unknown, name: string): string {
  const text = textOf(value)
  if (text === '') throw new Error(`${name}不能为空`)
  if (text.startsWith('-')) throw new Error(`${name}无效`)
  return text
}

const accountFlag = (accountId: string) => (accountId === '' ? [] : ['--account', accountId])

export async function loadPairingRequests(givenChannel: unknown, givenAccountId: unknown): Promise<PairingRequest[]> {
  const channel = requireArgument(givenChannel, '通道标识')
  const accountId = textOf(givenAccountId)
  let requests: unknown
  try {
    const list = (await loadDiriDuzuChannelPairingModule()).require('listChannelPairingRequests')
    requests = await list(channel, buildEnv(), ...(accountId === '' ? [] : [accountId]))
  } catch (error) {
    logGatewayRpcFallback(`pairing.sdk.list:${channel}`, error)
    const answer = await runJsonCommandSilent(
      resolveWindowsDiriDuzuCommand(),
      ['pairing', 'list', channel, '--json', ...accountFlag(accountId)],
      { timeoutMs: LIST_TIMEOUT_MS },
    )
    requests = readSection(answer).requests
  }
  return recordsOf(requests)
    .map((request) => ({
      id: textOf(request.id),
      code: textOf(request.code),
      createdAt: textOf(request.createdAt),
      lastSeenAt: textOf(request.lastSeenAt),
      accountId: firstTextOf(readSection(request, 'meta').accountId, accountId, 'default'),
    }))
    .filter(({ id, code }) => id !== '' && code !== '')
}

/** Lets the person with this code in. Answers who still waits. */
export async function approvePairingRequest({
  channel: givenChannel,
  code: givenCode,
  accountId: givenAccountId,
  notify = true,
}: PairingApproval): Promise<PairingRequest[]> {
  const channel = requireArgument(givenChannel, '通道标识')
  const code = requireArgument(givenCode, '配对码')
  const accountId = textOf(givenAccountId)
  const account = accountId === '' ? {} : { accountId }
  try {
    const sdk = await loadDiriDuzuChannelPairingModule()
    const approved = await sdk.require('approveChannelPairingCode')({ channel, code, ...account, env: buildEnv() })
    if (!approved) throw new Error(`未找到配对码 ${code} 对应的待处理请求`)
    // Whoever is let in already stays so, even when nobody can tell them.
    if (notify) {
      await sdk
        .notify?.({
          channelId: channel,
          id: textOf(readSection(approved).id),
          cfg: loadDiriDuzuRuntimeConfig(),
          ...account,
        })
        .catch((error: unknown) =>
          logToFile(
            `[pairing-sdk] notify failed channel=${channel} account=${accountId || '<default>'} error=${messageOf(error)}`,
            'stderr',
          ),
        )
    }
  } catch (error) {
    logGatewayRpcFallback(`pairing.sdk.approve:${channel}`, error)
    await runCommandNoSudo(
      resolveWindowsDiriDuzuCommand(),
      ['pairing', 'approve', channel, code, ...accountFlag(accountId), ...(notify ? ['--notify'] : [])],
      {
        timeoutMs: APPROVE_TIMEOUT_MS,
      },
    )
  }
  return loadPairingRequests(channel, accountId)
}
