/** The text of each agent's composer, the skills it may name, and the key that sends. */
import { computed, reactive, readonly, ref } from 'vue'
import { readFirstText, readText, type UnknownRecord } from '#shared/values.ts'
import type { ActiveAgent } from '../../agents/slices.ts'
import { holdTornSentence } from '../../look/lostLetters.ts'
import type { ActiveAgentSkills } from '../../skills/slices.ts'
import type { Draft, SelectableSkill } from '../slices.ts'

/** Asked when a key is pressed. */
export interface DraftNeeds {
  skills: Pick<ActiveAgentSkills, 'activeAgentSkillsReady' | 'activeAgentPrivateSkills' | 'activeAgentGlobalSkills'>
  /** No key does anything. */
  isLocked(): boolean
  /** Some of what was to go along could not be added. */
  lacksFiles?(): boolean
  send(): unknown
  onChange?(agentId: string): void
}

function describeSkill(skill: UnknownRecord, scope: SelectableSkill['scope']): SelectableSkill {
  const slug = readFirstText(skill.slug, skill.installableSlug, skill.name)
  const text = (field: string) => readText(skill[field])
  return {
    id: text('id'),
    slug,
    scope,
    title: readFirstText(skill.title, skill.name, slug),
    intro: readFirstText(skill.intro, skill.summary, skill.description),
    logo: text('logo'),
    icon: text('icon'),
    iconBg: text('iconBg'),
    iconColor: text('iconColor'),
    emoji: text('emoji'),
  }
}

/** One for each slug; the agent's own skill goes before one of all agents. */
export function resolveSelectableSkills(
  ownSkills: readonly object[],
  globalSkills: readonly object[],
): SelectableSkill[] {
  const bySlug = new Map<string, SelectableSkill>()
  const described = [
    ...ownSkills.map((skill) => describeSkill({ ...skill }, 'agent')),
    ...globalSkills.map((skill) => describeSkill({ ...skill }, 'global')),
  ]
  for (const skill of described) if (skill.slug && !bySlug.has(skill.slug)) bySlug.set(skill.slug, skill)
  return [...bySlug.values()]
}

/** The input method's own keys, told in two ways by browsers. */
export const isCompositionKey = ({ isComposing, keyCode }: KeyboardEvent): boolean => isComposing || keyCode === 229

export function useDraft(
  { activeAgentId, onLeave }: Pick<ActiveAgent, 'activeAgentId' | 'onLeave'>,
  { skills, isLocked, lacksFiles, send, onChange }: DraftNeeds,
): Draft {
  // Whichever agent becomes active shows its own: nothing is copied at a switch, so nothing can be copied too late.
  const drafts = reactive(new Map<string, string>())
  const getAgentChatDraft = (agentId: string) => drafts.get(agentId) ?? ''
  const heldBack = reactive(new Set<string>())
  function saveAgentChatDraft(agentId: string, draft: string): void {
    if (draft) drafts.set(agentId, draft)
    else for (const kept of [drafts, heldBack]) kept.delete(agentId)
    onChange?.(agentId)
  }

  const slugs = ref<readonly string[]>([])
  const clearChatPreferredSkills = () => {
    if (slugs.value.length > 0) slugs.value = []
  }
  onLeave(clearChatPreferredSkills)
  const chatSelectableSkills = computed(() =>
    skills.activeAgentSkillsReady.value
      ? resolveSelectableSkills(skills.activeAgentPrivateSkills.value, skills.activeAgentGlobalSkills.value)
      : [],
  )

  function sendChatDraft(): void {
    const agentId = activeAgentId.value
    const written = getAgentChatDraft(agentId)
    // Whoever asks about a file is told first that it would not go along.
    const isIncomplete = lacksFiles?.() === true && !heldBack.has(agentId)
    if (!isIncomplete && !holdTornSentence()) void send()
    // A message that leaves takes its draft along at once.
    const stays = written.trim() !== '' && getAgentChatDraft(agentId) === written
    if (isIncomplete || stays) heldBack.add(agentId)
    // Whoever scans codes or types from paper is at the next one already, and two numbers must not become one.
    if (stays) saveAgentChatDraft(agentId, `${written.trimEnd()}\n`)
  }

  return {
    chatDraft: computed({
      get: () => getAgentChatDraft(activeAgentId.value),
      set: (draft) => saveAgentChatDraft(activeAgentId.value, draft),
    }),
    sendChatDraft,
    chatDraftHeldBack: computed(() => heldBack.has(activeAgentId.value)),
    getAgentChatDraft,
    saveAgentChatDraft,
    chatPreferredSkillSlugs: readonly(slugs),
    chatSelectableSkills,
    chatPreferredSkills: computed(() =>
      slugs.value.flatMap((slug) => chatSelectableSkills.value.find((skill) => skill.slug === slug) ?? []),
    ),
    toggleChatPreferredSkill(given) {
      const slug = given.trim()
      if (slug)
        slugs.value = slugs.value.includes(slug)
          ? slugs.value.filter((known) => known !== slug)
          : [...slugs.value, slug]
    },
    clearChatPreferredSkills,
    handleChatComposerKeydown(event) {
      if (isCompositionKey(event)) return
      if (isLocked()) return event.preventDefault()
      if (event.key !== 'Enter' || event.shiftKey) return
      event.preventDefault()
      sendChatDraft()
    },
  }
}
