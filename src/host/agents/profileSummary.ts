/*
 * Condenses an agent's memory files into the few sentences by which it is presented. The agent
 * record gives the workspace, the three markdown texts are read from there, and two helpers turn
 * them into identity and positioning. The introduction then joins the name, the identity and a
 * body text, while fixed sentences step in wherever a text looks like an English fallback.
 */
import type { AgentProfileSummary } from '#bridge/agents.ts'
import { firstTextOf, textOf } from '../config/values.ts'
import {
  extractLabeledContextItems,
  extractMemoryField,
  extractMemorySection,
  extractMemoryTailNarrative,
  looksLikeEnglishFallbackText,
  readAgentCoreMemoryFiles,
} from './coreMemory.ts'
import { takeShortSentence } from '../core/memoryText.ts'
import { findAgentOrThrow } from './registry.ts'

const DEFAULT_IDENTITY = '你的专属智能助理'
const DEFAULT_POSITIONING = '当前会围绕你的目标继续协作，并把重要信息记下来。'

const orDefault = (text: string, fallback: string) => (looksLikeEnglishFallbackText(text) ? fallback : text)

function describeIdentity(identityMarkdown: string, soulMarkdown: string): string {
  const creature = extractMemoryField(identityMarkdown, 'Creature')
  const vibe = extractMemoryField(identityMarkdown, 'Vibe')
  const soulVibe = takeShortSentence(extractMemorySection(soulMarkdown, 'Vibe'), 32)
  // A missing creature leaves an empty string, which the filter drops. Creature "猫" with vibe "温和"
  // gives "猫型智能助理，温和风格"; the soul's sentence is used as it stands, without the suffix.
  const parts = [creature && `${creature}型智能助理`, vibe ? `${vibe}风格` : soulVibe].filter((part) => part !== '')
  return orDefault(parts.join('，'), DEFAULT_IDENTITY)
}

function describePositioning(narrative: string, userMarkdown: string): string {
  // The label goes up to its first colon, half or full width: "时区：上海" becomes "上海". An item that
  // was only a label ends up empty and is dropped.
  const items = extractLabeledContextItems(userMarkdown)
    .map((item) => item.replace(/^[^:：]*[:：]\s*/, ''))
    .filter((item) => item !== '')
  const context = items.slice(0, 2).join('，') || takeShortSentence(extractMemorySection(userMarkdown, 'Context'), 84)
  return orDefault(narrative || context, DEFAULT_POSITIONING)
}

/** How an agent would introduce itself, from what stands in its memory. */
export async function buildAgentProfileSummary(agentId: unknown): Promise<AgentProfileSummary> {
  const agent = await findAgentOrThrow(agentId)
  const workspace = agent.workspace.trim()
  const { identityMarkdown, soulMarkdown, userMarkdown } = readAgentCoreMemoryFiles(workspace)
  const name = firstTextOf(extractMemoryField(identityMarkdown, 'Name'), agent.displayName, agent.name, agent.id)
  const narrative = extractMemoryTailNarrative(identityMarkdown)
  // The default identity is returned in its own field, but the introduction recognises it by
  // comparison and leaves it out.
  const identity = describeIdentity(identityMarkdown, soulMarkdown)
  const positioning = describePositioning(narrative, userMarkdown)
  const body = looksLikeEnglishFallbackText(narrative) ? positioning : narrative
  return {
    agentId: textOf(agentId),
    name,
    avatarUrl: agent.avatarUrl.trim(),
    identity,
    positioning,
    introduction: `我是「${name}」，${identity === DEFAULT_IDENTITY ? '' : `${identity}，`}${body}`.replaceAll(
      '，。',
      '。',
    ),
    source: {
      workspace,
      hasIdentity: identityMarkdown.trim() !== '',
      hasSoul: soulMarkdown.trim() !== '',
      hasUser: userMarkdown.trim() !== '',
    },
  }
}
