import { hostEvent, pageRequest, request, type Answer } from './table.ts'

type Fields = Record<string, unknown>

export const agentChannels = {
  agentsList: request<[options?: { force?: boolean }], Answer<{ agents: Fields[] }>>(1),
  agentTouch: request<[options: Fields], Answer<Fields>>(1),
  agentsCreate: request<[options: Fields], Answer<Fields>>(1),
  agentsInstallPreset: request<[options: Fields], Answer<Fields>>(1),
  agentsUpdateIdentity: request<[options: Fields], Answer<Fields>>(1),
  agentsDelete: request<[agentId: string], Answer<Fields>>(1),
  deviceMacAddress: request<[], Answer<Fields>>(0),
  mainAgentInitStatus: request<[], Answer<Fields>>(0),
  mainAgentInitComplete: pageRequest<[options: Fields], Answer<Fields>>(1),

  skillsList: request<[], Answer<Fields>>(0),
  skillsVersionIndex: request<[options: Fields], Answer<Fields>>(1),
  skillsPrewarmIndex: request<[options: Fields], Answer<Fields>>(1),
  skillsPickPackage: request<[], Answer<{ canceled: boolean; filePath: string }>>(0),
  skillsInstall: request<[slug: string, options: Fields], Answer<Fields>>(2),
  skillsInstallPackage: request<[options: Fields], Answer<Fields>>(1),
  skillsRemove: request<[slug: string], Answer<Fields>>(1),
  privateSkillRemove: request<[options: Fields], Answer<Fields>>(1),
  agentSkillRemove: request<[agentId: string, slug: string], Answer<Fields>>(2),
  agentSkills: request<[agentId: string], Answer<Fields>>(1),

  agentMarketExportPackage: request<[options: Fields], Answer<{ packageUrl: string; [field: string]: unknown }>>(1),
  agentMarketSyncPublished: request<[options: Fields], Answer<Fields>>(1),
  agentMarketImportPackage: request<[options: Fields], Answer<Fields>>(1),

  agentProfileSummary: request<[agentId: string], Answer<Fields>>(1),
  agentCoreMemory: request<[agentId: string], Answer<Fields>>(1),
  agentWorkspaceMarkdownFiles: request<[options: Fields], Answer<Fields>>(1),
  agentWorkspaceMarkdownSave: request<[options: Fields], Answer<Fields>>(1),
  agentSessionIntroSummaryRead: request<[options: Fields], Answer<Fields>>(1),
  agentSessionIntroSummaryWrite: request<[options: Fields], Answer<Fields>>(1),

  agentContentList: request<[options: Fields], Answer<Fields>>(1),
  agentContentPreview: request<[options: Fields], Answer<Fields>>(1),
  agentContentReveal: request<[options: { agentId: string; relativePath: string }], Answer<Fields>>(1),
  agentContentOpen: request<[options: { agentId: string; relativePath: string }], Answer<Fields>>(1),
  agentContentDownload: request<[options: Fields], Answer<Fields>>(1),
  agentContentWatchStart: pageRequest<[agentId: string], Answer<{ watching: boolean; [field: string]: unknown }>>(1),
  agentContentWatchStop: pageRequest<[], Answer<Fields>>(0),

  onMainAgentInitProgress: hostEvent<[progress: Fields]>(),
  onAgentContentChanged: hostEvent<[change: { agentId: string; paths: string[]; changedAt: number; watchError?: boolean }]>(),
}
