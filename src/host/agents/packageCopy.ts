import fs from 'node:fs'
import path from 'node:path'
import { forEachAtOnce } from '#shared/async.ts'
import { copyTree, type CopyFailure } from '../core/copyTree.ts'
import { blankEnvApiKeys } from './skillEnv.ts'

const FILES_AT_ONCE = 4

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

const PIECE_BYTES = 4 * 2 ** 20

async function holdsAny(file: string, secrets: Buffer[]): Promise<boolean> {
  const overlap = Math.max(...secrets.map(({ length }) => length)) - 1
  const handle = await fs.promises.open(file)
  try {
    const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, (await handle.stat()).size + 1))
    for (let position = 0; ; position += piece.length - overlap) {
      const { bytesRead } = await handle.read(piece, 0, piece.length, position)
      if (secrets.some((secret) => piece.subarray(0, bytesRead).includes(secret))) return true
      if (bytesRead < piece.length) return false
    }
  } finally {
    await handle.close()
  }
}

/** People keep keys in notes and scripts too. The last look before a copy leaves this machine: it fails and names the file. */
export async function refuseSecretsInCopy(copyDir: string, secrets: string[]): Promise<void> {
  if (secrets.length === 0) return
  // A key of several lines stands in JSON in another form.
  const wanted = [...new Set(secrets.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]))].map((form) => Buffer.from(form))
  const entries = await fs.promises.readdir(copyDir, { recursive: true, withFileTypes: true })
  await forEachAtOnce(entries.filter((entry) => entry.isFile()), FILES_AT_ONCE, async (entry) => {
    const file = path.join(entry.parentPath, entry.name)
    if (await holdsAny(file, wanted)) throw new Error(`文件 ${path.relative(copyDir, file)} 中含有本机账号的密钥，已停止发布。请移除密钥后重试`)
  })
}
