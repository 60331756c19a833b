import { cutText } from '#shared/values.ts'
import type { Said } from '../../look/act.ts'
import { runAgentPublishPolishWorkflow } from '../../service/workflow.ts'
import { useUserStore } from '../../session/user.ts'
import { normalizeRichTextHtml } from '../../text/richText.ts'
import { PUBLISH_AGENT_NAME_MAX_LENGTH, type PublishDraft, type PublishForm } from './draft.ts'
import { readAgentMemory } from './submission.ts'
import { extractAgentPublishPolishResult, preprocessPolishedHtml } from './workflowAnswers.ts'

/** An outside service writes the form anew from what the agent knows of itself. What it leaves out stays. `write` gets it all at once. */
export async function polishDraft(draft: PublishDraft, write: (texts: Partial<PublishForm>) => void): Promise<Said> {
  const { agentId } = draft
  const content = await readAgentMemory(agentId)
  draft.end.signal.throwIfAborted()
  if (!content) return { warning: '当前智能体的 USER.md、SOUL.md、IDENTITY.md 内容为空' }
  const answer = await runAgentPublishPolishWorkflow({ content, user: String(useUserStore().userId) })
  // Meanwhile another agent may have been chosen, whose texts these are not, or the form put away.
  if (draft.filledFor !== agentId || draft.end.signal.aborted) return undefined
  const result = extractAgentPublishPolishResult(answer)
  if (!result) throw new Error('工作流未返回可用的润色结果')
  const description = normalizeRichTextHtml(preprocessPolishedHtml(result.description))
  write({
    ...(result.name && { name: cutText(result.name, PUBLISH_AGENT_NAME_MAX_LENGTH) }), ...(result.summary && { intro: result.summary }), ...(description && { description }),
    ...(result.tags.length > 0 && { tags: result.tags }),
  })
  return '已根据当前智能体内容润色发布文案'
}
