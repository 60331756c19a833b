import fs from 'node:fs'
import path from 'node:path'
import { createTurns } from '#shared/async.ts'
import { readWorkspaceMarketAgentState } from '../config/workspaceConfig.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { copyTree } from '../core/copyTree.ts'
import { patiently } from '../core/heldFiles.ts'
import { finishBrokenInstalls, isUnderWay, removeLeftover } from '../core/installTransaction.ts'
import { isFolder } from '../core/places.ts'
import { removeTree } from '../core/removeTree.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

const turns = createTurns()

/** Installs, updates and deletions of agents come one after the other: each would take the folders of the others for its own. */
export const inAgentFolderTurn = <Result>(run: () => Promise<Result>): Promise<Result> => turns('agents', run)

// ── What an update leaves to its user ──────────────────────────────────────

/** Its memory and abilities, which come new with each version. */
const COMES_WITH_VERSION =
  /^(?:skills|\.agents|quelvar\.json|\.quelvar-package\.json|(?:agents|soul|tools|identity|user|memory|heartbeat)\.md)$/i
/** Lists what came with the installed version: all else was made here. */
const PACKAGE_NOTE = '.quelvar-package.json'

const isFolderWithContent = (place: string) => isFolder(place) && fs.readdirSync(place).length > 0

export async function notePackageFiles(workspace: string): Promise<void> {
  const names = (await fs.promises.readdir(workspace, { recursive: true })).map((name) => name.replaceAll('\\', '/'))
  writeJsonFileWithTrailingNewline(
    path.join(workspace, PACKAGE_NOTE),
    names.filter((name) => !COMES_WITH_VERSION.test(name.split('/')[0]!)),
  )
}

/** What an agent made is its user's, wherever it lies. A folder is named as a whole unless the versions have a part in it. */
export function listUserFiles(workspace: string, newVersion: string): string[] {
  const note = readJsonFileSafe(path.join(workspace, PACKAGE_NOTE), undefined)
  const noted = Array.isArray(note) ? new Set<unknown>(note) : undefined
  const installedAt = Number(readWorkspaceMarketAgentState(workspace)?.installedAt)
  // Older clients noted nothing: there, what has not changed since the installation came with it.
  const cameWithVersion = (name: string) =>
    noted?.has(name) ??
    (fs.existsSync(path.join(newVersion, name)) || fs.lstatSync(path.join(workspace, name)).ctimeMs <= installedAt)

  const listIn = (folder: string): string[] =>
    fs.readdirSync(path.join(workspace, folder), { withFileTypes: true }).flatMap((entry) => {
      const name = path.posix.join(folder, entry.name)
      if (/^createContent$/i.test(name)) return [name]
      if (/^memory$/i.test(name)) return isFolderWithContent(path.join(workspace, name)) ? [name] : []
      if (COMES_WITH_VERSION.test(name)) return []
      const isShared = !noted || noted.has(name) || isFolder(path.join(newVersion, name))
      if (entry.isDirectory() && isShared) return listIn(name)
      return cameWithVersion(name) ? [] : [name]
    })
  return fs.existsSync(workspace) ? listIn('') : []
}

/** Gives a new version what its user has in the old one. Each step is one rename, so that a kill loses nothing. */
export async function bringUserFiles(
  workspace: string,
  newVersion: string,
  move: (from: string, to: string) => Promise<void>,
): Promise<void> {
  for (const name of listUserFiles(workspace, newVersion)) {
    const place = path.join(newVersion, name)
    ensureDirSync(path.dirname(place))
    await move(path.join(workspace, name), place)
  }
}

// ── After a kill ───────────────────────────────────────────────────────────

const UPDATE_BACKUP = /^(.+)\.update-backup-\d+-[\da-f]{6}$/

/** The old workspace returns, or gives the new one what is its user's. */
async function finishBrokenUpdate(backup: string, workspace: string): Promise<void> {
  if (readWorkspaceMarketAgentState(workspace)) {
    let isAllThere = true
    await bringUserFiles(backup, workspace, async (from, to) => {
      if (fs.existsSync(to)) isAllThere = false // Somebody went on working there: both stay.
      else await patiently(() => fs.renameSync(from, to))
    })
    if (isAllThere) await removeLeftover(backup)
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
