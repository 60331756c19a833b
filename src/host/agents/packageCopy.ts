import path from 'node:path'
import { copyTree, type CopyFailure } from '../core/copyTree.ts'
import { blankEnvApiKeys } from './skillEnv.ts'

/** What an agent has made for its user never leaves with the agent. In lower case. */
const AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS = ['createcontent']

const isAgentPackageExcludedWorkspacePath = (relativePath: string): boolean =>
  AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS.includes(relativePath.replaceAll('\\', '/').trim().split('/').find((part) => part !== '')?.toLowerCase() ?? '')

/** Copies a workspace as it may travel: without its user's work, without histories, and without the account's key. */
export async function copyAgentWorkspaceForPackage(workspace: string, targetDir: string): Promise<CopyFailure[]> {
  const failures = await copyTree(workspace, targetDir, {
    keep: (relativePath) => path.posix.basename(relativePath) !== '.git' && !isAgentPackageExcludedWorkspacePath(relativePath),
  })
  await blankEnvApiKeys(targetDir)
  return failures
}
