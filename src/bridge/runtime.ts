import { hostEvent, message, request, type Answer } from './table.ts'

export type SudoRequest = { id: string; message: string; error: string | null }
export type SudoResponse = { id: string; password: string | null; cancel: boolean }

export type LegacyHomeStatus = Answer<{
  required: boolean
  migrated: boolean
  skipped: boolean
  reason: string
  from: string
  to: string
  filePath: string
  /** Only when there is something to take over. */
  sourceAuthPath?: string
}>
/** Counters are there after a migration only. */
export type LegacyHomeMigrationAnswer = LegacyHomeStatus & { copiedFiles?: number; skippedFiles?: number }

export type RecommendedSkillsAnswer = Answer<{
  filePath: string
  skipped?: boolean
  reason?: 'config-unchanged' | 'remote-list-empty'
  localRecommendSkillsList?: string[]
  remoteRecommendSkillsList?: string[]
  installedCount?: number
  injectedApiKeyCount?: number
  targetDir?: string
}>
export type ClientStaticConfigAnswer = Answer<{
  staticConfig: Record<string, unknown>
  staticConfigUrl?: string
  fetchedAt?: number
}>

export type NodeInstallAnswer = Answer<{
  method?: 'embedded-runtime' | 'existing' | 'nvm' | 'direct'
  node?: { major: number; minor: number } | null
}>
export type MemoryIndexRequest = { reason?: string; agentIds?: string | string[]; delayMs?: number }

export type EnvironmentReport = {
  node: { major: number; minor: number } | null
  /** "DiriDuzu 2026.6.1"; null while no gateway of the required version is installed. */
  diriduzu: string | null
  diriduzuVersion: { major: number; minor: number; patch: number; raw: string } | null
  diriduzuVersionRequired: string
  diriduzuVersionSatisfied: boolean
  diriduzuCommandReady: boolean
  diriduzuRuntimeSourceLabel: string
  diriduzuHomeExists: boolean
  nodePath: string
  nodeReady: boolean
  configured: boolean
  initialized: boolean
  gatewayServiceInstalled: boolean
  gatewayServiceLoaded: boolean
  gatewayReachable: boolean
  readyForConsole: boolean
  runtimeModelCoreReady: boolean
}

export type InstallAnswer = Answer<{
  method?: 'managed-runtime-existing' | 'managed-runtime-bundled' | 'bundled-runtime-direct'
  version?: string
  alreadyInstalled?: boolean
  runtimeSource?: 'managed' | 'bundled'
  /** On failure, for programs: "missing_bundled_runtime", "bundled_runtime_unavailable" or the reason's own text. */
  code?: string
}>
export type DiriDuzuVersionAnswer = Answer<{ stdout?: string; stderr?: string }>

export const runtimeChannels = {
  legacyQuelvarHomeMigrationStatus: request<[], LegacyHomeStatus>(0),
  migrateLegacyQuelvarHome: request<[], LegacyHomeMigrationAnswer>(0),
  cleanupLegacyDiriDuzuAgentsOnce: request<
    [],
    Answer<{ skipped?: boolean; removedAgentDirs?: number; filePath?: string }>
  >(0),
  syncRecommendedSkills: request<[options: { apiKey?: string }], RecommendedSkillsAnswer>(1),
  getClientStaticConfig: request<[], ClientStaticConfigAnswer>(0),
  /** The report itself, without `success`. */
  detectEnv: request<[], EnvironmentReport>(0),
  diriDuzuVersion: request<[], DiriDuzuVersionAnswer>(0),
  installNode: request<[], NodeInstallAnswer>(0),
  installDiriDuzu: request<[], InstallAnswer>(0),
  memoryIndexBootstrap: request<
    [options: MemoryIndexRequest],
    Answer<{ scheduled: boolean; reason?: string; delayMs?: number; allAgents?: boolean; agentIds?: string[] }>
  >(1),

  sudoResponse: message<[response: SudoResponse]>(1),
  onSudoRequest: hostEvent<[request: SudoRequest]>(),
}
