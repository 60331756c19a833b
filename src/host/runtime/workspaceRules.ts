import fs from 'node:fs'
import path from 'node:path'
import { buildAgentWorkspaceCoreRuleInjections } from '../config/ruleBlocks.ts'
import { upsertWorkspaceMarkdownInjectionsForFile } from '../config/ruleInjection.ts'
import { ensureRuntimeAgentsList, loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { memberOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { expandUserHomePath, isPathInsideOrEqual, isRealPathInside } from '../core/paths.ts'
import { isFolder } from '../core/places.ts'
import { messageOf } from '../core/failures.ts'

const WORKSPACE_FILES = ['AGENTS.md', 'TOOLS.md', 'USER.md', 'SOUL.md', 'MEMORY.md', 'IDENTITY.md']

/** Folders directly in a folder; a link is not taken for one. */
export function listSubfolders(folder: string): string[] {
  try {
    return fs
      .readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => path.join(folder, entry.name))
  } catch {
    return []
  }
}

/** Those places that are folders, each once. */
export const existingFolders = (places: string[]) =>
  [...new Set(places.map((place) => path.resolve(place)))].filter(isFolder)

/** False for a place in the home from which a link leads out of it, perhaps to where the user's data came from. */
export const isHomesOwn = (home: string, place: string) =>
  !isPathInsideOrEqual(home, place) || isRealPathInside(home, place)

function listConfiguredWorkspaces(): string[] {
  try {
    return ensureRuntimeAgentsList(loadDiriDuzuRuntimeConfig())
      .agents.list.map((agent) => expandUserHomePath(memberOf(agent, 'workspace')))
      .filter(Boolean)
  } catch {
    return []
  }
}

/** Every workspace of this home, of agents that are configured and of others. */
export function collectAgentWorkspaceInjectionRefreshRoots(home = clientPaths().DIRIDUZU_HOME): string[] {
  return existingFolders([
    path.join(home, 'workspace'),
    ...listSubfolders(path.join(home, 'workspaces')),
    ...listSubfolders(path.join(home, 'agents')).flatMap((agent) => {
      const own = path.join(agent, 'agent')
      return [
        path.join(agent, 'workspace'),
        ...(WORKSPACE_FILES.some((name) => fs.existsSync(path.join(own, name))) ? [own] : []),
      ]
    }),
    ...listConfiguredWorkspaces(),
  ])
}

const readIfAny = (file: string) => (fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : undefined)

/** Brings the client's rules in one workspace up to date. Answers the files that changed. */
function refreshAgentWorkspaceCoreRuleInjections(workspace: string): string[] {
  const blocks = Map.groupBy(buildAgentWorkspaceCoreRuleInjections(workspace), ({ fileName }) => fileName)
  return [...blocks].flatMap(([fileName, entries]) => {
    const file = path.join(workspace, fileName)
    const before = readIfAny(file)
    upsertWorkspaceMarkdownInjectionsForFile(workspace, fileName, entries)
    return readIfAny(file) === before ? [] : [file]
  })
}

export type FileFailure = { path: string; error: string }

export function refreshAgentWorkspaceCoreRuleInjectionsInHome(
  home = clientPaths().DIRIDUZU_HOME,
  isWanted = (_workspace: string) => true,
) {
  const summary = {
    scannedWorkspaces: 0,
    updatedWorkspaces: 0,
    updatedFiles: 0,
    updatedPaths: [] as string[],
    errors: [] as FileFailure[],
  }
  for (const workspace of collectAgentWorkspaceInjectionRefreshRoots(home).filter(isWanted)) {
    summary.scannedWorkspaces += 1
    try {
      const files = refreshAgentWorkspaceCoreRuleInjections(workspace)
      if (files.length === 0) continue
      summary.updatedWorkspaces += 1
      summary.updatedFiles += files.length
      summary.updatedPaths = [...summary.updatedPaths, ...files.map((file) => path.relative(home, file))].slice(0, 50)
    } catch (error) {
      summary.errors.push({ path: workspace, error: messageOf(error) })
    }
  }
  return summary
}
