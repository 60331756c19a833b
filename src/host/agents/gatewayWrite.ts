import { textOf, type JsonRecord } from '../config/values.ts'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { isGatewayRpcOutcomeUnknownError } from '../gateway/controlErrors.ts'
import {
  canUseLegacyGatewayMutationFallback,
  logGatewayRpcFallback,
  requestGatewayMutationRpc,
  resolveGatewayMutationReconcileTimeoutMs,
  resolveGatewayWriteRpcTimeoutMs,
  waitForAgentRuntimeConfigState,
  type AgentEntryExpectation,
} from '../gateway/mutations.ts'

type AgentWrite = {
  method: 'agents.create' | 'agents.update' | 'agents.delete'
  agentId: string
  params: JsonRecord
  /** What the configuration shows of the agent when the write has had its effect. */
  expected: AgentEntryExpectation
  /** Stands for the gateway's answer when that was lost. */
  reconciled: JsonRecord
  /** The other way, by the gateway's command line. Taken only when the gateway surely did nothing. */
  runCommand(): Promise<unknown>
  /** The name of the write in the log. */
  operation?: string
}
export type AgentWriteResult = { by: 'gateway' | 'command'; answer: unknown }

/**
 * Changes an agent once: by the gateway, or else by its command line. A write whose answer was lost is never sent again;
 * the configuration tells whether it arrived, and when it does not, the failure goes to the caller.
 */
export async function writeAgent(write: AgentWrite): Promise<AgentWriteResult> {
  const operation = write.operation ?? write.method
  try {
    return {
      by: 'gateway',
      answer: await requestGatewayMutationRpc(write.method, write.params, {
        timeoutMs: resolveGatewayWriteRpcTimeoutMs(),
      }),
    }
  } catch (error) {
    if (isGatewayRpcOutcomeUnknownError(error)) {
      const { matched, elapsedMs } = await waitForAgentRuntimeConfigState(write.agentId, {
        ...write.expected,
        timeoutMs: resolveGatewayMutationReconcileTimeoutMs(),
      })
      if (matched) {
        appendLauncherLogFile(
          'stdout',
          `[gateway-rpc] reconciled operation=${operation} agent=${write.agentId} elapsedMs=${elapsedMs}\n`,
        )
        return { by: 'gateway', answer: write.reconciled }
      }
    }
    if (!canUseLegacyGatewayMutationFallback(error)) throw error
    logGatewayRpcFallback(operation, error)
    return { by: 'command', answer: await write.runCommand() }
  }
}

/** Arguments of the gateway's command line; a flag without a value is left out. */
export const commandFlags = (flags: Record<string, unknown>): string[] =>
  Object.entries(flags).flatMap(([flag, value]) => (textOf(value) === '' ? [] : [`--${flag}`, textOf(value)]))
