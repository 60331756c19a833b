/** An agent is gone from the screen at once, and comes back when it could not be deleted. */
import { computed, shallowReactive } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { readNumber } from '#shared/values.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { listTasksSoon } from '../gateway/tasksSoon.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { askToConfirm } from '../look/confirm.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { isPrimaryAgentRecord, resolveAgentName } from './agentFace.ts'
import { MESSENGERS, PROVIDERS } from './channelConnect.ts'
import type { ActiveAgent, AgentLifecycle, AgentList, AgentWithdrawal, ChatPort } from './slices.ts'

const MOST_FOLDERS_COUNTED = 100

/** What an agent made lies in its folder. Empty without any. */
async function describeMadeFiles(agentId: string): Promise<string> {
  const folders = ['']
  const names: string[] = []
  for (let counted = 0; folders.length > 0 && counted < MOST_FOLDERS_COUNTED; counted++) {
    const answer = await launcher()
      .agentContentList?.({ agentId, relativeDir: folders.shift()! })
      .catch(() => undefined)
    for (const { name, relativePath, isDirectory } of answer?.success ? answer.entries : []) {
      if (isDirectory) folders.push(relativePath)
      else names.push(name)
    }
  }
  if (names.length === 0) return ''
  return `和它做好的${folders.length > 0 ? '至少' : ''} ${names.length} 个文件（${names.slice(0, 3).join('、')}${names.length > 3 ? ' 等' : ''}）`
}

/** Its tasks only come to rest, with the names and numbers that stand in them. */
async function describeTasks(agentId: string): Promise<string> {
  const tasks = (await listTasksSoon()).filter((job) => job.agentId === agentId)
  return tasks.length > 0 ? `它的 ${tasks.length} 个定时任务会停用，但不会删除，不需要的请到“定时任务”里删除。` : ''
}

/** Whoever writes to it on the phone would wait in vain. */
async function describeBots(agentId: string): Promise<string> {
  const answer = await launcher()
    .channelsOverview?.(agentId)
    .catch(() => undefined)
  const { overview } = answer?.success ? answer : {}
  const bound = PROVIDERS.filter(({ messenger }) => messenger && overview && MESSENGERS[messenger].isBound(overview))
  return bound.length > 0 ? `手机${bound.map(({ name }) => name).join('和')}里发给它的消息将不再有回复。` : ''
}

/**
 * What people should know before an agent goes, whatever it goes for: its words and files go with it, and many texts that
 * are needed stand nowhere but in the conversation.
 */
export async function describeWhatGoes(agentId: string): Promise<string> {
  const [files, tasks, bots] = await Promise.all([
    describeMadeFiles(agentId),
    describeTasks(agentId),
    describeBots(agentId),
  ])
  return `你们的聊天记录${files}也会一起删除，需要的请先另存。${tasks}${bots}`
}

const REFUND_MS = 24 * 3_600_000
/** Whoever deletes what they have bought may think that it is given back. */
function describeRefund({ marketState }: Partial<AgentRecord>): string {
  const { source, price, installedAt } = marketState ?? {}
  const isBought = source === 'official-market' && readNumber(price) > 0
  return isBought && Date.now() - readNumber(installedAt) < REFUND_MS
    ? '删除不会退款：购买后 24 小时内，可以在市场的“购买记录”里解雇它，费用会退回。'
    : ''
}

export interface AgentDeletionNeeds {
  agent: Pick<ActiveAgent, 'activeAgentId' | 'switchTo' | 'setAgentTab'>
  agentList: AgentList
  chat: Pick<ChatPort, 'forget'>
  /** What else the workbench knows of an agent that is gone. */
  forget(agentId: string): void
}

/** `isGone`: the user has signed out meanwhile, and nobody is told any more. */
export function useAgentDeletion(
  { agent, agentList, chat, forget }: AgentDeletionNeeds,
  isGone: () => boolean,
): Pick<AgentLifecycle, 'deleteAgent' | 'deletingAgentId' | 'removeAgent'> {
  const { agents } = agentList
  const { activeAgentId } = agent
  const deleting = shallowReactive(new Set<string>())

  async function deleteAgent(chosen: AgentRecord | string): Promise<void> {
    const agentId = (typeof chosen === 'string' ? chosen : chosen.id).trim()
    if (!agentId || deleting.has(agentId)) return
    const record = typeof chosen === 'string' ? agents.value.find(({ id }) => id === agentId) : chosen
    const name = resolveAgentName(record) || agentId
    const isSure = await askToConfirm({
      title: '删除智能体',
      text: `确定要删除智能体“${name}”吗？此操作会清理对应状态目录。${await describeWhatGoes(agentId)}${describeRefund(record ?? {})}`,
      confirmText: '确认删除',
      danger: true,
      insists: true,
    })
    if (!isSure || deleting.has(agentId)) return
    const { isGoneAlready, hasLeft } = withdraw(agentId)
    await hasLeft
    void isGoneAlready.then(
      (alreadyMissing) => {
        if (!isGone()) toast.success(alreadyMissing ? '智能体已不存在，已清理本地残留' : `已删除智能体：${name}`)
      },
      (error: unknown) => {
        if (!isGone()) toast.error(localizeRuntimeMessage(describeFailure(error, '删除失败')))
      },
    )
  }

  /** Off the screen at once, and back in its place when the host could not delete it. */
  function withdraw(agentId: string) {
    deleting.add(agentId)
    const wasActive = activeAgentId.value === agentId
    const withdrawal = agentList.withdrawAgent(agentId)
    const fallbackId = (agents.value.find(isPrimaryAgentRecord) ?? agents.value[0])?.id ?? ''
    const hasLeft = wasActive ? leaveFor(fallbackId) : Promise.resolve()
    const isGoneAlready = hasLeft.then(() =>
      deleteAtHost(agentId, withdrawal, () => {
        // Whoever has gone on meanwhile stays where they are.
        if (wasActive && [fallbackId, ''].includes(activeAgentId.value)) void agentList.selectAgent(agentId)
      }),
    )
    return { hasLeft, isGoneAlready }
  }

  async function leaveFor(agentId: string): Promise<void> {
    if (agentId) await agentList.selectAgent(agentId)
    else agent.switchTo('')
    agent.setAgentTab('chat')
  }

  /** Answers whether the host did not know it any more. */
  async function deleteAtHost(agentId: string, withdrawal: AgentWithdrawal, goBack: () => void): Promise<boolean> {
    try {
      const { alreadyMissing, warning } = await expectAnswer(launcher().agentsDelete?.(agentId), '删除失败')
      withdrawal.confirm()
      chat.forget(agentId)
      forget(agentId)
      if (warning && !alreadyMissing && !isGone()) toast.warning(warning)
      return alreadyMissing === true
    } catch (error) {
      if (!isGone()) {
        withdrawal.takeBack()
        goBack()
      }
      throw error
    } finally {
      deleting.delete(agentId)
    }
  }

  return {
    deletingAgentId: computed(() => [...deleting].at(-1) ?? ''),
    deleteAgent,
    async removeAgent(agentId) {
      if (!deleting.has(agentId)) await withdraw(agentId).isGoneAlready
    },
  }
}
