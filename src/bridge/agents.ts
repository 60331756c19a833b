import { hostEvent, pageRequest, request, type Answer } from './table.ts'

type Fields = Record<string, unknown>

/** What the market install notes in an agent's workspace. Times are milliseconds since the epoch. */
export type MarketAgentState = {
  source?: string
  marketAgentId?: string
  latestVersionId?: string
  createBy?: string
  marketAgentName?: string
  packageUrl?: string
  publisherName?: string
  price?: number
  priceType?: number
  icon?: string
  summary?: string
  installedAt?: number
  [field: string]: unknown
}

/** What marks an agent as one of the maker's ready-made ones. */
export type PresetAgentState = {
  source: string
  agentId?: string
  latestVersionId?: string
  agentName?: string
  packageUrl?: string
  icon?: string
  intro?: string
  tags?: string[]
  scenes?: string[]
  installedAt?: number
}

/** One agent as the host lists it. Times are milliseconds since the epoch, 0 when unknown. */
export type AgentRecord = {
  id: string
  name: string
  displayName: string
  emoji: string
  theme: string
  /** As stored: a web or data address, or a path, relative to the workspace if it can be. */
  avatar: string
  /** What an image element can show; empty when there is no picture. */
  avatarUrl: string
  workspace: string
  workspaceAvailable: boolean
  agentDir: string
  model: string
  bindingsCount: number
  isDefault: boolean
  isMainAgent: boolean
  /** Made, and not used since. */
  isFreshAgent: boolean
  createdAt: number
  lastUsedAt: number
  sortTimestamp: number
  routes: unknown[]
  marketState: MarketAgentState | null
  presetAgentState: PresetAgentState | null
}

export type AgentIdentity = { name?: string; emoji?: string; theme?: string; avatar?: string }

export type CreateAgentRequest = {
  displayName?: string
  name?: string
  avatar?: string
  emoji?: string
  theme?: string
  model?: string
  bindings?: string[]
  workspace?: string
}

/** What a new session of an agent introduces it with. */
export type SessionIntroSummary = { name?: string; note?: string; style?: string; questions?: string[] }
export type SessionIntroAnswer = Answer<{ agentId: string; workspace: string; filePath: string; summary: SessionIntroSummary | null }>

export type PresetInstallRequest = {
  agentId?: string
  displayName?: string
  name?: string
  packageUrl?: string
  avatar?: string
  icon?: string
  latestVersionId?: string
  intro?: string
  tags?: string[]
  scenes?: string[]
  /** An installed preset is put right and reported instead of refused. */
  allowExisting?: boolean
  /** The caller loads the agents itself afterwards. */
  skipAgentsReload?: boolean
}
export type PresetInstallResult = {
  agentId: string
  workspace: string
  presetAgentState: PresetAgentState | null
  alreadyInstalled?: boolean
  warning: string
  agents: AgentRecord[]
}

export type MainAgentInitStatus = {
  eligible: boolean
  /** The page must show the first-run setup. */
  shouldShow: boolean
  reason: string
  inited: boolean
  agentId: string
  workspace: string
  filePath: string
}

export type MainAgentProfile = {
  source: string
  agentId: string
  latestVersionId: string
  agentName: string
  packageUrl: string
  icon: string
  tags: string[]
  note: string
  intro: string
  scenes: string[]
}

export type MainAgentInitRequest = {
  nickname?: string
  mainAgentProfile?: Partial<MainAgentProfile>
  presetAgents?: PresetInstallRequest[]
  [field: string]: unknown
}
export type MainAgentInitResult = {
  agentId: string
  workspace: string
  filePath: string
  inited: boolean
  nickname?: string
  selectedCampName?: string
  importedAgentName?: string
  packageUrl?: string
  mainAgentProfile?: MainAgentProfile
  warning?: string
  agents?: AgentRecord[]
  updatedFiles?: []
}
export type MainAgentInitProgress = {
  phase: 'main' | 'preset' | 'completed'
  agentId: string
  agentName: string
  current: number
  total: number
  message: string
}

export type AgentCoreMemory = {
  agentId: string
  workspace: string
  content: string
  userMarkdown: string
  soulMarkdown: string
  identityMarkdown: string
  memoryMarkdown: string
}

export type AgentProfileSummary = {
  agentId: string
  name: string
  avatarUrl: string
  identity: string
  positioning: string
  introduction: string
  source: { workspace: string; hasIdentity: boolean; hasSoul: boolean; hasUser: boolean }
}

export type WorkspaceDocument = {
  fileName: string
  filePath: string
  exists: boolean
  size: number
  updatedAt: number
  content: string
}

export const agentChannels = {
  agentsList: request<[options?: { force?: boolean }], Answer<{ agents: AgentRecord[] }>>(1),
  agentTouch: request<[agentId: string], Answer<{ touched: boolean; agentId: string; agents: AgentRecord[] }>>(1),
  agentsCreate: request<[options: CreateAgentRequest], Answer<{
    agentId?: string; agent?: unknown; identity?: AgentIdentity; warning?: string; agents?: AgentRecord[]
  }>>(1),
  agentsInstallPreset: request<[options: PresetInstallRequest], Answer<Partial<PresetInstallResult>>>(1),
  agentsUpdateIdentity: request<[options: { agentId: string; displayName?: string; avatar?: string }], Answer<{
    identity?: unknown; agents?: AgentRecord[]
  }>>(1),
  agentsDelete: request<[agentId: string], Answer<{
    result?: unknown; agentId?: string; alreadyMissing?: boolean; warning?: string; agents?: AgentRecord[]
  }>>(1),
  deviceMacAddress: request<[], Answer<{ macAddress: string }>>(0),
  mainAgentInitStatus: request<[], Answer<MainAgentInitStatus>>(0),
  mainAgentInitComplete: pageRequest<[options: MainAgentInitRequest], Answer<MainAgentInitResult>>(1),

  agentMarketExportPackage: request<[options: Fields], Answer<{ packageUrl: string; [field: string]: unknown }>>(1),
  agentMarketSyncPublished: request<[options: Fields], Answer<Fields>>(1),
  agentMarketImportPackage: request<[options: Fields], Answer<Fields>>(1),

  agentProfileSummary: request<[agentId: string], Answer<{ summary: AgentProfileSummary | null }>>(1),
  agentCoreMemory: request<[agentId: string], Answer<AgentCoreMemory>>(1),
  agentWorkspaceMarkdownFiles: request<[agentId: string], Answer<{ agentId: string; workspace: string; files: WorkspaceDocument[] }>>(1),
  agentWorkspaceMarkdownSave: request<[document: { agentId: string; fileName: string; content: string }], Answer<{
    agentId: string; workspace: string; file: WorkspaceDocument | null
  }>>(1),
  agentSessionIntroSummaryRead: request<[agentId: string], SessionIntroAnswer>(1),
  agentSessionIntroSummaryWrite: request<[options: { agentId: string; summary: SessionIntroSummary | null }], SessionIntroAnswer>(1),

  agentContentList: request<[options: Fields], Answer<Fields>>(1),
  agentContentPreview: request<[options: Fields], Answer<Fields>>(1),
  agentContentReveal: request<[options: { agentId: string; relativePath: string }], Answer<Fields>>(1),
  agentContentOpen: request<[options: { agentId: string; relativePath: string }], Answer<Fields>>(1),
  agentContentDownload: request<[options: Fields], Answer<Fields>>(1),
  agentContentWatchStart: pageRequest<[agentId: string], Answer<{ watching: boolean; [field: string]: unknown }>>(1),
  agentContentWatchStop: pageRequest<[], Answer<Fields>>(0),

  onMainAgentInitProgress: hostEvent<[progress: MainAgentInitProgress]>(),
  onAgentContentChanged: hostEvent<[change: { agentId: string; paths: string[]; changedAt: number; watchError?: boolean }]>(),
}
