import { TEST_AGENT_PACKAGE_URL } from '#shared/buildSettings.ts'
import { OFFICIAL_PRESET_AGENTS, type OfficialAgent } from '#shared/officialAgents.ts'
import { readFirstText, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { syncClientConfig } from '../../service/clientConfig.ts'

/** The six colleagues that the maker offers. The service can replace what is said of them, never how many there are or where they stand. */
export interface PresetConfig {
  description: string
  presets: readonly OfficialAgent[]
}

/** Nobody waits for long to hear what the client knows too. */
const TIMEOUT_MS = 3000

export async function loadMainAgentPresetConfig({ useRemote = true } = {}): Promise<PresetConfig> {
  if (!useRemote) return normalizeMainAgentPresetConfig(undefined)
  try {
    return normalizeMainAgentPresetConfig(await syncClientConfig({ timeoutMs: TIMEOUT_MS }))
  } catch (error) {
    console.warn('[quelvar] load main-agent preset config failed:', error)
    return normalizeMainAgentPresetConfig(undefined)
  }
}

/** The names under which services of all ages send the same things, the newest first. */
const DESCRIPTION_KEYS = [
  'mainAgentInitialization.description',
  'mainAgentInitializationDescription',
  'mainAgentInitDescription',
  'agentInitialization.mainAgentDescription',
  'defaultMainAgentDescription',
]
const LIST_KEYS = [
  'mainAgentInitPresets',
  'mainAgentInitCamps',
  'mainAgentInitialization.presets',
  'mainAgentInitialization.camps',
  'mainAgentInitializationPresets',
  'mainAgentInitializationCamps',
  'agentInitialization.mainAgentPresets',
  'agentInitialization.mainAgentCamps',
  'defaultMainAgentPresets',
  'defaultMainAgentCamps',
]
const readPath = (record: unknown, keys: string): unknown =>
  keys.split('.').reduce((value, key) => readRecord(value)[key], record)

export function normalizeMainAgentPresetConfig(payload: unknown): PresetConfig {
  const listed = LIST_KEYS.map((keys) => readPath(payload, keys)).find((value) => Array.isArray(value)) ?? []
  const remote = listed.map((item, at) => normalizePresetEntry(readRecord(item), {}, at))
  const presets = OFFICIAL_PRESET_AGENTS.map((official, at) => {
    const known = normalizePresetEntry({}, official, at)
    const update =
      remote.findLast(({ agentId }) => agentId === known.agentId) ??
      remote.findLast(({ agentName }) => agentName === known.agentName) ??
      remote[at]
    return update ? normalizePresetEntry(update, known, at) : known
  })
  return { description: readFirstText(...DESCRIPTION_KEYS.map((keys) => readPath(payload, keys))), presets }
}

/** What an entry leaves open comes from the one behind it. */
function normalizePresetEntry(entry: UnknownRecord, behind: Partial<OfficialAgent>, at: number): OfficialAgent {
  const numbered = `preset-${at + 1}`
  return {
    source: readFirstText(entry.source, behind.source, 'official-preset'),
    agentId: sanitizeAgentId(readFirstText(entry.agentId, entry.id, behind.agentId, numbered)) || numbered,
    latestVersionId: readFirstText(entry.latestVersionId, entry.versionId, behind.latestVersionId),
    agentName: readFirstText(
      entry.agentName,
      entry.name,
      entry.title,
      entry.label,
      behind.agentName,
      `官方助手 ${at + 1}`,
    ),
    packageUrl: readFirstText(entry.packageUrl, entry.ossUrl, behind.packageUrl, TEST_AGENT_PACKAGE_URL),
    icon: readFirstText(entry.icon, entry.avatar, entry.logo, behind.icon),
    note: readFirstText(entry.note, behind.note, entry.summary, entry.description, entry.intro, behind.intro),
    intro: readFirstText(entry.intro, entry.summary, entry.description, behind.intro),
    tags: readTexts(entry.tags || behind.tags),
    scenes: readTexts(entry.scenes || behind.scenes),
  }
}

const readTexts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : readText(value).split(/[，,]/)).map(readText).filter(Boolean)

const sanitizeAgentId = (id: string): string =>
  id
    .toLowerCase()
    .replace(/[^a-z\d_-]+/g, '-')
    .replace(/^-+|-+$/g, '')
