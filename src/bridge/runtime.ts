import { hostEvent, message, request, type Answer } from './table.ts'

export type SudoRequest = { id: string; message: string; error: string | null }
export type SudoResponse = { id: string; password: string | null; cancel: boolean }

export type LegacyHomeStatus = Answer<{
  required: boolean; migrated: boolean; skipped: boolean; reason: string; from: string; to: string; filePath: string
}>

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
  migrateLegacyQuelvarHome: request<[], Answer<Record<string, unknown>>>(0),
  cleanupLegacyDiriDuzuAgentsOnce: request<[], Answer<{ skipped?: boolean; removedAgentDirs?: number; filePath?: string }>>(0),
  syncRecommendedSkills: request<[options: { apiKey?: string }], Answer<Record<string, unknown>>>(1),
  getClientStaticConfig: request<[], Answer<Record<string, unknown>>>(0),
  /** The report itself, without `success`. */
  detectEnv: request<[], EnvironmentReport>(0),
  diriDuzuVersion: request<[], DiriDuzuVersionAnswer>(0),
  installNode: request<[], Answer<Record<string, unknown>>>(0),
  installDiriDuzu: request<[], InstallAnswer>(0),
  memoryIndexBootstrap: request<[options: Record<string, unknown>], Answer<{ scheduled: boolean; reason?: string; delayMs?: number; allAgents?: boolean; agentIds?: string[] }>>(1),

  sudoResponse: message<[response: SudoResponse]>(1),
  onSudoRequest: hostEvent<[request: SudoRequest]>(),
}
