import type { ActiveAgent } from '../../agents/slices.ts'
import type { Attachments } from '../slices.ts'
import { useComposerAttachments, type ComposerAttachments } from './composerState.ts'
import { usePasteAndDrop, type SkillPackagePort } from './pasteDrop.ts'

/** The attachments of all composers, and the ways in: picked, pasted and dropped files. */
export function useAttachments(
  agent: Pick<ActiveAgent, 'activeAgentId'>,
  skillPackages: SkillPackagePort,
  onChange?: (agentId: string) => void,
): Attachments & ComposerAttachments {
  const attachments = useComposerAttachments(agent, onChange)
  return { ...attachments, ...usePasteAndDrop(agent, attachments.addChatAttachments, skillPackages) }
}
