import fs from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { firstTextOf, readSection, textOf, type JsonRecord } from '../config/values.ts'
import { ArchiveError, extractZip, listZip, readZipText } from '../core/archive.ts'
import { isSafeChildPath } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { sanitizeAgentPackageIdSegment } from '../config/workspaceConfig.ts'

/**
 * An agent package is a zip with a manifest and the agent's workspace below "workspace/". Packages of other makers
 * have a folder around that, or no manifest, or backslashes: the rules here find their way in all of them.
 */
export const AGENT_PACKAGE_MANIFEST_FILE = 'diriduzu.agent.json'
const WORKSPACE_PREFIX = 'workspace/'

// ── Manifest ───────────────────────────────────────────────────────────────

export type AgentPackageManifest = { id: string; name: string; identity: { name: string; avatar?: string } }
export type PackagedAgent = {
  id: string
  displayName?: string
  name?: string
  avatar?: string
  avatarUrl?: string
  workspace?: string
}
export type ManifestOptions = { publisherUserId?: unknown; packageDisplayName?: unknown; packageAvatar?: unknown }

function buildPublishedAgentPackageId(agentId: unknown, publisherUserId?: unknown): string {
  const publisher = sanitizeAgentPackageIdSegment(publisherUserId)
  return [textOf(agentId), publisher].filter((part) => part !== '').join('-u-')
}

/** What another machine can open: a web or data address, or a picture that travels in the workspace. No path of this one. */
function portableAvatarOf(avatar: string, workspace: string): string {
  if (/^(https?:\/\/|data:)/i.test(avatar)) return avatar
  const isFileAddress = /^file:/i.test(avatar)
  const isRelative = !isFileAddress && !path.isAbsolute(avatar) && !/^[A-Za-z][A-Za-z\d+.-]*:/.test(avatar)
  if (avatar === '' || workspace === '') return isRelative ? avatar : ''
  try {
    const file = isFileAddress ? fileURLToPath(avatar) : path.resolve(workspace, avatar)
    return isSafeChildPath(workspace, file) ? path.relative(workspace, file).replaceAll('\\', '/') : ''
  } catch {
    return ''
  }
}

export function buildAgentPackageManifest(agent: PackagedAgent, options: ManifestOptions = {}): AgentPackageManifest {
  const name = firstTextOf(options.packageDisplayName, agent.displayName, agent.name, agent.id)
  const avatar = firstTextOf(
    ...[options.packageAvatar, agent.avatar, agent.avatarUrl].map((value) =>
      portableAvatarOf(textOf(value), textOf(agent.workspace)),
    ),
  )
  return {
    id: buildPublishedAgentPackageId(agent.id, options.publisherUserId),
    name,
    identity: { name, ...(avatar ? { avatar } : {}) },
  }
}

/**
 * Whether a package may bring its agent under this id, which names folders and stands in commands. Some mean something
 * else already: the main agent, and the devices of Windows.
 */
export const isUsableAgentId = (agentId: string): boolean =>
  /^[a-z\d][a-z\d_-]*$/i.test(agentId) && !/^(main|con|prn|aux|nul|(com|lpt)[1-9])$/i.test(agentId)

/** Where packing and unpacking run. */
export const PACKAGE_THREAD = new URL('./packageThread.ts', import.meta.url)

// ── Finding the parts: rules over the entries' names ───────────────────────

const normalizeZipEntryName = (name: string): string => name.replaceAll('\\', '/').replace(/^\/+/, '').trim()

const findZipEntryByNameOrSuffix = (names: string[], wanted: string): string | undefined =>
  names.find((name) => normalizeZipEntryName(name) === wanted) ??
  names.find((name) => normalizeZipEntryName(name).endsWith(`/${wanted}`))

/** The folder that the manifest lies in, with its "/"; empty at the root. */
const deriveZipPackageRoot = (manifestEntry: string | undefined): string =>
  manifestEntry === undefined ? '' : normalizeZipEntryName(manifestEntry).slice(0, -AGENT_PACKAGE_MANIFEST_FILE.length)

function findWorkspacePrefixInZip(names: string[], packageRoot = ''): string {
  const entries = names.map(normalizeZipEntryName)
  const explicit = `${packageRoot === '' || packageRoot.endsWith('/') ? packageRoot : `${packageRoot}/`}${WORKSPACE_PREFIX}`
  for (const prefix of [explicit, WORKSPACE_PREFIX]) if (entries.some((name) => name.startsWith(prefix))) return prefix
  const nested = entries.find((name) => name.includes(`/${WORKSPACE_PREFIX}`))
  return nested === undefined
    ? ''
    : nested.slice(0, nested.indexOf(`/${WORKSPACE_PREFIX}`) + WORKSPACE_PREFIX.length + 1)
}

const isContent = (name: string) => name !== '' && !name.startsWith('__MACOSX/')

/** The one folder that holds everything; empty when there is none. */
function inferRootFallbackPrefix(names: string[]): string {
  const entries = names.map(normalizeZipEntryName).filter((name) => isContent(name) && !isManifest(name))
  const tops = new Set(entries.map((name) => name.split('/')[0]))
  const [top] = tops
  return tops.size === 1 && entries.some((name) => name.startsWith(`${top}/`)) ? `${top}/` : ''
}

const isManifest = (name: string) =>
  name === AGENT_PACKAGE_MANIFEST_FILE || name.endsWith(`/${AGENT_PACKAGE_MANIFEST_FILE}`)

/** Where an entry goes in the workspace; undefined for what does not belong to it. */
function planWorkspaceEntries(
  names: string[],
  packageRoot: string,
  allowRootWorkspaceFallback: boolean,
): (name: string) => string | undefined {
  const prefix = findWorkspacePrefixInZip(names, packageRoot)
  if (prefix === '' && !allowRootWorkspaceFallback) return () => undefined
  const root = prefix || inferRootFallbackPrefix(names)
  const manifest = findZipEntryByNameOrSuffix(names, AGENT_PACKAGE_MANIFEST_FILE)
  return (entryName) => {
    const name = normalizeZipEntryName(entryName)
    if (!name.startsWith(root) || (prefix === '' && (!isContent(name) || entryName === manifest))) return undefined
    return name.slice(root.length) || undefined
  }
}

// ── Reading ────────────────────────────────────────────────────────────────

export type AgentPackage = {
  zipPath: string
  /** All entries, as they are called in the archive. */
  names: string[]
  manifest: JsonRecord
  agentId: string
  identityName: string
  identityAvatar: string
  packageRoot: string
}

async function readManifest(
  zipPath: string,
  entryName: string | undefined,
  fallback: JsonRecord | undefined,
): Promise<JsonRecord> {
  if (entryName === undefined) {
    if (fallback) return fallback
    throw new Error(`导入包缺少 ${AGENT_PACKAGE_MANIFEST_FILE}`)
  }
  try {
    const text = (await readZipText(zipPath, entryName)) ?? ''
    return readSection(JSON.parse(text.replace(/^\uFEFF/, '')))
  } catch (error) {
    throw new Error(`${AGENT_PACKAGE_MANIFEST_FILE} 解析失败：${messageOf(error)}`, { cause: error })
  }
}

export async function readAgentPackageManifestFromZip(
  zipPath: string,
  options: { fallbackManifest?: JsonRecord } = {},
): Promise<AgentPackage> {
  if (textOf(zipPath) === '' || !fs.existsSync(zipPath)) throw new Error('未找到智能体安装包')
  const names = await listZip(zipPath).catch((error: unknown) => {
    throw new Error(`zip 文件格式无效或已损坏：${messageOf(error)}`, { cause: error })
  })
  const entryName = findZipEntryByNameOrSuffix(names, AGENT_PACKAGE_MANIFEST_FILE)
  const manifest = await readManifest(zipPath, entryName, options.fallbackManifest)
  const identity = readSection(manifest, 'identity')
  const agentId = firstTextOf(manifest.id, manifest.agentId)
  const identityName = textOf(identity.name)
  if (agentId === '') throw new Error(`${AGENT_PACKAGE_MANIFEST_FILE} 缺少有效的 id`)
  if (identityName === '') throw new Error(`${AGENT_PACKAGE_MANIFEST_FILE} 缺少有效的 identity.name`)
  return {
    zipPath,
    names,
    manifest,
    agentId,
    identityName,
    identityAvatar: textOf(identity.avatar),
    packageRoot: deriveZipPackageRoot(entryName),
  }
}

/** Nothing that can be published is larger, and an address that sends without end must not fill the disk. */
export const LARGEST_PACKAGE_BYTES = 2 ** 30

/** A package of 500 MB, the most that can be published, may hold this much. */
const PACKAGE_LIMITS = { maxBytes: 2 ** 33, maxEntries: 1_000_000 }

/** Unpacks the workspace. What was written before a failure stays: the caller removes the folder. */
export async function extractWorkspaceEntriesFromZip(
  agentPackage: Pick<AgentPackage, 'zipPath' | 'names' | 'packageRoot'>,
  targetDir: string,
  options: { allowRootWorkspaceFallback?: boolean } = {},
): Promise<void> {
  const folder = textOf(targetDir)
  if (folder === '') throw new Error('目标工作区目录不能为空')
  const { zipPath, names, packageRoot } = agentPackage
  const place = planWorkspaceEntries(names, packageRoot, options.allowRootWorkspaceFallback === true)
  if (!names.some((name) => place(name) !== undefined)) throw new Error('导入包缺少 workspace/ 目录')
  try {
    await extractZip(zipPath, path.resolve(folder), { place, ...PACKAGE_LIMITS })
  } catch (error) {
    if (error instanceof ArchiveError && error.code === 'unsafe-path')
      throw new Error(`检测到不安全的 zip 路径：${error.entryName}`, { cause: error })
    throw error
  }
}
