import fs from 'node:fs'
import path from 'node:path'
import { ensureDirSync } from '../core/clientHome.ts'
import { copyTree, type CopyFailure } from '../core/copyTree.ts'
import { blankEnvApiKeys } from './skillEnv.ts'

/** What an agent has made for its user never leaves with the agent. In lower case. */
export const AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS = ['createcontent']

export const isAgentPackageExcludedWorkspacePath = (relativePath: string): boolean =>
  AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS.includes(relativePath.replaceAll('\\', '/').trim().split('/').find((part) => part !== '')?.toLowerCase() ?? '')

/** Copies a workspace as it may travel: without its user's work, without histories, and without the account's key. */
export async function copyAgentWorkspaceForPackage(workspace: string, targetDir: string): Promise<CopyFailure[]> {
  const failures = await copyTree(workspace, targetDir, {
    keep: (relativePath) => path.posix.basename(relativePath) !== '.git' && !isAgentPackageExcludedWorkspacePath(relativePath),
  })
  await blankEnvApiKeys(targetDir)
  return failures
}

export type StagedSkill = { skillRoot: string; staged: true; copiedFiles: string[]; warning: string }

/** Makes a skill folder of a single document that the user chose. */
export function stageSkillMarkdownImport(documentPath: string, stagingDir: string): StagedSkill {
  ensureDirSync(stagingDir)
  fs.copyFileSync(path.resolve(documentPath), path.join(stagingDir, 'SKILL.md'))
  return {
    skillRoot: stagingDir,
    staged: true,
    copiedFiles: ['SKILL.md'],
    warning: '当前选择的是单个 SKILL.md，本次仅导入该文件本身。如需连同脚本、资源或配置一起导入，请改用 zip 技能包。',
  }
}
