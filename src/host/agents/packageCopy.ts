import path from 'node:path'
import type { Inspect } from '../core/archive.ts'
import { copyTree, type CopyFailure } from '../core/copyTree.ts'
import { blankEnvApiKeys } from './skillEnv.ts'

/** What an agent has made for its user never leaves with the agent. In lower case. */
const AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS = ['createcontent']

const isAgentPackageExcludedWorkspacePath = (relativePath: string): boolean =>
  AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS.includes(relativePath.replaceAll('\\', '/').trim().split('/').find((part) => part !== '')?.toLowerCase() ?? '')

/** Copies a workspace as it may travel: without its user's work, without histories, and without the account's key. */
export async function copyAgentWorkspaceForPackage(workspace: string, targetDir: string): Promise<CopyFailure[]> {
  const failures = await copyTree(workspace, targetDir, {
    keep: (relativePath) => !/^(\.git|env\.json\.\d+)$/i.test(path.posix.basename(relativePath)) && !isAgentPackageExcludedWorkspacePath(relativePath),
  })
  const unreadable = (await blankEnvApiKeys(targetDir)).map((file) => ({ path: path.relative(targetDir, file), error: 'settings that nobody can read' }))
  return [...failures, ...unreadable]
}

/**
 * People keep keys in notes and scripts too. The last look before a copy leaves this machine, while it is packed: it fails
 * and names the file.
 */
export function refuseSecrets(secrets: readonly string[]): Inspect {
  // A key of several lines stands in JSON in another form.
  const wanted = [...new Set(secrets.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]))].map((form) => Buffer.from(form))
  const overlap = Math.max(1, ...wanted.map(({ length }) => length)) - 1
  return (name) => {
    let before: Buffer | undefined
    return (piece) => {
      // One may begin in the piece before.
      const border = before && Buffer.concat([before, piece.subarray(0, overlap)])
      if (wanted.some((secret) => piece.includes(secret) || border?.includes(secret))) {
        throw new Error(`文件 ${path.relative('workspace', name)} 中含有本机账号的密钥，已停止发布。请移除密钥后重试`)
      }
      before = Buffer.from(piece.subarray(Math.max(0, piece.length - overlap)))
    }
  }
}
