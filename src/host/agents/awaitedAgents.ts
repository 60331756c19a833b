import path from 'node:path'
import type { AgentIdentity } from '#bridge/agents.ts'
import { readRecord } from '#shared/values.ts'
import { findAgentConfigEntry, loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, textOf } from '../config/values.ts'
import { ensureWorkspaceAgentCreatedAt } from '../config/workspaceConfig.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import { readJsonFileSafe, readJsonForUpdate, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { applyAgentIdentity } from './identity.ts'
import { applyWorkspaceMemoryBootstrap } from './memoryBootstrap.ts'

/**
 * The gateway makes an agent under its id alone; name, face and first memory follow. Until then it is noted here, so that
 * an agent gets them even when the gateway hung and made it later, or when the client was killed in between.
 */
type AwaitedAgent = {
  displayName: string
  presetPrompt?: string
  workspace: string
  identity: AgentIdentity
  askedAt: number
}

/** No gateway hangs that long: this one was never made. */
const FORGOTTEN_AFTER_MS = 24 * 3_600_000

const stateFile = () => path.join(clientPaths().BRIMLET_HOME, 'awaited-agents.json')
const readAwaited = () => readRecord(readJsonFileSafe(stateFile(), {})) as Record<string, AwaitedAgent>
/** Those whose creation runs right now look after themselves. */
const underWay = new Set<string>()

/** While the file is kept from us nothing is written over it: the creation is worth more than its note. */
function changeAwaited(change: (awaited: Record<string, unknown>) => Record<string, unknown>): void {
  try {
    ensureBrimletHome()
    writeJsonFileWithTrailingNewline(stateFile(), change(readJsonForUpdate(stateFile())))
  } catch (error) {
    logLine(`未能记录正在创建的智能体：${messageOf(error)}`, 'stderr')
  }
}

export function awaitAgent({
  id,
  displayName,
  presetPrompt,
  workspace,
  identity,
}: Omit<AwaitedAgent, 'askedAt'> & { id: string }): void {
  underWay.add(id)
  changeAwaited((awaited) => ({
    ...awaited,
    [id]: { displayName, presetPrompt, workspace, identity, askedAt: machine().now() },
  }))
}

/** `isComplete`: it has all that it needs, or will never be made. Otherwise it is looked for whenever the agents are listed. */
export function endCreation(id: string, isComplete: boolean): void {
  underWay.delete(id)
  if (isComplete) changeAwaited(({ [id]: _known, ...others }) => others)
}

/** Gives agents that have turned up since what they still lack. Answers whether there were any. */
export function completeAwaitedAgents(): boolean {
  const waiting = Object.entries(readAwaited()).filter(([id]) => !underWay.has(id))
  if (waiting.length === 0) return false
  const config = loadDiriDuzuRuntimeConfig()
  const found = waiting.filter(([id]) => findAgentConfigEntry(config, id))
  for (const [id, agent] of found) complete(id, agent, textOf(findAgentConfigEntry(config, id)?.name))
  for (const [id, { askedAt }] of waiting) if (machine().now() - askedAt > FORGOTTEN_AFTER_MS) endCreation(id, true)
  return found.length > 0
}

function complete(
  id: string,
  { displayName, presetPrompt, workspace, identity }: AwaitedAgent,
  presentName: string,
): void {
  try {
    // Somebody may have given it another name meanwhile.
    if (['', id].includes(presentName)) {
      updateRuntimeConfig((config) =>
        applyAgentIdentity(config, { id, name: displayName, displayName, workspace, agentDir: '' }, identity),
      )
    }
    ensureWorkspaceAgentCreatedAt(workspace)
    applyWorkspaceMemoryBootstrap(workspace, {
      mode: 'agent-create',
      displayName: firstTextOf(displayName, id),
      presetPrompt,
    })
    endCreation(id, true)
    logLine(`智能体“${displayName}”（${id}）已补全名称和头像。`)
  } catch (error) {
    logLine(`智能体 ${id} 的名称和头像未能补全：${messageOf(error)}`, 'stderr')
  }
}
