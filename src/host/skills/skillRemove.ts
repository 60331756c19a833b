import fs from 'node:fs'
import path from 'node:path'
import type { AgentRecord } from '#bridge/agents.ts'
import type { AgentSkills, InstalledSkillsOverview } from '#bridge/skills.ts'
import { createTurns } from '#shared/async.ts'
import { textOf, textsOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { runDuzuHub } from './duzuhub.ts'
import { runInstall } from '../core/installTransaction.ts'
import { loadAgents } from '../agents/registry.ts'
import { invalidateSkillCaches } from '../core/skillRevision.ts'
import { inspectManagedSkill, type LocalSkillSource, type SkillSource } from './skillRecords.ts'
import { findSkillOwner, loadAgentSkills, loadInstalledSkillsOverview } from './skillsIndex.ts'

/** Installs and removals of one skill folder never overlap. */
export const inSkillFolderTurn = createTurns()

/** A skill is one folder directly in the folder of skills. A leading dash would be an option of the registry's tool. */
export const isSkillSlug = (slug: string): boolean =>
  slug !== '' && slug !== '.' && slug !== '..' && !/[/\\\0]/.test(slug) && !slug.startsWith('-')

type RemovedSkill = { removedBy: 'package' | 'direct' | 'duzuhub'; source: SkillSource }

async function removeManagedSkill(
  skillDir: string,
  options: { slug?: string; workdir?: string; localSource?: LocalSkillSource } = {},
): Promise<RemovedSkill> {
  const folder = skillDir.trim()
  const slug = textOf(options.slug) || path.basename(folder).trim()
  if (folder === '') throw new Error('技能目录不能为空')
  if (slug === '') throw new Error('技能 slug 不能为空')
  return inSkillFolderTurn(path.resolve(folder), async () => {
    if (!isSkillSlug(slug) || !fs.existsSync(folder)) throw new Error(`技能不存在：${slug}`)
    const { source, removeStrategy, marketMeta, origin } = inspectManagedSkill(
      folder,
      options.localSource ? { localSource: options.localSource } : {},
    )
    let isDirect = removeStrategy === 'direct'
    if (!isDirect) {
      const workdir = textOf(options.workdir)
      if (workdir === '') throw new Error('技能工作目录不可用')
      await runDuzuHub(['--workdir', workdir, '--dir', 'skills', 'uninstall', slug, '--yes'], {
        streamLogs: true,
      }).catch((error: unknown) => {
        // A damaged skill that the registry never knew is only a folder, also when the tool cannot be had.
        if (origin) throw error
        isDirect = true
      })
    }
    // Moved first and deleted then: a file that is in use leaves a whole skill, not half of one.
    if (isDirect) await runInstall((steps) => steps.setAside(folder))
    invalidateSkillCaches()
    return { source, removedBy: !isDirect ? 'duzuhub' : marketMeta ? 'package' : 'direct' }
  })
}

export async function removeGlobalSkill(
  requested: unknown,
): Promise<Pick<RemovedSkill, 'removedBy'> & InstalledSkillsOverview> {
  const slug = textOf(requested)
  const { DIRIDUZU_HOME, SKILLS_DIR } = clientPaths()
  const { removedBy } = await removeManagedSkill(path.join(SKILLS_DIR, slug), {
    slug,
    workdir: DIRIDUZU_HOME,
    localSource: 'local',
  })
  return { removedBy, ...(await loadInstalledSkillsOverview()) }
}

function requireSlug(requested: unknown): string {
  const slug = textOf(requested)
  if (slug === '') throw new Error('技能 slug 不能为空')
  return slug
}

async function removePrivateSkillFromAgent(
  agent: Pick<AgentRecord, 'workspace'>,
  requested: unknown,
): Promise<RemovedSkill> {
  const workdir = textOf(agent.workspace)
  if (workdir === '') throw new Error('智能体工作区不可用')
  const slug = requireSlug(requested)
  return removeManagedSkill(path.join(workdir, 'skills', slug), { slug, workdir, localSource: 'workspace' })
}

export async function removeAgentSkill(
  agentId: unknown,
  requested: unknown,
): Promise<AgentSkills & InstalledSkillsOverview> {
  const agent = await findSkillOwner(agentId)
  await removePrivateSkillFromAgent(agent, requireSlug(requested))
  const overview = await loadInstalledSkillsOverview()
  return { ...(await loadAgentSkills(agent.id)), ...overview }
}

/** One agent after the other; a failure leaves the skill where it has not been removed yet. */
export async function removePrivateSkill(request: {
  slug?: unknown
  agentIds?: unknown
}): Promise<{ slug: string; removedAgentIds: string[] } & InstalledSkillsOverview> {
  const slug = requireSlug(request.slug)
  const wanted = new Set(textsOf(request.agentIds))
  if (wanted.size === 0) throw new Error('至少选择一个智能体')
  const agents = (await loadAgents()).filter(({ id }) => wanted.has(id))
  if (agents.length === 0) throw new Error('未找到可删除该私有技能的智能体')
  for (const agent of agents) await removePrivateSkillFromAgent(agent, slug)
  return { slug, removedAgentIds: agents.map(({ id }) => id), ...(await loadInstalledSkillsOverview()) }
}
