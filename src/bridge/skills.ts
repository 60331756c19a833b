import { request, type Answer } from './table.ts'

/** Usually a number of the maker's catalogue; empty when the skill is in none. */
export type CatalogueId = string | number

/** What a skill shows of itself on cards and in details. */
export type SkillMarketFields = {
  id: CatalogueId
  key: string
  title: string
  summary: string
  intro: string
  description: string
  /** Addresses. */
  logo: string
  icon: string
  iconBg: string
  iconColor: string
  badge: string
  points: string[]
  /** An example request. */
  prompt: string
  previewImage: string
  /** Example output, several lines. */
  previewText: string
  previewLabel: string
  typeId: CatalogueId
  typeName: string
  version: string
  packageUrl: string
}

/** What the gateway finds lacking on this machine. */
export type SkillRequirements = { bins: string[]; anyBins: string[]; env: string[]; config: string[]; os: string[] }

/** A skill of all agents, installed or only known to the gateway. */
export type SkillRecord = SkillMarketFields & {
  slug: string
  name: string
  emoji: string
  eligible: boolean
  disabled: boolean
  blockedByAllowlist: boolean
  source: string
  bundled: boolean
  homepage: string
  primaryEnv: string
  installed: boolean
  installedPath: string
  missing: Partial<SkillRequirements>
  missingCount: number
}

/** A skill in one agent's own workspace. */
export type WorkspaceSkillRecord = SkillMarketFields & {
  slug: string
  emoji: string
  installedPath: string
  source: string
  removable: true
  scope: 'agent'
  agentId: string
}

/** A private skill once, with every agent that has it. */
export type PrivateSkillSummary = SkillMarketFields & {
  slug: string
  emoji: string
  installedPath: string
  scope: 'agent'
  source: string
  removable: true
  agents: Array<{ id: string; displayName: string }>
  agentIds: string[]
  agentSkillStates: Array<{ agentId: string; version: string; installedPath: string }>
  usageCount: number
}

export type InstalledSkillIndexEntry = {
  id: CatalogueId
  slug: string
  title: string
  version: string
  /** The skill's folder. */
  path: string
  scope: 'global' | 'agent'
  agentId: string
  packageUrl: string
}

/** Every installed skill with its version, to look for updates without a scan. `updatedAt` is 0 when none was ever built. */
export type InstalledSkillIndex = { schemaVersion: number; updatedAt: number; list: InstalledSkillIndexEntry[] }

export type GlobalSkillList = { workspaceDir: string; managedSkillsDir: string; skills: SkillRecord[] }
export type InstalledSkillsOverview = GlobalSkillList & {
  privateSkillSummaries: PrivateSkillSummary[]
  skillVersionIndex: InstalledSkillIndex
}
export type AgentSkills = {
  agentId: string
  workspace: string
  globalSkills: SkillRecord[]
  privateSkills: WorkspaceSkillRecord[]
}

/** Where a skill goes: to all agents, or with "agent" and an id to one. */
export type SkillTargetRequest = { scope?: string; agentId?: string }

export type SkillPackageRequest = SkillTargetRequest & {
  /** The address of a zip package. */
  packageUrl?: string
  ossUrl?: string
  /** A zip or a SKILL.md on this machine; goes before the address. */
  localFilePath?: string
  filePath?: string
  slug?: string
  title?: string
  intro?: string
  description?: string
  /** What the catalogue tells of the skill; kept in the skill's folder. */
  marketMeta?: unknown
  /** The account's model key, for skills that need one. */
  llmApiKey?: string
  apiKey?: string
  /** Replaces an installed skill of the same slug. */
  force?: boolean
  /** Installs nothing where it would replace a skill that was made on this machine. */
  keepOwn?: boolean
  /** Somebody may have meant another kind of file: an archive that holds no skill is no failure. */
  mayHoldNone?: boolean
}

export type SkillInstallResult = InstalledSkillsOverview & {
  scope: 'global' | 'agent'
  agentId?: string
  agentSkills?: AgentSkills
}
export type PlacedSkill = {
  slug: string
  title?: string
  overwritten?: boolean
  /** The skill was there: only its key and its catalogue texts were brought up to date. */
  alreadyInstalled?: boolean
}
export type SkillPackageResult = SkillInstallResult &
  PlacedSkill & {
    installedBy: 'package'
    /** Further skills of the same package. */
    others?: PlacedSkill[]
    /** The title of the user's own skill that stands there: nothing was installed. */
    ownSkill?: string
    /** The archive holds other things: nothing was installed. */
    holdsNone?: boolean
  }

export type SkillIndexPrewarmStatus = {
  scheduled: boolean
  running: boolean
  lastScheduledAt: number
  lastStartedAt: number
  lastFinishedAt: number
  lastError: string
  lastReason: string
  skipped?: boolean
  queued?: boolean
  reason?: string
  delayMs?: number
  bootstrapped?: boolean
  itemCount?: number
}

export const skillChannels = {
  skillsList: request<
    [],
    Answer<Omit<InstalledSkillsOverview, 'skillVersionIndex'> & { skillVersionIndex?: InstalledSkillIndex }>
  >(0),
  skillsVersionIndex: request<
    [options?: { force?: boolean; bootstrap?: boolean; lowPriority?: boolean }],
    Answer<{
      bootstrapped: boolean
      /** Nothing was ever built, and nobody asked to build it. */
      pending?: boolean
      skillVersionIndex: InstalledSkillIndex
    }>
  >(1),
  skillsPrewarmIndex: request<
    [options?: { reason?: string; delayMs?: number; force?: boolean }],
    Answer<Partial<SkillIndexPrewarmStatus>>
  >(1),
  skillsPickPackage: request<[], Answer<{ canceled: boolean; filePath: string }>>(0),
  skillsInstall: request<
    [slug: string, options?: SkillTargetRequest & { version?: string; force?: boolean }],
    Answer<Partial<SkillInstallResult>>
  >(2),
  skillsInstallPackage: request<[options: SkillPackageRequest], Answer<Partial<SkillPackageResult>>>(1),
  skillsRemove: request<
    [slug: string],
    Answer<Partial<InstalledSkillsOverview> & { removedBy?: 'package' | 'direct' | 'duzuhub' }>
  >(1),
  privateSkillRemove: request<
    [options: { slug: string; agentIds: string[] }],
    Answer<
      Partial<InstalledSkillsOverview> & {
        slug?: string
        removedAgentIds?: string[]
      }
    >
  >(1),
  agentSkillRemove: request<[agentId: string, slug: string], Answer<Partial<AgentSkills & InstalledSkillsOverview>>>(2),
  agentSkills: request<
    [agentId: string],
    Answer<{ agentId?: string; workspace?: string } & Pick<AgentSkills, 'globalSkills' | 'privateSkills'>>
  >(1),
}
