/** Agents come, change and go. */
import { onScopeDispose, ref } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import type { OfficialAgent } from '#shared/officialAgents.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import type { Connection } from '../gateway/slices.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { describeFailure, toast } from '../look/toast.ts'
import type { Onboarding } from '../session/slices.ts'
import { useAgentDeletion, type AgentDeletionNeeds } from './agentDeletion.ts'
import { resolveAgentPicture } from './agentFace.ts'
import { buildPresetRequest } from './first-run/presetRequest.ts'
import { buildIntroduction, introduceAgent } from './introduction.ts'
import { waitForAgent } from './lateAgent.ts'
import type { ActiveAgent, AgentDialogs, AgentLifecycle, ChatPort } from './slices.ts'

export interface AgentLifecycleNeeds extends AgentDeletionNeeds {
  agent: ActiveAgent
  dialogs: AgentDialogs
  chat: ChatPort
  connection: Pick<Connection, 'request'>
  onboarding: Pick<Onboarding, 'completeOnboardingTask'>
  /** Brings the place with the conversations on the screen, unless it is there. */
  openChat(): Promise<void>
  loadChannels(): Promise<void>
  loadSkills(): Promise<unknown>
}

export function useAgentLifecycle(needs: AgentLifecycleNeeds): AgentLifecycle {
  const { agent, agentList, dialogs, chat, onboarding, openChat } = needs
  const { agents } = agentList
  const { activeAgentId } = agent
  const creatingAgent = ref(false)
  const updatingAgentIdentity = ref(false)
  const installingPresetAgentKey = ref('')

  /** The user has signed out: what still arrives must neither lead the next one anywhere nor speak to them. */
  let isGone = false
  onScopeDispose(() => {
    isGone = true
  })

  const fail = (error: unknown, fallback: string) => {
    if (!isGone) toast.error(localizeRuntimeMessage(describeFailure(error, fallback)))
  }
  const warn = (warning: string | undefined) => {
    if (warning?.trim()) toast.warning(warning)
  }

  async function createAgent(): Promise<void> {
    if (creatingAgent.value) return
    creatingAgent.value = true
    try {
      const { displayName, avatar, responsibilities } = dialogs.agentForm
      const name = displayName.trim()
      if (!name) throw new Error('请先填写智能体昵称')
      const duties = responsibilities.trim()
      const introduction = buildIntroduction(name, duties)
      // Its files keep the duties, too: whoever goes straight to work answers no questions, and the next conversation begins anew.
      const answer = await launcher().agentsCreate?.({
        displayName: name,
        avatar: avatar.trim(),
        ...(duties && { presetPrompt: duties }),
      })
      if (isGone) return
      const isUnconfirmed = answer?.outcomeUnknown === true && Boolean(answer.agentId)
      if (!answer?.success && !isUnconfirmed) throw new Error(answer?.error?.trim() || '创建智能体失败')
      // The dialog may have been closed, and opened again for another one.
      const isAwaited = dialogs.agentForm.displayName.trim() === name
      if (isAwaited) {
        dialogs.showAgentDialog.value = false
        dialogs.resetAgentForm()
      }
      if (isUnconfirmed) {
        warn(answer!.error)
        return void welcomeLateAgent(answer!.agentId!, name, introduction)
      }
      announceAgent(name, answer!.agents)
      warn(answer!.warning)
      if (answer!.agentId) await beginWith(answer!.agentId, introduction, isAwaited)
    } catch (error) {
      fail(error, '创建智能体失败')
    } finally {
      creatingAgent.value = false
    }
  }

  function announceAgent(name: string, told: readonly AgentRecord[] | undefined): void {
    if (told) agentList.applyAgents(told)
    onboarding.completeOnboardingTask('create-agent')
    toast.success(`已创建智能体：${name}`)
  }

  /** The gateway hung while it should have made the agent, and may do so yet. */
  async function welcomeLateAgent(agentId: string, name: string, introduction: string): Promise<void> {
    const told = await waitForAgent(agentId, needs.connection, () => !isGone)
    if (isGone) return
    if (!told) return toast.warning(`“${name}”一直没有出现，可能没有创建成功，可以重新创建`)
    announceAgent(name, told)
    await beginWith(agentId, introduction, false)
  }

  /** Whoever did not wait for the agent is doing something else by now and stays there; it introduces itself all the same. */
  async function beginWith(agentId: string, introduction: string, isAwaited: boolean): Promise<void> {
    // Before anything of the chat is read or drawn: not even for a moment may the text show.
    chat.expectIntro(agentId, introduction)
    if (isAwaited) {
      agent.switchTo(agentId)
      agent.setAgentTab('chat')
      await openChat()
      await chat.load({ scrollToLatest: true, skipBlockingRefresh: true })
    }
    void introduceAgent({ agent, chat }, agentId, introduction, isAwaited)
  }

  async function installOfficialPresetAgent(preset: OfficialAgent): Promise<boolean> {
    const agentId = preset.agentId.trim()
    if (!agentId || installingPresetAgentKey.value) return false
    installingPresetAgentKey.value = agentId
    try {
      const answer = await expectAnswer(
        launcher().agentsInstallPreset?.(buildPresetRequest(preset)),
        '安装官方推荐智能体失败',
      )
      if (isGone) return true
      if (answer.agents) agentList.applyAgents(answer.agents)
      onboarding.completeOnboardingTask('create-agent')
      // Whoever has closed the dialog meanwhile stays where they are.
      if (dialogs.showPresetAgentDialog.value) {
        dialogs.showPresetAgentDialog.value = false
        agent.setAgentTab('chat')
        await openChat()
        if (answer.agentId) await agentList.selectAgent(answer.agentId)
      }
      toast.success(`已添加官方智能体：${preset.agentName.trim() || answer.agentId || agentId}`)
      warn(answer.warning)
      return true
    } catch (error) {
      fail(error, '安装官方推荐智能体失败')
      return false
    } finally {
      installingPresetAgentKey.value = ''
    }
  }

  async function startSkillCreationViaChat(): Promise<void> {
    const target = agents.value.find(({ isDefault }) => isDefault) ?? agents.value[0]
    if (!target) throw new Error('当前没有可用的智能体，请先创建智能体')
    await openChat()
    await agentList.selectAgent(target.id)
    await chat.load()
    await chat.send({ agentId: target.id, body: '来创建一个技能，请询问我这个技能需要干什么', clearComposer: false })
  }

  async function saveAgentIdentity(): Promise<void> {
    if (updatingAgentIdentity.value) return
    updatingAgentIdentity.value = true
    try {
      const { agentId, displayName, avatar: picture } = dialogs.agentEditForm
      const record = agents.value.find(({ id }) => id === agentId)
      // A picture that stays is stored as it was, which may be a file of the agent's own.
      const avatar = record && picture === resolveAgentPicture(record) ? record.avatar : picture.trim()
      const answer = await expectAnswer(
        launcher().agentsUpdateIdentity?.({ agentId, displayName: displayName.trim(), avatar }),
        '保存失败',
      )
      if (isGone) return
      if (answer.agents) agentList.applyAgents(answer.agents)
      // The dialog may have been closed and opened again for another agent.
      if (dialogs.agentEditForm.agentId === agentId) dialogs.showAgentEditDialog.value = false
      toast.success('智能体信息已更新')
    } catch (error) {
      fail(error, '保存失败')
    } finally {
      updatingAgentIdentity.value = false
    }
  }

  async function openAgentChatWorkspace(id: string): Promise<boolean> {
    const agentId = id.trim()
    if (!agentId) return false
    agent.setAgentTab('chat')
    await openChat()
    if (activeAgentId.value === agentId) await chat.load({ force: true, scrollToLatest: true })
    else await agentList.selectAgent(agentId)
    return true
  }

  async function handleAgentTabChange(tab: string): Promise<void> {
    if (!activeAgentId.value) return
    if (tab === 'channels') return needs.loadChannels()
    if (!['basic', 'skills', 'chat'].includes(tab)) return void (await needs.loadSkills())
    agent.setAgentTab('chat')
    await chat.load()
  }

  return {
    handleAgentTabChange,
    openAgentChatWorkspace,
    creatingAgent,
    createAgent,
    updatingAgentIdentity,
    saveAgentIdentity,
    ...useAgentDeletion(needs, () => isGone),
    installingPresetAgentKey,
    installOfficialPresetAgent,
    startSkillCreationViaChat,
  }
}
