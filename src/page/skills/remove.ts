/** Skills go: one of all agents, or a private one from some of those that have it. */
import { onScopeDispose, readonly, ref } from 'vue'
import { resolveAgentName } from '../agents/agentFace.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { askToConfirm } from '../look/confirm.ts'
import { describeFailure, toast } from '../look/toast.ts'
import type { SkillDetailsState } from './details.ts'
import { slugOf } from './identity.ts'
import type { SkillInstallNeeds } from './install.ts'
import type { PrivateSkillUsage } from './privateUsage.ts'
import type { ActiveAgentSkills, PrivateSkill } from './slices.ts'

type Needs = Pick<SkillInstallNeeds, 'agent' | 'agents' | 'installed' | 'catalogue'> & {
  activeSkills: SkillInstallNeeds['activeSkills'] & Pick<ActiveAgentSkills, 'activeAgentPrivateSkills'>
  details: SkillDetailsState
  usage: PrivateSkillUsage
}

const confirmRemoval = (title: string, text: string) =>
  askToConfirm({ title, text, confirmText: '确认删除', danger: true })

export function useSkillRemoval({
  agent: { activeAgentId },
  agents,
  installed,
  catalogue,
  activeSkills,
  details,
  usage,
}: Needs) {
  const removingGlobalSkill = ref('')
  const removingAgentSkill = ref('')
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
  })

  function resolveSkillDisplayName(slug: string): string {
    const known = [
      installed.globalSkills.value,
      catalogue.officialSkills.value,
      installed.privateSkillSummaries.value,
      activeSkills.activeAgentPrivateSkills.value,
    ]
    const titles = known.map((skills) => skills.find((skill) => skill.slug === slug)?.title)
    const detail = details.activeSkillDetail.value
    // The gateway calls a skill by its slug until it has read more of it.
    return (
      titles.find((title) => title && title !== slug) ||
      (detail?.installableSlug === slug && detail.title) ||
      slug ||
      '技能'
    )
  }

  /** Marks the skill while the host removes it. False after a failure, which the user has been told. */
  async function run(mark: typeof removingAgentSkill, slug: string, remove: () => Promise<string>): Promise<boolean> {
    mark.value = slug
    try {
      const done = await remove()
      if (!isDisposed) toast.success(done)
      return true
    } catch (error) {
      if (!isDisposed) toast.error(localizeRuntimeMessage(describeFailure(error, '删除失败')))
      return false
    } finally {
      mark.value = ''
    }
  }

  async function removeGlobalSkill(slug: string): Promise<void> {
    const name = resolveSkillDisplayName(slug)
    if (!(await confirmRemoval('删除全局技能', `确定删除全局技能“${name}”吗？删除后所有智能体都无法继续使用。`))) return
    await run(removingGlobalSkill, slug, async () => {
      installed.applyInstalledSkillsOverview(await expectAnswer(launcher().skillsRemove?.(slug), '删除失败'))
      if (activeAgentId.value) await activeSkills.loadActiveAgentSkills()
      details.closeSkillDetail(slug, ({ scope }) => scope !== 'agent')
      return `已删除技能：${name}`
    })
  }

  async function removeAgentSkill(slug: string): Promise<void> {
    const agentId = activeAgentId.value
    const name = resolveSkillDisplayName(slug)
    if (!agentId || !(await confirmRemoval('删除私有技能', `确定删除私有技能“${name}”吗？`))) return
    await run(removingAgentSkill, slug, async () => {
      const answer = await expectAnswer(launcher().agentSkillRemove?.(agentId, slug), '删除失败')
      installed.applyInstalledSkillsOverview(answer)
      activeSkills.applyActiveAgentSkills(agentId, answer)
      usage.syncActivePrivateSkillUsage(slug)
      details.closeSkillDetail(slug, ({ scope }) => scope === 'agent')
      return `已删除 ${name}`
    })
  }

  async function removePrivateSkillUsage(skill: PrivateSkill, agentIds: readonly string[] = []): Promise<boolean> {
    const slug = slugOf(skill)
    const users = ('agentsUsing' in skill ? skill.agentsUsing : skill.agents).filter(({ id }) => id)
    const chosen = new Set(agentIds.map((id) => id.trim()).filter(Boolean))
    const nameOf = (id: string) => resolveAgentName([...agents(), ...users].find((agent) => agent.id === id)) || id
    const known = users.length > 0 ? users.map(({ id }) => id) : ['agentId' in skill ? skill.agentId : '']
    const targets = chosen.size > 0 ? [...chosen] : known.filter(Boolean)
    if (!slug || !targets[0]) return false

    const name = resolveSkillDisplayName(slug)
    const from =
      targets.length > 1 ? `从已选的 ${targets.length} 个智能体中移除` : `从 「${nameOf(targets[0])}」 中移除`
    if (!(await confirmRemoval('删除私有技能', `确定删除私有技能“${name}”吗？这会${from}。`))) return false
    const isDone = await run(removingAgentSkill, slug, async () => {
      const { removedAgentIds = [], ...overview } = await expectAnswer(
        launcher().privateSkillRemove?.({ slug, agentIds: targets }),
        '删除失败',
      )
      installed.applyInstalledSkillsOverview(overview)
      if (removedAgentIds.includes(activeAgentId.value)) await activeSkills.loadActiveAgentSkills()
      usage.syncActivePrivateSkillUsage(slug)
      const isLeft = installed.privateSkillSummaries.value.some((summary) => summary.slug === slug)
      details.closeSkillDetail(
        slug,
        ({ scope, agentId }) => scope === 'agent' && (!isLeft || !agentId || removedAgentIds.includes(agentId)),
      )
      return targets.length > 1 ? `已从 ${targets.length} 个智能体中删除 ${name}` : `已删除 ${name}`
    })
    // The first of several agents may have lost it all the same.
    if (!isDone && targets.length > 1) await installed.rereadInstalledSkills()
    return isDone
  }

  async function removeSelectedPrivateSkillAgents(): Promise<boolean> {
    const skill = usage.activePrivateSkillUsage.value
    if (!skill || !slugOf(skill)) {
      toast.error('技能标识缺失，请重新打开后重试')
      return false
    }
    if (usage.privateSkillSelectedAgentIds.value.length > 0)
      return removePrivateSkillUsage(skill, usage.privateSkillSelectedAgentIds.value)
    toast.warning('请先选择要移除的智能体')
    return false
  }

  return {
    removingGlobalSkill: readonly(removingGlobalSkill),
    removingAgentSkill: readonly(removingAgentSkill),
    removeGlobalSkill,
    removeAgentSkill,
    removePrivateSkillUsage,
    removeSelectedPrivateSkillAgents,
  }
}
