/** The conversations and what feeds them: composers, attachments, reference pictures. Each asks the others only when something happens. */
import type { ActiveAgent, AgentList, ChatPort } from '../agents/slices.ts'
import { useReferences } from '../chat/attachments/referenceAssets.ts'
import type { SkillPackagePort } from '../chat/attachments/pasteDrop.ts'
import { useAttachments } from '../chat/attachments/useAttachments.ts'
import { useDraft } from '../chat/composer/draft.ts'
import { keepDrafts } from '../chat/composer/keptDrafts.ts'
import { useChatEngine } from '../chat/engine/chatEngine.ts'
import type { ComposerPort } from '../chat/engine/context.ts'
import { attachmentsSlice, conversationSlice, draftSlice, referencesSlice, sendingSlice } from '../chat/slices.ts'
import type { ActiveConversation } from '../chat/slices.ts'
import type { Connection } from '../gateway/slices.ts'
import { resolveAccountId } from '../session/accountId.ts'
import type { Onboarding } from '../session/slices.ts'
import { useUserStore } from '../session/user.ts'
import { lendSkills, type SkillsNeeds } from './skills.ts'

export interface ChatNeeds extends Pick<SkillsNeeds, 'takeTurn'> {
  agent: ActiveAgent
  agentList: () => AgentList
  connection: Connection
  onboarding: Onboarding
  isChatOpen(): boolean
  isSavingModelOf(agentId: string): boolean
}

export interface Chat {
  chat: ChatPort
  conversation: ActiveConversation
  skills: ReturnType<typeof lendSkills>
}

export function lendChat({
  agent,
  agentList,
  connection,
  onboarding,
  isChatOpen,
  isSavingModelOf,
  takeTurn,
}: ChatNeeds): Chat {
  const isOccupied = () => engine.conversation.chatExecutionBusy.value || engine.sending.stoppingAgentChat.value
  const skills = lendSkills({
    agent,
    agentList,
    onboarding,
    takeTurn,
    isOccupied: () => isOccupied() || engine.sending.startingNewAgentChatSession.value,
    isInstallingDropped: () => attachments.installingChatSkillPackage.value,
  })
  const { activeSkills, install } = skills
  const skillPackages: SkillPackagePort = {
    isInstalling: () => install.installingSkill.value !== '',
    install: install.installLocalSkillPackage,
    sync: activeSkills.syncActiveAgentChatSkills,
  }

  const composer: ComposerPort = {
    read: (agentId) => ({
      body: draft.getAgentChatDraft(agentId),
      attachments: attachments.getChatAttachmentsForAgent(agentId),
    }),
    write(agentId, { body, attachments: items }) {
      draft.saveAgentChatDraft(agentId, body)
      attachments.setChatAttachments(items, { agentId })
    },
    forgetReferences: (agentId) => references.forgetChatReferences(agentId),
    forgetDrafts: (agentId) => keptDrafts.forget(agentId),
  }
  const keptDrafts = keepDrafts(resolveAccountId(useUserStore()), composer)
  const draft = draftSlice.lend(
    useDraft(agent, {
      skills: activeSkills,
      send: () => engine.sending.sendAgentChat(),
      isLocked: () => engine.sending.chatComposerLocked.value,
      lacksFiles: () => attachments.failedChatFiles.value.length > 0,
      onChange: keptDrafts.note,
    }),
  )
  const attachments = useAttachments(agent, skillPackages, keptDrafts.note)
  attachmentsSlice.lend(attachments)
  keptDrafts.restore()
  const engine = useChatEngine({
    connection,
    activeAgent: agent,
    syncSkills: activeSkills.runAgentChatSkillSync,
    agents: {
      all: () => agentList().agents.value,
      noteUse: (agentId) => void agentList().touchAgentWorkspaceOrder(agentId),
    },
    completeOnboardingTask: onboarding.completeOnboardingTask,
    composer,
    isAgentInUse: (agentId) => isSavingModelOf(agentId) || activeSkills.isSyncingSkillsOf(agentId),
    isTabLoading: () => agentList().agentsLoading.value,
  })
  // After the engine: it looks at the open conversation at once.
  const references = referencesSlice.lend(
    useReferences(agent, attachments, {
      isChatShown: () => isChatOpen() && agent.agentTab.value === 'chat',
      sessionId: () => engine.sessionId.value,
      messages: () => engine.conversation.activeAgentChatMessages.value,
    }),
  )
  conversationSlice.lend(engine.conversation)
  sendingSlice.lend(engine.sending)
  return { chat: engine.port, conversation: engine.conversation, skills }
}
