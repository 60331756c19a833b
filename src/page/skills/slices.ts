import type { ComputedRef, Ref } from 'vue'
import type {
  CatalogueId,
  InstalledSkillIndex,
  InstalledSkillIndexEntry,
  PrivateSkillSummary,
  SkillMarketFields,
  SkillRecord,
  WorkspaceSkillRecord,
} from '#bridge/skills.ts'
import { createSlice } from '../look/slice.ts'

type Flag = Readonly<Ref<boolean>>
type Text = Readonly<Ref<string>>

export type SkillScope = 'global' | 'agent'
/** Where a skill goes: to all agents, or with "agent" to the one of that id. */
export interface SkillTarget {
  scope?: SkillScope
  agentId?: string
}

/** A skill of the official catalogue. `installableSlug` is under which name it lies on this machine. */
export interface CatalogueSkill extends Partial<SkillMarketFields> {
  slug: string
  title: string
  installableSlug?: string
  capabilityCodes?: string[]
}
export interface SkillInstallState {
  hasGlobal: boolean
  hasAgent: boolean
  /** Empty when it is installed nowhere. */ label: string
}
export interface SkillUpdateState {
  hasUpdate: boolean
  /** Every place where the skill is installed, and those that hold an older version. */
  entries: readonly InstalledSkillIndexEntry[]
  outdatedEntries: readonly InstalledSkillIndexEntry[]
  remoteVersion: string
  localVersion: string
  label: string
}
/** A card of the skills page. */
export interface PlazaSkill extends CatalogueSkill {
  installableSlug: string
  installState: SkillInstallState
  updateState: SkillUpdateState
  installed: boolean
}
export interface SkillUpdateCandidate extends CatalogueSkill {
  updateState: SkillUpdateState
  updateKey: string
}

/** A skill on this machine, of all agents or private to some. */
export interface InstalledSkill extends Partial<SkillMarketFields> {
  slug: string
  title: string
  installableSlug: string
  emoji?: string
  scope: SkillScope
  /** Only with the private skill of one certain agent. */
  agentId: string
  agentsUsing: { id: string; displayName: string }[]
  scopeLabel: string
  itemKey: string
  usageCount: number
}
export interface SkillType {
  id: CatalogueId
  name: string
  description: string
}

/** What the active agent can use: its own skills and those of all agents. */
export interface ActiveAgentSkills {
  readonly agentSkillsLoading: Flag
  readonly agentSkillsError: Text
  /** False when they could not be read. */
  loadActiveAgentSkills(options?: { force?: boolean; silent?: boolean }): Promise<boolean>
  readonly activeAgentGlobalSkills: ComputedRef<readonly SkillRecord[]>
  readonly activeAgentPrivateSkills: ComputedRef<readonly WorkspaceSkillRecord[]>
  readonly activeAgentInstalledSkills: ComputedRef<readonly (SkillRecord | WorkspaceSkillRecord)[]>
  readonly activeAgentSkillsReady: ComputedRef<boolean>
  /** Brings the skills that were installed meanwhile into the agent's running conversation. */
  syncActiveAgentChatSkills(options?: {
    agentId?: string
    notify?: boolean
    force?: boolean
    allowBusy?: boolean
  }): Promise<boolean>
  readonly syncingAgentChatSkills: Flag
}
export const activeAgentSkillsSlice = createSlice<ActiveAgentSkills>('skills of the active agent')

export interface InstalledSkills {
  readonly skillsLoading: Flag
  ensureSkillsLoaded(force?: boolean): Promise<void>
  readonly skillKeyword: Ref<string>
  readonly installedSkills: ComputedRef<readonly InstalledSkill[]>
  readonly globalSkills: Readonly<Ref<readonly SkillRecord[]>>
  readonly privateSkillSummaries: Readonly<Ref<readonly PrivateSkillSummary[]>>
  readonly localSkillVersionIndex: Readonly<Ref<InstalledSkillIndex>>
  readonly skillVersionIndexLoading: Flag
  refreshLocalSkillVersionIndex(options?: {
    force?: boolean
    bootstrap?: boolean
    lowPriority?: boolean
  }): Promise<InstalledSkillIndex>
}
export const installedSkillsSlice = createSlice<InstalledSkills>('installed skills')

export interface SkillCatalogue {
  readonly plazaKeyword: Ref<string>
  readonly officialSkillTypes: Readonly<Ref<readonly SkillType[]>>
  readonly officialSkillTypeName: Ref<string>
  readonly officialSkillsLoading: Flag
  readonly officialSkillsLoadingMore: Flag
  readonly officialSkillsHasMore: Flag
  /** The last page could not be read. */
  readonly officialSkillsFailed: Flag
  readonly filteredRecommendedSkills: ComputedRef<readonly PlazaSkill[]>
  /** A request during a load is dropped; when search or category changed meanwhile, the load itself begins anew at its end. */
  loadMoreOfficialSkills(options?: { reset?: boolean }): Promise<void>
  refreshOfficialSkills(): Promise<void>
  refreshOfficialSkillTypes(): Promise<void>
}
export const skillCatalogueSlice = createSlice<SkillCatalogue>('skill catalogue')

/** What changes the skills of this machine. Each tells the user how it went; the texts name the skill at work, else they are empty. */
export interface SkillInstalling {
  readonly installingSkill: Text
  readonly updatingSkillKey: Text
  readonly removingGlobalSkill: Text
  readonly removingAgentSkill: Text
  /** Asks first for whom. */
  installRecommendedSkill(skill: CatalogueSkill): void
  installRecommendedSkillGlobally(skill: CatalogueSkill): Promise<boolean>
  installRecommendedSkillToAgent(skill: CatalogueSkill, agentId?: string): Promise<boolean>
  /** `takeOtherFile` gets what turns out to be an archive of other things. */
  installLocalSkillPackage(filePath: string, target?: SkillTarget, takeOtherFile?: () => void): Promise<boolean>
  updateOfficialSkillFromCard(skill: CatalogueSkill, options?: { notify?: boolean }): Promise<boolean>
  updateOfficialSkillsBatch(
    skills: readonly CatalogueSkill[],
  ): Promise<{ success: boolean; successCount: number; failedCount: number }>
  checkInstalledOfficialSkillUpdates(options?: SkillCheckOptions): Promise<readonly SkillUpdateCandidate[]>
  /** Offers what is new, the same set only once. Answers it without waiting for the user. */
  promptInstalledSkillUpdates(options?: {
    force?: boolean
    checkOptions?: SkillCheckOptions
  }): Promise<readonly SkillUpdateCandidate[]>
  removeGlobalSkill(slug: string): Promise<void>
  removeAgentSkill(slug: string): Promise<void>
  /** Without ids from every agent that has it. */
  removePrivateSkillUsage(skill: PrivateSkill, agentIds?: readonly string[]): Promise<boolean>
}
export interface SkillCheckOptions {
  bootstrap?: boolean
  force?: boolean
  lowPriority?: boolean
}
export type PrivateSkill = PrivateSkillSummary | InstalledSkill | SkillDetail
export const skillInstallingSlice = createSlice<SkillInstalling>('skill installing')

/** "installed" shows what lies on this machine, "recommended" what the catalogue offers. */
export interface SkillDetail extends Omit<SkillMarketFields, 'id'> {
  source: 'installed' | 'recommended'
  id?: CatalogueId
  slug: string
  installableSlug: string
  scope: SkillScope
  agentId: string
  agentsUsing: InstalledSkill['agentsUsing']
  usageCount: number
  installStateLabel: string
  itemKey: string
}

export interface SkillDialogs {
  readonly activeSkillDetail: Readonly<Ref<SkillDetail | undefined>>
  readonly showSkillDetailDialog: Ref<boolean>
  openRecommendedSkillDetail(skill: CatalogueSkill): Promise<void>
  openInstalledSkillDetail(skill: InstalledSkill | SkillRecord | WorkspaceSkillRecord): void
  readonly selectedInstalledSkillKey: Text

  readonly pendingSkillInstall: Readonly<Ref<CatalogueSkill | undefined>>
  readonly skillInstallScopeForm: { scope: SkillScope; agentId: string }
  readonly showSkillInstallScopeDialog: Ref<boolean>
  confirmSkillInstallTarget(): Promise<void>
  closeSkillInstallScopeDialog(): void

  readonly activePrivateSkillUsage: Readonly<Ref<InstalledSkill | undefined>>
  readonly privateSkillSelectedAgentIds: Ref<string[]>
  readonly showPrivateSkillUsageDialog: Ref<boolean>
  openPrivateSkillUsageDialog(skill: PrivateSkill): void
  closePrivateSkillUsageDialog(): void
  clearPrivateSkillAgentSelection(): void
  selectAllPrivateSkillAgents(): void
  removeSelectedPrivateSkillAgents(): Promise<boolean>

  readonly showAgentPrivateSkillsDialog: Ref<boolean>
  openAgentPrivateSkillsDialog(): void
  closeAgentPrivateSkillsDialog(): void
}
export const skillDialogsSlice = createSlice<SkillDialogs>('skill dialogs')
