import fs from 'node:fs'
import path from 'node:path'
import { copyTree, type CopyFailure } from '../core/copyTree.ts'
import { blankEnvApiKeys } from './skillEnv.ts'

/** What an agent has made for its user never leaves with the agent. In lower case. */
const AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS = ['createcontent']

const isAgentPackageExcludedWorkspacePath = (relativePath: string): boolean =>
  AGENT_PACKAGE_EXCLUDED_WORKSPACE_ROOTS.includes(
    relativePath
      .replaceAll('\\', '/')
      .trim()
      .split('/')
      .find((part) => part !== '')
      ?.toLowerCase() ?? '',
  )

/** The gateway notes by itself, day by day, what was talked about: customers, prices, numbers. What its maker wrote down to be known is kept. */
const DIARY = /^memory\/\d{4}-\d\d-\d\d[^/]*$/i

/** Copies a workspace as it may travel: without its user's work, without histories and diaries, and without the account's key. */
export async function copyAgentWorkspaceForPackage(workspace: string, targetDir: string): Promise<CopyFailure[]> {
  const failures = await copyTree(workspace, targetDir, {
    keep: (relativePath) =>
      !/^(\.git|env\.json\.\d+)$/i.test(path.posix.basename(relativePath)) &&
      !DIARY.test(relativePath) &&
      !isAgentPackageExcludedWorkspacePath(relativePath),
  })
  // An agent is packed without files that nobody can read, but not without those that found no room.
  const full = failures.find(({ code }) => code === 'ENOSPC' || code === 'EDQUOT')
  if (full) throw new Error(full.error)
  const unreadable = (await blankEnvApiKeys(targetDir)).map((file) => ({
    path: path.relative(targetDir, file),
    error: 'settings that nobody can read',
  }))
  return [...failures, ...unreadable]
}

const PIECE_BYTES = 4 * 2 ** 20

/**
 * People keep keys in notes and scripts too. The last look before a copy leaves this machine: it fails and names the file.
 * Blocks its thread, since to wait for each of many small files takes three times as long.
 */
export function refuseSecretsInCopy(copyDir: string, secrets: string[]): void {
  if (secrets.length === 0) return
  // A key of several lines stands in JSON in another form.
  const wanted = [...new Set(secrets.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]))].map((form) =>
    Buffer.from(form),
  )
  const overlap = Math.max(...wanted.map(({ length }) => length)) - 1
  const piece = Buffer.allocUnsafe(PIECE_BYTES + overlap)
  const holdsAny = (file: number): boolean => {
    for (let position = 0; ; position += PIECE_BYTES) {
      const read = piece.subarray(0, fs.readSync(file, piece, 0, piece.length, position))
      if (wanted.some((secret) => read.includes(secret))) return true
      if (read.length < piece.length) return false
    }
  }
  for (const entry of fs.readdirSync(copyDir, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const place = path.join(entry.parentPath, entry.name)
    const file = fs.openSync(place, 'r')
    try {
      if (holdsAny(file))
        throw new Error(`文件 ${path.relative(copyDir, place)} 中含有本机账号的密钥，已停止发布。请移除密钥后重试`)
    } finally {
      fs.closeSync(file)
    }
  }
}
