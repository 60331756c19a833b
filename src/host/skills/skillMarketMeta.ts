import fs from 'node:fs'
import path from 'node:path'
import type { CatalogueId } from '#bridge/skills.ts'
import { DEFAULT_SKILL_MARKET_LOGO_URL } from '#shared/buildSettings.ts'
import { firstTextOf, readSection, sanitizeJsonValue, type JsonRecord } from '../config/values.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { parseSkillMarkdownMarketMeta, SKILL_DOCUMENT_FILE } from './skillDocument.ts'
import { firstSkillStringArray, slugifySkillIdentifier } from './skillText.ts'
import { stampOf } from '../config/workspaceConfig.ts'

/** What the client keeps in the folder of a skill that it installed from a package. */
export const SKILL_META_FILE = '.quelvar-market.json'
/** Read where an older client left it, never made anew. */
const LEGACY_SKILL_META_FILE = '.dorcet-market.json'
const MOST_POINTS = 6

export type SkillMarketMeta = JsonRecord & {
  slug: string
  title: string
  installedAt: number
}

export const hasSkillDocument = (folder: string): boolean =>
  folder !== '' && fs.existsSync(path.join(folder, SKILL_DOCUMENT_FILE))

/** Which of the two files a skill folder has; undefined when it has none. */
export const findSkillMetaFile = (skillDir: string): string | undefined =>
  [SKILL_META_FILE, LEGACY_SKILL_META_FILE].map((name) => path.join(skillDir, name)).find((file) => fs.existsSync(file))

/** The first of the two files that can be read; undefined when none can. */
export function readQuelvarSkillMeta(skillDir: string): JsonRecord | undefined {
  for (const name of [SKILL_META_FILE, LEGACY_SKILL_META_FILE]) {
    const content = readJsonFileSafe(path.join(skillDir, name), undefined)
    if (content !== undefined) return readSection(content)
  }
  return undefined
}

const readSkillPackageMeta = (skillDir: string): JsonRecord =>
  readSection(readJsonFileSafe(path.join(skillDir, '_meta.json'), {}))

/** The folder itself, or those in it that hold a skill each: archives often wrap theirs in a folder. */
export function listSkillRootDirs(folder: string): string[] {
  if (hasSkillDocument(folder)) return [folder]
  return fs
    .readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && entry.name !== '__MACOSX' && !entry.name.startsWith('._'))
    .map((entry) => path.join(folder, entry.name))
    .filter(hasSkillDocument)
    .sort()
}

type SkillMetaSources = {
  skillDir: string
  preferredSlug?: unknown
  packageTitle?: unknown
  packageIntro?: unknown
  packageDescription?: unknown
  packageUrl?: unknown
  /** What the catalogue, or the file itself, tells. */
  marketMeta?: unknown
}

const sanitizeSkillMarketMeta = (value: unknown): JsonRecord =>
  isPlainObject(value) ? readSection(sanitizeJsonValue(value)) : {}

/** Whoever asks says it first, then the catalogue, then what was stored, then the skill's own document. */
export function buildSkillMarketMetaFromSource(sources: SkillMetaSources): SkillMarketMeta {
  const { skillDir } = sources
  const given = sanitizeSkillMarketMeta(sources.marketMeta)
  const stored = readQuelvarSkillMeta(skillDir) ?? {}
  const document = parseSkillMarkdownMarketMeta(skillDir)
  const packed = readSkillPackageMeta(skillDir)
  const first = (field: string) => firstTextOf(given[field], stored[field], readSection(document)[field])

  const slug = slugifySkillIdentifier(
    firstTextOf(sources.preferredSlug, given.slug, packed.slug, document.slug, path.basename(skillDir)),
  )
  const description = firstTextOf(
    sources.packageDescription,
    given.description,
    given.summary,
    stored.description,
    stored.summary,
    document.description,
    document.intro,
    packed.description,
  )
  return {
    ...stored,
    ...given,
    slug,
    id: (given.id ?? stored.id ?? '') as CatalogueId,
    key: firstTextOf(given.key, stored.key, given.id, stored.id, slug),
    title: firstTextOf(sources.packageTitle, given.title, stored.title, document.title, packed.title, slug),
    summary: first('summary') || description,
    intro: firstTextOf(sources.packageIntro, given.intro, given.summary, stored.intro, document.intro, description),
    description,
    logo: firstTextOf(given.logo, stored.logo, DEFAULT_SKILL_MARKET_LOGO_URL),
    icon: first('icon'),
    iconBg: first('iconBg'),
    iconColor: first('iconColor'),
    badge: first('badge'),
    points: firstSkillStringArray(given.points, stored.points, document.points).slice(0, MOST_POINTS),
    prompt: first('prompt'),
    previewImage: first('previewImage'),
    previewText: first('previewText'),
    previewLabel: first('previewLabel'),
    typeId: (given.typeId ?? stored.typeId ?? document.typeId) as CatalogueId,
    typeName: first('typeName'),
    version: first('version'),
    packageUrl: firstTextOf(sources.packageUrl, given.packageUrl, stored.packageUrl, document.packageUrl),
    installedAt: stampOf(stored.installedAt) || stampOf(given.installedAt) || machine().now(),
  }
}
