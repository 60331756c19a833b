/** Agents tell of files that colleagues made for them, by the path in the colleague's own workspace. */
import type { AgentRecord } from '#bridge/agents.ts'
import { agentListSlice } from '../../agents/slices.ts'
import { launcher } from '../../launcher/launcher.ts'
import type { ChatRow } from '../row.ts'
import { conversationSlice } from '../slices.ts'

/** To whom work was given in a conversation, the latest first. */
export function readColleagueIds(rows: readonly ChatRow[]): string[] {
  const given = rows
    .flatMap(({ groupedMessages = [] }) => groupedMessages)
    .filter(({ toolName }) => toolName === 'sessions_spawn')
  return [
    ...new Set(
      given
        .map(({ toolArguments }) => String(toolArguments?.agentId ?? '').trim())
        .filter(Boolean)
        .reverse(),
    ),
  ]
}

/** Read at each act: the colleagues who worked on the open conversation. */
export function useColleagues(): () => AgentRecord[] {
  const [conversation, list] = [conversationSlice.take(), agentListSlice.take()]
  return () =>
    readColleagueIds(conversation?.activeAgentChatMessages.value ?? []).flatMap(
      (id) => list?.agents.value.find((agent) => agent.id === id) ?? [],
    )
}

/**
 * The first of the workspaces that has the file; the agent's own when none does. Several can have one of that name:
 * where a message tells a colleague's result, the colleague's is meant.
 */
export async function findWorkspace(
  path: string,
  own: string,
  colleagues: readonly Pick<AgentRecord, 'id' | 'workspace'>[],
  reporterId = '',
): Promise<string> {
  const others = colleagues
    .map(({ id, workspace }) => ({ id, workspace: workspace.trim() }))
    .filter(({ workspace }) => workspace && workspace !== own)
  if (others.length === 0 || /^(?:[~/\\]|[a-z]:)/i.test(path)) return own
  const reporter = others.filter(({ id }) => id === reporterId)
  for (const { workspace } of [...reporter, { workspace: own }, ...others]) {
    const state = await launcher()
      .statLocalPath?.({ targetPath: path, workspace })
      .catch(() => undefined)
    if (state?.exists) return workspace
  }
  return own
}
