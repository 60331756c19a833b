/*
 * Answers the page's requests about skills by handing each one to the module that lists, indexes,
 * installs or removes them. Most handlers give answer a function to run, together with a value
 * that has the result's shape but holds nothing. A missing request to an installer becomes an
 * empty object here, so the installers can read its fields without a null check. Picking a package
 * file is done on the spot through the shell's dialog, and its path comes back to the page, which
 * can send it on in an install request.
 */
import type { runtimeChannels } from '#bridge/runtime.ts'
import type { skillChannels } from '#bridge/skills.ts'
import type { Handlers } from '#bridge/table.ts'
import { textOf } from '../config/values.ts'
import { shell } from '../core/shellAccess.ts'
import type { LaterSteps } from '../core/laterSteps.ts'
import { renewSkillKeys } from './accountKeys.ts'
import { listDuzuHubSkills, searchDuzuHub } from './duzuhub.ts'
import { answer } from '../core/answer.ts'
import { answerSyncRecommendedSkills } from './recommendedSkills.ts'
import { installRegistrySkill, installSkillPackage } from './skillInstall.ts'
import { removeAgentSkill, removeGlobalSkill, removePrivateSkill } from './skillRemove.ts'
import {
  createEmptyInstalledSkillIndexSnapshot,
  ensureInstalledSkillIndexSnapshot,
  loadAgentSkills,
  loadInstalledSkillsOverview,
  scheduleInstalledSkillIndexPrewarm,
} from './skillsIndex.ts'

async function pickSkillPackage(): Promise<{ canceled: boolean; filePath: string }> {
  const [filePath] = await shell().dialogs.showOpenDialog({
    title: '选择技能包',
    buttonLabel: '选择文件',
    choose: 'file',
    filters: [
      { name: '技能包', extensions: ['zip', 'md'] },
      { name: 'ZIP 压缩包', extensions: ['zip'] },
      { name: 'SKILL 文档', extensions: ['md'] },
    ],
  })
  // Closing the dialog without a choice gives an empty list, so filePath is undefined and that
  // alone counts as canceled.
  return { canceled: filePath === undefined, filePath: textOf(filePath) }
}

/** What the rest of the host asks of skills. */
export const skillSteps = { renewSkillKeys } satisfies Partial<LaterSteps>

/**
 * Built anew on each call, so no two answers share the same arrays. Listing and global removal
 * both use it, since both answer with the overview.
 */
const noOverview = () => ({ workspaceDir: '', managedSkillsDir: '', skills: [], privateSkillSummaries: [] })

export const skillHandlers = {
  syncRecommendedSkills: (options) => answerSyncRecommendedSkills(options),
  skillsList: () => answer(() => loadInstalledSkillsOverview(), noOverview()),
  agentSkills: (agentId) => answer(() => loadAgentSkills(agentId), { globalSkills: [], privateSkills: [] }),
  // Only an exact true asks for bootstrap, while force and lowPriority pass through as they came,
  // undefined included.
  skillsVersionIndex: (options) =>
    answer(
      () =>
        ensureInstalledSkillIndexSnapshot({
          force: options?.force,
          bootstrap: options?.bootstrap === true,
          lowPriority: options?.lowPriority,
        }),
      { bootstrapped: false, skillVersionIndex: createEmptyInstalledSkillIndexSnapshot() },
    ),
  // The reason stands after the spread so that it replaces the caller's own: a blank or missing
  // one becomes 'dashboard-enter'.
  skillsPrewarmIndex: (options) =>
    answer(
      () => scheduleInstalledSkillIndexPrewarm({ ...options, reason: textOf(options?.reason) || 'dashboard-enter' }),
      { scheduled: false, running: false },
      '后台预热技能索引失败',
    ),
  skillsPickPackage: () => answer(pickSkillPackage, { canceled: true, filePath: '' }),
  skillsInstall: (slug, options) => answer(() => installRegistrySkill(slug, options ?? {}), {}),
  skillsInstallPackage: (request) => answer(() => installSkillPackage(request ?? {}), {}),
  // An empty slug is refused before any removal starts, because it names no folder of its own.
  skillsRemove: (slug) =>
    textOf(slug) === ''
      ? { success: false, error: '技能标识不能为空' }
      : answer(() => removeGlobalSkill(slug), noOverview()),
  agentSkillRemove: (agentId, slug) => answer(() => removeAgentSkill(agentId, slug), {}),
  privateSkillRemove: (request) => answer(() => removePrivateSkill(request ?? {}), {}),
} satisfies Handlers<typeof skillChannels & Pick<typeof runtimeChannels, 'syncRecommendedSkills'>>

/** What the public registry offers. No screen asks yet, so the page has no method for these. */
export const unlistedSkillHandlers = {
  'launcher:duzuhub-search': (query: unknown) => answer(() => searchDuzuHub(query), { items: [] }),
  'launcher:skills-market': (options: Parameters<typeof listDuzuHubSkills>[0]) =>
    answer(() => listDuzuHubSkills(options ?? {}), { items: [], nextCursor: null }),
}
