import type { ComputedRef, Ref } from 'vue'
import type { InstalledSkillIndex, PrivateSkillSummary, SkillMarketFields, SkillRecord, WorkspaceSkillRecord } from '#bridge/skills.ts'
import { createSlice } from '../look/slice.ts'

type Flag = Readonly<Ref<boolean>>
type Text = Readonly<Ref<string>>

/** A skill of the official catalogue. `installableSlug` is under which name it lies on this machine. */
export interface CatalogueSkill extends Partial<SkillMarketFields> {
  slug: string
  title: string
  installableSlug?: string
  installed?: boolean
  installLabel?: string
  [field: string]: unknown
}
/** A skill on this machine, of all agents or of one. */
export interface InstalledSkill extends Partial<SkillMarketFields> {
  slug: string
  title: string
  installableSlug: string
  scope: 'global' | 'agent'
  agentId: string
  scopeLabel: string
  itemKey: string
  usageCount: number
  [field: string]: unknown
}
export interface SkillType { id: string | number; typeName: string; [field: string]: unknown }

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
  syncActiveAgentChatSkills(options?: { agentId?: string; notify?: boolean; force?: boolean; allowBusy?: boolean }): Promise<boolean>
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
  refreshLocalSkillVersionIndex(options?: { force?: boolean; bootstrap?: boolean; lowPriority?: boolean }): Promise<InstalledSkillIndex>
}
export const installedSkillsSlice = createSlice<InstalledSkills>('installed skills')

export interface SkillCatalogue {
  readonly plazaKeyword: Ref<string>
  readonly officialSkillTypes: Readonly<Ref<readonly SkillType[]>>
  readonly officialSkillTypeName: Ref<string>
  readonly officialSkillsLoading: Flag
  readonly officialSkillsLoadingMore: Flag
  readonly officialSkillsHasMore: Flag
  readonly filteredRecommendedSkills: ComputedRef<readonly CatalogueSkill[]>
  loadMoreOfficialSkills(options?: { reset?: boolean }): Promise<void>
  refreshOfficialSkills(): Promise<void>
  refreshOfficialSkillTypes(): Promise<void>
  enrichRecommendedSkillItem(skill: CatalogueSkill): CatalogueSkill
}
export const skillCatalogueSlice = createSlice<SkillCatalogue>('skill catalogue')

export interface SkillInstalling {
  readonly installingSkill: Text
  readonly updatingSkillKey: Text
  readonly removingGlobalSkill: Text
  readonly removingAgentSkill: Text
  installRecommendedSkill(skill: CatalogueSkill): void
  installRecommendedSkillGlobally(skill: CatalogueSkill): Promise<boolean>
  installRecommendedSkillToAgent(skill: CatalogueSkill, agentId?: string): Promise<boolean>
  installLocalSkillPackage(filePath: string, options?: { scope?: 'global' | 'agent'; agentId?: string }): Promise<boolean>
  updateOfficialSkillFromCard(skill: CatalogueSkill, options?: { notify?: boolean }): Promise<boolean>
  updateOfficialSkillsBatch(skills: readonly CatalogueSkill[]): Promise<{ succeeded: number; failed: number }>
  checkInstalledOfficialSkillUpdates(options?: { bootstrap?: boolean; force?: boolean; lowPriority?: boolean }): Promise<readonly CatalogueSkill[]>
  promptInstalledSkillUpdates(options?: { source?: string; force?: boolean; checkOptions?: { bootstrap?: boolean; lowPriority?: boolean } }): Promise<readonly CatalogueSkill[]>
  removeGlobalSkill(slug: string): Promise<void>
  removeAgentSkill(slug: string): Promise<void>
  removePrivateSkillUsage(skill: PrivateSkillSummary, agentIds?: readonly string[]): Promise<boolean>
}
export const skillInstallingSlice = createSlice<SkillInstalling>('skill installing')

export interface SkillDialogs {
  /** "installed" shows what lies on this machine, "recommended" what the catalogue offers. */
  readonly activeSkillDetail: Readonly<Ref<({ source: 'installed' | 'recommended' } & Record<string, unknown>) | undefined>>
  readonly showSkillDetailDialog: Ref<boolean>
  openRecommendedSkillDetail(skill: CatalogueSkill): Promise<void>
  openInstalledSkillDetail(skill: InstalledSkill | SkillRecord | WorkspaceSkillRecord): void
  readonly selectedInstalledSkillKey: Text

  readonly pendingSkillInstall: Readonly<Ref<CatalogueSkill | undefined>>
  readonly skillInstallScopeForm: { scope: 'global' | 'agent'; agentId: string }
  readonly showSkillInstallScopeDialog: Ref<boolean>
  confirmSkillInstallTarget(): Promise<void>
  closeSkillInstallScopeDialog(): void

  readonly activePrivateSkillUsage: Readonly<Ref<PrivateSkillSummary | undefined>>
  readonly privateSkillSelectedAgentIds: Ref<string[]>
  readonly showPrivateSkillUsageDialog: Ref<boolean>
  openPrivateSkillUsageDialog(skill: PrivateSkillSummary): void
  closePrivateSkillUsageDialog(): void
  clearPrivateSkillAgentSelection(): void
  selectAllPrivateSkillAgents(): void
  removeSelectedPrivateSkillAgents(): Promise<void>

  readonly showAgentPrivateSkillsDialog: Ref<boolean>
  openAgentPrivateSkillsDialog(): void
  closeAgentPrivateSkillsDialog(): void
}
export const skillDialogsSlice = createSlice<SkillDialogs>('skill dialogs')
