import fs from 'node:fs'
import path from 'node:path'
import { DEFAULT_SKILL_MARKET_LOGO_URL } from '#shared/buildSettings.ts'
import { clientPaths } from '../core/clientHome.ts'
import { isWindows } from '../core/machine.ts'
import { expandUserHomePath, sameRealPath } from '../core/paths.ts'

/** A standing rule of the client for one of an agent's workspace files. */
export type InjectionEntry = { fileName: string; blockId: string; markdown: string }

/** The texts are files of their own, one for each block id, so that they read as what they are. */
const readRule = (blockId: string) =>
  fs
    .readFileSync(path.join(import.meta.dirname, 'rules', `${blockId}.md`), 'utf8')
    .trimEnd()
    .replaceAll('{{DEFAULT_SKILL_MARKET_LOGO_URL}}', DEFAULT_SKILL_MARKET_LOGO_URL)

const rule = (fileName: string, blockId: string): InjectionEntry => ({ fileName, blockId, markdown: readRule(blockId) })

/** By location, whatever agent uses it. */
function isMainWorkspace(workspace: string): boolean {
  const given = expandUserHomePath(workspace)
  const main = clientPaths().DEFAULT_MAIN_WORKSPACE
  return given !== '' && (sameRealPath(given, main) || path.resolve(given) === path.resolve(main))
}

/** What every agent follows: collaboration, skills and the web. */
export const buildAgentWorkspaceCoreRuleInjections = (workspace: string): InjectionEntry[] => [
  ...(isMainWorkspace(workspace) ? [rule('AGENTS.md', 'main-agent-collaboration')] : []),
  rule('AGENTS.md', 'delegated-continuation-execution'),
  rule('AGENTS.md', 'skill-search-forced-flow'),
  ...buildBrowserRoutingInjections(),
  ...(isWindows() ? ['AGENTS.md', 'TOOLS.md'].map((fileName) => rule(fileName, 'windows-powershell-commands')) : []),
]

/** How the web and the user's browser are used. */
export const buildBrowserRoutingInjections = (): InjectionEntry[] => [
  rule('AGENTS.md', 'web-search-forced-flow'),
  rule('TOOLS.md', 'web-search-extraction-rules'),
]

/** Where files go; holds on whatever machine an agent was made. */
export const buildAgentWorkspacePortablePathInjections = (): InjectionEntry[] => [
  rule('TOOLS.md', 'skill-directory-rules'),
  rule('USER.md', 'workspace-directory-management'),
  rule('USER.md', 'html-self-contained'),
]

/** What a new agent starts with. */
export const buildDefaultAgentWorkspaceInjections = (workspace: string): InjectionEntry[] => [
  ...buildAgentWorkspaceCoreRuleInjections(workspace),
  rule('TOOLS.md', 'skill-market-metadata'),
  ...(isWindows() ? [rule('TOOLS.md', 'windows-python-runtime')] : []),
  rule('TOOLS.md', 'skill-directory-rules'),
  rule('USER.md', 'image-generation-output'),
  rule('USER.md', 'workspace-directory-management'),
  rule('USER.md', 'file-naming-safety'),
  rule('USER.md', 'html-self-contained'),
  rule('SOUL.md', 'directory-decision-priority'),
]

export const buildOfficialPresetInjections = (workspace: string): InjectionEntry[] => [
  ...buildAgentWorkspaceCoreRuleInjections(workspace),
  ...buildAgentWorkspacePortablePathInjections(),
]
