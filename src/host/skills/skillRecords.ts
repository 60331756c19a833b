/*
 * Builds the records that describe installed skills, for all agents and for one agent's workspace.
 * A folder is first inspected for its document, the client's metadata and the registry's origin
 * file, which together decide its source and how it is removed. These findings are then merged
 * with a report, either from the gateway or from the global skill of the same name, into the
 * fields that are shown. Inspections and whole workspace lists are remembered under keys made from
 * file times, and an empty key means that nothing is remembered.
 */
import fs from 'node:fs'
import path from 'node:path'
import type {
  CatalogueId,
  SkillMarketFields,
  SkillRecord,
  SkillRequirements,
  WorkspaceSkillRecord,
} from '#bridge/skills.ts'
import { listOf, textOf, textsOf, type JsonRecord } from '../config/values.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { createSkillCache } from '../core/skillRevision.ts'
import { parseSkillMarkdownMarketMeta, SKILL_DOCUMENT_FILE, type SkillDocumentMeta } from './skillDocument.ts'
import { getDirMtimeCacheKey, listManagedSkillDirs, normalizeManagedSkillCompatibility } from './skillMaintenance.ts'
import { hasSkillDocument, readQuelvarSkillMeta } from './skillMarketMeta.ts'

/** Where the folder lies: among the skills of all agents, or in one agent's workspace. */
export type LocalSkillSource = 'local' | 'workspace'
export type SkillSource = LocalSkillSource | 'quelvar-package' | 'duzuhub' | 'duzuhub-workspace'

/**
 * The registry field decides whether a skill counts as the registry's; installedVersion serves as
 * the version of a private skill when no other source names one.
 */
type Origin = JsonRecord & { registry?: unknown; installedVersion?: unknown }
type Preview = { title: string; description: string }

/**
 * The findings for one folder, before any merging. An undefined marketMeta means that no metadata
 * file could be read, which is different from an empty one: even an empty one marks the skill as
 * the client's package.
 */
export type SkillInspection = {
  preview: Preview
  origin: Origin | undefined
  /** What the client noted when it installed the skill. */
  marketMeta: JsonRecord | undefined
  /**
   * Undefined when the folder has no SKILL.md.
   */
  inferredMarketMeta: SkillDocumentMeta | undefined
  hasSkillFile: boolean
  source: SkillSource
  /** Whether deleting the folder is enough, or the registry's tool has to know. */
  removeStrategy: 'direct' | 'duzuhub'
}

// ── One folder ─────────────────────────────────────────────────────────────

/** Changes with the folder and with the skill's document. */
function getSkillDirCacheKey(skillDir: string): string {
  // Editing a document in place need not change its folder's time, so the document's size and time
  // are part of the key. A folder time of 5000 with a document of 2048 bytes saved at 7000 gives
  // "5000:2048:7000"; without a document the key is just "5000". A folder that cannot be read
  // gives an empty key.
  const folderKey = getDirMtimeCacheKey(skillDir)
  const document =
    folderKey === '' ? undefined : fs.statSync(path.join(skillDir, SKILL_DOCUMENT_FILE), { throwIfNoEntry: false })
  return document ? `${folderKey}:${document.size}:${Math.floor(document.mtimeMs)}` : folderKey
}

/** The registry's tool leaves this; its folder has had two names. */
function readSkillOriginSync(skillDir: string): Origin | undefined {
  // A file that is missing, unreadable or not an object does not end the search; the next folder
  // name is tried.
  for (const folder of ['.duzuhub', '.duzudhub']) {
    const origin = readJsonFileSafe(path.join(skillDir, folder, 'origin.json'), undefined)
    if (isPlainObject(origin)) return origin
  }
  return undefined
}

/**
 * The shortest kind of text is tried first: intro, then summary, then description. Empty texts are
 * passed over.
 */
const deriveSkillPreviewFromMarketMeta = (meta: SkillDocumentMeta | undefined): Preview => ({
  title: meta?.title ?? '',
  description: meta ? meta.intro || meta.summary || meta.description : '',
})

/**
 * The first match wins. The client's own metadata beats an origin file, so a skill with both is
 * removed directly. A folder with neither metadata, registry nor document keeps its local source
 * but is still left to the registry's tool for removal.
 */
function decideSource(
  local: LocalSkillSource,
  hasMeta: boolean,
  origin: Origin | undefined,
  hasSkillFile: boolean,
): Pick<SkillInspection, 'source' | 'removeStrategy'> {
  if (hasMeta) return { source: 'quelvar-package', removeStrategy: 'direct' }
  if (textOf(origin?.registry) !== '')
    return { source: local === 'workspace' ? 'duzuhub-workspace' : 'duzuhub', removeStrategy: 'duzuhub' }
  return { source: local, removeStrategy: hasSkillFile ? 'direct' : 'duzuhub' }
}

/**
 * Reads the folder afresh each time. The checks for an empty path matter because joining a file
 * name to it would give a path relative to the process's working folder, and some unrelated file
 * might be read.
 */
export function inspectManagedSkillUncached(
  skillDir: string,
  { localSource = 'workspace' }: { localSource?: LocalSkillSource } = {},
): SkillInspection {
  const folder = skillDir.trim()
  const hasSkillFile = hasSkillDocument(folder)
  const inferredMarketMeta = hasSkillFile ? parseSkillMarkdownMarketMeta(folder) : undefined
  const origin = folder === '' ? undefined : readSkillOriginSync(folder)
  const marketMeta = folder === '' ? undefined : readQuelvarSkillMeta(folder)
  return {
    preview: deriveSkillPreviewFromMarketMeta(inferredMarketMeta),
    origin,
    marketMeta,
    inferredMarketMeta,
    hasSkillFile,
    ...decideSource(localSource, marketMeta !== undefined, origin, hasSkillFile),
  }
}

/**
 * The key is stored beside the value rather than used for the lookup, so a changed folder replaces
 * its old entry instead of adding another.
 */
type Keyed<Value> = { key: string; value: Value }
const skillInspectCache = createSkillCache<Keyed<SkillInspection>>()
const workspaceSkillRecordsCache = createSkillCache<Keyed<WorkspaceSkillRecord[]>>()

/**
 * Answers from memory while the folder's key is unchanged. Callers receive the remembered object
 * itself, so they must not alter it.
 */
export function inspectManagedSkill(
  skillDir: string,
  { localSource = 'workspace' }: { localSource?: LocalSkillSource } = {},
): SkillInspection {
  const key = getSkillDirCacheKey(skillDir)
  // The local source is part of the place because it can change the result: the same folder may
  // come out as 'local' or as 'workspace'.
  const place = `${skillDir}::${localSource}`
  const known = skillInspectCache().get(place)
  if (key !== '' && known?.key === key) return known.value
  const value = inspectManagedSkillUncached(skillDir, { localSource })
  if (key !== '') skillInspectCache().set(place, { key, value })
  return value
}

// ── What a skill shows ─────────────────────────────────────────────────────

/** A skill as the gateway reports it, or as a record of ours. */
type ReportedSkill = object
type Fields = Record<string, unknown>

/** What the client stored goes first, then the skill's own document, then the report. */
export function normalizeManagedSkillMarketFields(
  reported: ReportedSkill | undefined,
  marketMeta?: JsonRecord,
  preview: Preview = { title: '', description: '' },
  inferred?: SkillDocumentMeta,
): SkillMarketFields {
  const meta: Fields = marketMeta ?? {}
  const document: Fields = inferred ?? {}
  const report = (reported ?? {}) as Fields
  // Takes the first candidate that is neither empty nor an object, so a malformed nested value
  // cannot hide a usable text behind it: '', {} and 'a' give 'a'. Zero and false are skipped as
  // well.
  const first = (...candidates: unknown[]) =>
    textOf(candidates.find((candidate) => Boolean(candidate) && typeof candidate !== 'object'))
  const field = (name: string) => first(meta[name], document[name], report[name])

  // All of one source's texts come before the next source's. A stored summary "A" therefore wins
  // over a document's description "B", even when no description was stored.
  const description = first(
    meta.description,
    meta.summary,
    document.description,
    document.summary,
    report.description,
    report.summary,
    preview.description,
  )
  // The id falls through only on null or undefined, so a stored empty id or 0 stays; callers put
  // the slug in place of such an id. Points come whole from the first source that has any and are
  // not merged.
  return {
    id: (meta.id ?? report.id ?? '') as CatalogueId,
    key: first(meta.key, document.key, report.key, meta.id, report.id, report.name, report.slug),
    title: first(meta.title, document.title, report.displayName, report.title, preview.title, report.name, report.slug),
    summary: first(meta.summary, document.summary, report.summary, description),
    intro: first(
      meta.intro,
      meta.summary,
      meta.description,
      document.intro,
      document.summary,
      document.description,
      report.intro,
      report.summary,
      report.description,
      preview.description,
    ),
    description,
    logo: field('logo'),
    icon: field('icon'),
    iconBg: field('iconBg'),
    iconColor: field('iconColor'),
    badge: field('badge'),
    points: [meta.points, document.points, report.points].map(textsOf).find((points) => points.length > 0) ?? [],
    prompt: field('prompt'),
    previewImage: field('previewImage'),
    previewText: field('previewText'),
    previewLabel: field('previewLabel'),
    // A document without a type has an empty one, which must not hide the report's.
    typeId: (meta.typeId ?? (document.typeId || undefined) ?? report.typeId ?? '') as CatalogueId,
    typeName: field('typeName'),
    version: field('version'),
    packageUrl: first(meta.packageUrl, document.packageUrl, report.packageUrl, report.homepage),
  }
}

/**
 * The kinds that calcMissingCount adds up; one that is not listed here would not be counted.
 */
const REQUIREMENTS = ['bins', 'anyBins', 'env', 'config', 'os'] as const
const nothingMissing = (): SkillRequirements => ({ bins: [], anyBins: [], env: [], config: [], os: [] })
/**
 * One missing program and two missing environment variables, with the other lists empty, count as
 * 3. Anything but a plain object counts as 0.
 */
const calcMissingCount = (missing: unknown): number =>
  isPlainObject(missing) ? REQUIREMENTS.reduce((count, kind) => count + listOf(missing[kind]).length, 0) : 0

/** A skill of all agents. The gateway may know more skills than there are folders. */
export function normalizeSkillRecord(
  reported: ReportedSkill,
  installedSlugs: ReadonlySet<string>,
  managedSkillsDir: string,
): SkillRecord {
  const report = reported as Fields
  // The name goes before the slug, and the result must equal the folder's name, since it is looked
  // up among the installed slugs and joined to the folder's path.
  const slug = textOf(report.name) || textOf(report.slug)
  const installed = installedSlugs.has(slug)
  const installedPath = installed ? path.join(managedSkillsDir, slug) : ''
  // Without a folder there is nothing to inspect, so a skill known only to the gateway is
  // described by its report alone.
  const inspection = installed ? inspectManagedSkill(installedPath, { localSource: 'local' }) : undefined
  // The fields named here get fallbacks below, such as the slug for an empty title; the others are
  // passed on as they are.
  const { id, key, title, summary, intro, description, ...shown } = normalizeManagedSkillMarketFields(
    report,
    inspection?.marketMeta,
    inspection?.preview,
    inspection?.inferredMarketMeta,
  )
  return {
    id: id || slug,
    key: key || slug,
    slug,
    name: slug,
    title: title || slug,
    summary: summary || description,
    intro: intro || description,
    description,
    emoji: textOf(report.emoji),
    ...shown,
    eligible: Boolean(report.eligible),
    disabled: Boolean(report.disabled),
    blockedByAllowlist: Boolean(report.blockedByAllowlist),
    source: inspection?.source ?? (textOf(report.source) || 'unknown'),
    bundled: Boolean(report.bundled),
    homepage: textOf(report.homepage) || shown.packageUrl,
    primaryEnv: textOf(report.primaryEnv),
    installed,
    installedPath,
    missing: isPlainObject(report.missing) ? (report.missing as Partial<SkillRequirements>) : nothingMissing(),
    missingCount: calcMissingCount(report.missing),
  }
}

/**
 * The global skill stands in for the gateway's report, so its texts fill only what the private
 * skill's own files leave open. Without one, the folder's name is the whole report and ends up as
 * the title if nothing better is found.
 */
function buildWorkspaceSkillRecord(
  skillDir: string,
  globalSkill: SkillRecord | undefined,
  agentId: string,
): WorkspaceSkillRecord {
  const slug = path.basename(skillDir)
  const inspection = inspectManagedSkill(skillDir, { localSource: 'workspace' })
  const { id, key, title, summary, intro, description, version, packageUrl, ...shown } =
    normalizeManagedSkillMarketFields(
      globalSkill ?? { name: slug },
      inspection.marketMeta,
      inspection.preview,
      inspection.inferredMarketMeta,
    )
  // Source and path describe the private folder, never the global skill. The registry's
  // installedVersion is used only when the merged version is empty.
  return {
    id: id || slug,
    key: key || slug,
    slug,
    title: title || slug,
    summary: summary || description,
    intro: intro || description,
    description,
    emoji: globalSkill?.emoji ?? '',
    ...shown,
    version: version || textOf(inspection.origin?.installedVersion),
    packageUrl,
    installedPath: skillDir,
    source: inspection.source,
    removable: true,
    scope: 'agent',
    agentId,
  }
}

/** The private skills of one agent. What their own files do not tell comes from the skill of all agents with the same name. */
export function buildWorkspaceSkillRecords(
  workspace: string,
  globalSkills: ReadonlyMap<string, SkillRecord>,
  agentId: string,
): WorkspaceSkillRecord[] {
  const root = path.join(workspace, 'skills')
  // An empty workspace must be refused by itself, because the joined path would then be "skills"
  // in the process's working folder.
  if (workspace === '' || !fs.existsSync(root)) return []
  // Read before the folder is listed: if a skill arrives in between, the stored key is already out
  // of date and the next call builds the list again.
  const folderKey = getDirMtimeCacheKey(root)
  // Folder time, agent and number of global skills: 5000, "main" and 12 give "5000|main|12". A
  // change in any of them rebuilds the list.
  const key = [folderKey, agentId, globalSkills.size].join('|')
  const known = workspaceSkillRecordsCache().get(workspace)
  if (folderKey !== '' && known?.key === key) return known.value
  // Has to come before the records are built, as it may rewrite the documents and metadata that
  // the inspection reads and remembers.
  normalizeManagedSkillCompatibility(root)
  const value = listManagedSkillDirs(root)
    .sort((left, right) => left.localeCompare(right))
    .map((slug) => buildWorkspaceSkillRecord(path.join(root, slug), globalSkills.get(slug), agentId))
  // When the folder's time could not be read, the list is still returned but built again on the
  // next call.
  if (folderKey !== '') workspaceSkillRecordsCache().set(workspace, { key, value })
  return value
}
