/*
 * Builds the zip package of a sold agent at the moment it is asked for. The package name is split
 * into slug and version, the agent's texts and skills become workspace files, and these are
 * archived together with a manifest.
 */
import { archive, type Files } from '../content/archive.ts'
import { SOLD_AGENTS, type SoldAgent } from '../content/agents.ts'
import type { World } from '../core/world.ts'
import { skillFiles } from '../skills/catalogue.ts'

const list = (items: string[]) => items.map((item) => `- ${item}`).join('\n')

/** The address names the local agent id before "-package-", as every published package does. */
export const packagePath = (slug: string, version: number) => `packages/agents/${slug}-package-v${version}.zip`

/**
 * Version 1 reads 1.0.0 and version 3 reads 1.2.0.
 */
const versionText = (version: number) => `1.${version - 1}.0`

function workspace(world: World, agent: SoldAgent, version: number): Files {
  // Notes are numbered before the list is reversed, so each keeps its own version while the newest
  // stands first: version 2 lists 1.1.0, then 1.0.0. Later notes stay out of older packages.
  const notes = agent.versions.slice(0, version).map((note, index) => `${versionText(index + 1)}：${note}`)
  return Object.assign(
    {
      'IDENTITY.md': `# IDENTITY.md\n\n- **Name:** ${agent.persona}\n- **Creature:** AI 助手\n- **Vibe:** ${agent.summary}\n\n---\n\n${agent.soul.replace(/^你是/, '我是').replaceAll('你', '我')}\n`,
      'SOUL.md': `# SOUL.md\n\n${agent.soul}\n\n## Vibe\n\n${agent.summary}\n`,
      'AGENTS.md': `# ${agent.name}\n\n${agent.summary}。\n\n## 工作方式\n\n${list(agent.ways)}\n\n## 你能带来什么\n\n${list(agent.details)}\n`,
      'CHANGELOG.md': `# 版本记录\n\n${list(notes.reverse())}\n`,
    },
    ...agent.skills.map((slug) => skillFiles(world, slug, `skills/${slug}/`)),
  ) as Files
}

/** The package of "<slug>-package-v<version>"; nothing when no agent of that name was ever sold. */
export async function agentPackage(world: World, name: string): Promise<Buffer | undefined> {
  const [, slug, version = ''] = /^([\w-]+)-package-v(\d+)$/.exec(name) ?? []
  const agent = SOLD_AGENTS.find((sold) => sold.slug === slug)
  // A version exists if it has a note. With two notes, 3 finds nothing, and neither does 0, which
  // looks at index -1.
  if (!agent || !agent.versions[Number(version) - 1]) return undefined
  const manifest = {
    id: agent.slug,
    name: agent.name,
    identity: { name: agent.name, avatar: `${world.filesUrl}/static/avatars/${agent.slug}.svg` },
  }
  const files: Files = { 'diriduzu.agent.json': `${JSON.stringify(manifest, null, 2)}\n` }
  for (const [file, content] of Object.entries(workspace(world, agent, Number(version))))
    files[`workspace/${file}`] = content
  return archive(files)
}
