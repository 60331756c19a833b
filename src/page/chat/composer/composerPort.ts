import type { ComposerPort } from '../engine/context.ts'
import type { Attachments, Draft, References } from '../slices.ts'

/** The composers of all agents, as a send empties them and gives back what could not leave. */
export const createComposerPort = (draft: () => Draft, attachments: () => Attachments, references: () => References): ComposerPort => ({
  read: (agentId) => ({ body: draft().getAgentChatDraft(agentId), attachments: attachments().getChatAttachmentsForAgent(agentId) }),
  write(agentId, { body, attachments: waiting }) {
    draft().saveAgentChatDraft(agentId, body)
    attachments().setChatAttachments(waiting, { agentId })
  },
  forgetReferences: (agentId) => references().forgetChatReferences(agentId),
})
