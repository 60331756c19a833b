/*
 * Puts together the text of a user turn by passing one string through a chain of steps, each
 * adding its piece to the result so far. The document message built around the body comes first,
 * the append steps add below it, and the prepend steps add above it.
 */
import type { AgentMention, ChatAttachment, PreferredSkill } from '../record.ts'
import { appendInjectedCloudMaterialMetadata, isCloudMaterialAttachment } from './cloudMaterials.ts'
import { prependAgentDelegationInstruction } from './delegation.ts'
import { buildInjectedDocumentMessage } from './document.ts'
import {
  appendImageAttachmentUrlsToText,
  appendInjectedFileAttachmentMetadata,
  appendLinkOnlyDocumentUrlsToText,
} from './files.ts'
import { appendInjectedChatAttachmentOrderMetadata } from './order.ts'
import { prependPreferredSkillsInstruction } from './skills.ts'

export interface UserTurn {
  /** What the user typed, pills as inline sentinels. */
  body: string
  /** In the composer's order. */
  attachments: readonly ChatAttachment[]
  preferredSkills: readonly PreferredSkill[]
  delegatedAgents: readonly AgentMention[]
}

/** The one text that the gateway gets for a user turn. The readers rely on the order of its pieces. */
export function buildUserTurnText({ body, attachments, preferredSkills, delegatedAgents }: UserTurn): string {
  const materials = attachments.filter(isCloudMaterialAttachment)
  const files = attachments.filter((attachment) => !isCloudMaterialAttachment(attachment))
  // Image materials stay in the materials list as well, so they take part in both the picture step
  // and the cloud metadata step.
  const pictures = [...files, ...materials.filter((material) => material.cloudMaterialAssetType === 'Image')]

  let text = buildInjectedDocumentMessage(body, files)
  text = appendImageAttachmentUrlsToText(text, pictures)
  text = appendLinkOnlyDocumentUrlsToText(text, files)
  text = appendInjectedFileAttachmentMetadata(text, files)
  text = appendInjectedCloudMaterialMetadata(text, materials)
  // Takes the unsplit list, because the split above loses how files and materials were
  // interleaved.
  text = appendInjectedChatAttachmentOrderMetadata(text, attachments)
  text = prependPreferredSkillsInstruction(text, preferredSkills)
  // Runs last, which puts the delegation above the skills.
  return prependAgentDelegationInstruction(text, delegatedAgents)
}
