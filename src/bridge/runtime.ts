import { hostEvent, message, request, type Answer } from './table.ts'

export type SudoRequest = { id: string; message: string; error: string | null }
export type SudoResponse = { id: string; password: string | null; cancel: boolean }

export type LegacyHomeStatus = Answer<{
  required: boolean; migrated: boolean; skipped: boolean; reason: string; from: string; to: string; filePath: string
}>

export const runtimeChannels = {
  legacyQuelvarHomeMigrationStatus: request<[], LegacyHomeStatus>(0),
  migrateLegacyQuelvarHome: request<[], Answer<Record<string, unknown>>>(0),
  cleanupLegacyDiriDuzuAgentsOnce: request<[], Answer<{ skipped?: boolean; removedAgentDirs?: string[]; filePath?: string }>>(0),
  syncRecommendedSkills: request<[options: { apiKey?: string }], Answer<Record<string, unknown>>>(1),
  getClientStaticConfig: request<[], Answer<Record<string, unknown>>>(0),
  /** The report itself, without `success`. */
  detectEnv: request<[], Record<string, unknown>>(0),
  diriDuzuVersion: request<[], Answer<{ version?: string }>>(0),
  installNode: request<[], Answer<Record<string, unknown>>>(0),
  installDiriDuzu: request<[], Answer<Record<string, unknown>>>(0),
  memoryIndexBootstrap: request<[options: Record<string, unknown>], Answer<{ scheduled: boolean; reason?: string; delayMs?: number; allAgents?: boolean; agentIds?: string[] }>>(1),

  sudoResponse: message<[response: SudoResponse]>(1),
  onSudoRequest: hostEvent<[request: SudoRequest]>(),
}
