import type { OfficialAgent } from '#shared/officialAgents.ts'
import { hostEvent, pageRequest, request, type Answer } from './table.ts'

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
  /** What it is to do, in the user's words. */
  presetPrompt?: string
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
export type SessionIntroAnswer = Answer<{
  agentId: string
  workspace: string
  filePath: string
  summary: SessionIntroSummary | null
}>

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
  /** Colleagues whom a first run that was cut short has not brought yet. */
  missingPresetAgents: string[]
  agentId: string
  workspace: string
  filePath: string
}

export type MainAgentProfile = OfficialAgent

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
  /** Why the file stays as it is: it can be shown at best, and nobody may write over it. */
  problem?: string
}

export type PackageExportRequest = {
  agentId: string
  publisherUserId?: string
  packageDisplayName?: string
  packageAvatar?: string
  /** Blank: the host's own. */
  apiBaseUrl?: string
  token?: string
}
export type PackageExportResult = { agentId: string; packageUrl: string; packageKey: string; packageSizeBytes: number }

export type PackageImportRequest = {
  packageUrl: string
  /** Updates the installed agent `targetAgentId` where it is: its id, chats, output and memory stay. */
  preserveAgentState?: boolean
  targetAgentId?: string
  marketAgentId?: string
  source?: string
  latestVersionId?: string
  createBy?: string
  marketAgentName?: string
  publisherName?: string
  price?: number | string
  priceType?: number | string
  icon?: string
  summary?: string
}
export type PackageImportResult = {
  agentId: string
  workspace: string
  marketState: MarketAgentState
  preservedAgentState: boolean
}

export type PublishedSyncRequest = {
  marketAgentId: string
  /** Blank: the newest version. */
  versionId?: string
  apiBaseUrl?: string
  token?: string
}
export type PublishedSyncResult = { agentId: string; workspace: string; version: string; agents: AgentRecord[] }

/** One entry of the folder that an agent puts its results in. Paths are relative to that folder, with "/". */
export type ContentEntry = {
  name: string
  relativePath: string
  extension: string
  isDirectory: boolean
  isFile: boolean
  isSymbolicLink: boolean
  size: number
  updatedAt: number
}
export type ContentPreviewMode =
  | 'markdown'
  | 'html'
  | 'text'
  | 'image'
  | 'video'
  | 'audio'
  | 'pdf'
  | 'rich'
  | 'unsupported'
export type ContentPreview = {
  agentId: string
  relativePath: string
  path: string
  name: string
  extension: string
  mode: ContentPreviewMode
  size: number
  updatedAt: number
  /** Text, Markdown, or the HTML of a Word or Excel document. */
  content?: string
  /** Where the page loads HTML and media from, and the pictures of Markdown. */
  url?: string
}
export type ContentPath = { agentId: string; relativePath: string }
export type ContentDownloadRequest = { agentId: string; url: string; taskType?: string; taskId?: string | number }
export type ContentDownload = {
  agentId: string
  filePath: string
  directoryPath: string
  fileName: string
  relativePath: string
}
/** No paths: anything may have changed. */
export type ContentChange = { agentId: string; paths: string[]; changedAt: number; watchError?: boolean }

export const agentChannels = {
  agentsList: request<[options?: { force?: boolean }], Answer<{ agents: AgentRecord[] }>>(1),
  agentTouch: request<[agentId: string], Answer<{ touched: boolean; agentId: string; agents: AgentRecord[] }>>(1),
  agentsCreate: request<
    [options: CreateAgentRequest],
    Answer<{
      agentId?: string
      agent?: unknown
      identity?: AgentIdentity
      warning?: string
      agents?: AgentRecord[]
      /** A failure that may be none: the agent may turn up in the list later, under `agentId`. */
      outcomeUnknown?: boolean
    }>
  >(1),
  agentsInstallPreset: request<[options: PresetInstallRequest], Answer<Partial<PresetInstallResult>>>(1),
  agentsUpdateIdentity: request<
    [options: { agentId: string; displayName?: string; avatar?: string }],
    Answer<{
      identity?: unknown
      agents?: AgentRecord[]
    }>
  >(1),
  agentsDelete: request<
    [agentId: string],
    Answer<{
      result?: unknown
      agentId?: string
      alreadyMissing?: boolean
      warning?: string
      agents?: AgentRecord[]
    }>
  >(1),
  deviceMacAddress: request<[], Answer<{ macAddress: string }>>(0),
  mainAgentInitStatus: request<[], Answer<MainAgentInitStatus>>(0),
  mainAgentInitComplete: pageRequest<[options: MainAgentInitRequest], Answer<MainAgentInitResult>>(1),

  agentMarketExportPackage: request<
    [options: PackageExportRequest],
    Answer<Partial<PackageExportResult> & { packageUrl: string }>
  >(1),
  agentMarketSyncPublished: request<[options: PublishedSyncRequest], Answer<Partial<PublishedSyncResult>>>(1),
  /** A failed update tells its reason in `code` too. */
  agentMarketImportPackage: request<
    [options: PackageImportRequest],
    Answer<Partial<PackageImportResult> & { code?: string; agents: AgentRecord[] }>
  >(1),

  agentProfileSummary: request<[agentId: string], Answer<{ summary: AgentProfileSummary | null }>>(1),
  agentCoreMemory: request<[agentId: string], Answer<AgentCoreMemory>>(1),
  agentWorkspaceMarkdownFiles: request<
    [agentId: string],
    Answer<{ agentId: string; workspace: string; files: WorkspaceDocument[] }>
  >(1),
  /** `basedOn`: the text from which this one was written. When the file holds another by now it stays, and the answer fails with it. */
  agentWorkspaceMarkdownSave: request<
    [document: { agentId: string; fileName: string; content: string; basedOn?: string }],
    Answer<{
      agentId: string
      workspace: string
      file: WorkspaceDocument | null
    }>
  >(1),
  agentSessionIntroSummaryRead: request<[agentId: string], SessionIntroAnswer>(1),
  agentSessionIntroSummaryWrite: request<
    [options: { agentId: string; summary: SessionIntroSummary | null }],
    SessionIntroAnswer
  >(1),

  agentContentList: request<
    [options: { agentId: string; relativeDir?: string }],
    Answer<{
      agentId: string
      relativeDir: string
      entries: ContentEntry[]
      rootName?: string
      exists?: boolean
      /** A failure because there is no such folder any more; one that only can't be read is still there. */
      isGone?: boolean
    }>
  >(1),
  agentContentPreview: request<[options: ContentPath], Answer<ContentPath & Partial<ContentPreview>>>(1),
  agentContentReveal: request<[options: ContentPath], Answer<Partial<ContentPath>>>(1),
  agentContentOpen: request<[options: ContentPath], Answer<Partial<ContentPath>>>(1),
  agentContentDownload: request<[options: ContentDownloadRequest], Answer<Partial<ContentDownload>>>(1),
  agentContentWatchStart: pageRequest<
    [agentId: string],
    Answer<{ watching: boolean; agentId?: string; exists?: boolean }>
  >(1),
  agentContentWatchStop: pageRequest<[], Answer>(0),

  onMainAgentInitProgress: hostEvent<[progress: MainAgentInitProgress]>(),
  onAgentContentChanged: hostEvent<[change: ContentChange]>(),
}
