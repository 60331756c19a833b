import fs from 'node:fs'
import path from 'node:path'
import { createTurns } from '#shared/async.ts'
import { readWorkspaceMarketAgentState } from '../config/workspaceConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { copyTree } from '../core/copyTree.ts'
import { patiently } from '../core/heldFiles.ts'
import { finishBrokenInstalls, isUnderWay, removeLeftover } from '../core/installTransaction.ts'
import { removeTree } from '../core/removeTree.ts'

const turns = createTurns()

/** Installs, updates and deletions of agents come one after the other: each would take the folders of the others for its own. */
export const inAgentFolderTurn = <Result>(run: () => Promise<Result>): Promise<Result> => turns('agents', run)

// ── What an update leaves to its user ──────────────────────────────────────

/** What an agent made is its user's, whatever version made it. "memory" stays too, when there is anything in it. */
const AGENT_UPDATE_PRESERVED_WORKSPACE_ROOTS = ['createContent']
const MEMORY_ROOT = 'memory'

export function listPreservedRoots(workspace: string): string[] {
  const memory = path.join(workspace, MEMORY_ROOT)
  const hasMemory =
    fs.statSync(memory, { throwIfNoEntry: false })?.isDirectory() === true && fs.readdirSync(memory).length > 0
  return [...AGENT_UPDATE_PRESERVED_WORKSPACE_ROOTS, ...(hasMemory ? [MEMORY_ROOT] : [])].filter((name) =>
    fs.existsSync(path.join(workspace, name)),
  )
}

// ── After a kill ───────────────────────────────────────────────────────────

const UPDATE_BACKUP = /^(.+)\.update-backup-\d+-[\da-f]{6}$/

/** The old workspace returns, or gives the new one what is its user's. */
async function finishBrokenUpdate(backup: string, workspace: string): Promise<void> {
  if (readWorkspaceMarketAgentState(workspace)) {
    for (const name of listPreservedRoots(backup)) {
      if (fs.existsSync(path.join(workspace, name))) return // Somebody went on working there: both stay.
      await patiently(() => fs.renameSync(path.join(backup, name), path.join(workspace, name)))
    }
    await removeLeftover(backup)
    return
  }
  // A gateway that ran on may have made an empty workspace in its place.
  if (fs.existsSync(workspace)) {
    if ((await copyTree(workspace, backup, { overwrite: false })).length > 0) return
    await removeTree(workspace)
  }
  await patiently(() => fs.renameSync(backup, workspace))
}

/** Puts right what a client that was killed left of installs and updates. */
export async function finishBrokenAgentInstalls(): Promise<void> {
  const { WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
  for (const folder of [WORKSPACES_DIR, AGENTS_DIR]) await finishBrokenInstalls(folder)
  for (const name of await fs.promises.readdir(WORKSPACES_DIR).catch(() => [])) {
    const workspace = UPDATE_BACKUP.exec(name)?.[1]
    const backup = path.join(WORKSPACES_DIR, name)
    if (workspace !== undefined && !isUnderWay(backup))
      await finishBrokenUpdate(backup, path.join(WORKSPACES_DIR, workspace))
  }
}
