/*
 * Brings an agent that the signed-in account published back onto this machine as a plain local
 * agent. The sync pages through the account's own list until the wanted entry turns up, chooses a
 * version, and downloads its archive into a temporary folder. The install then settles the local
 * id and paths, fills a workspace beside its final place, moves it there and writes the
 * configuration entry last. A module-wide set of market ids keeps two syncs of the same agent from
 * overlapping.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { PublishedSyncRequest, PublishedSyncResult } from '#bridge/agents.ts'
import { compareIds } from '#shared/values.ts'
import { ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import { agentEntryPath, captureConfigEntries, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, ensureDiriDuzuHome, preferQuelAgentHomePath } from '../core/clientHome.ts'
import { downloadFile } from '../core/download.ts'
import { resolveRuntimeAuthToken } from '../core/homeAuth.ts'
import { requestJsonWithOptions } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { buildApiAuthHeaders, resolveApiAddress, resolveRemoteApiBaseUrl } from '../core/makerService.ts'
import { isPathInsideOrEqual } from '../core/paths.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { runInstall } from '../core/installTransaction.ts'
import { inAgentFolderTurn } from './agentFolders.ts'
import { unpackAgentWorkspace } from './marketInstall.ts'
import { isUsableAgentId, LARGEST_PACKAGE_BYTES, readAgentPackageManifestFromZip } from './packageFormat.ts'
import { awaitAccountKey } from './skillEnv.ts'
import { buildAgentRecordsFromRuntimeConfig, replaceCachedAgentList } from './registry.ts'
import { invalidateSkillCaches } from '../core/skillRevision.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'
import {
  ensureWorkspaceAgentCreatedAt,
  sanitizeAgentPackageIdSegment,
  updateWorkspaceQuelvarConfig,
} from '../config/workspaceConfig.ts'

const LIST_PATH = '/agent-market/my-publish'
const LIST_TIMEOUT_MS = 15_000
const PAGE_SIZE = 50

// ── The account's own list ─────────────────────────────────────────────────

type PublishedListPage = { pageNum: number; pageSize: number }
type PublishedPackage = { agent: JsonRecord; version: JsonRecord & { packageUrl: string } }

/**
 * A missing or unreadable date parses to NaN, which would upset the sort, so it counts as 0 and
 * therefore as oldest.
 */
const timeOf = (value: unknown) => Date.parse(textOf(value)) || 0

/**
 * Right is compared with left to get descending order. The creation times decide only when
 * compareIds returns null or undefined.
 */
const compareVersionsNewestFirst = (left: JsonRecord, right: JsonRecord): number =>
  compareIds(right.id, left.id) ?? timeOf(right.createTime) - timeOf(left.createTime)

function chooseVersion(entry: JsonRecord, marketAgentId: string, versionId: string): PublishedPackage {
  const agent = readSection(entry, 'agent')
  const versions = recordsOf(entry.versions).sort(compareVersionsNewestFirst)
  const version = versionId === '' ? versions[0] : versions.find(({ id }) => textOf(id) === versionId)
  if (!version) throw new Error('未找到可同步的发布版本，请刷新后重试')
  // A version that names no agent is accepted; only one that names a different agent is refused.
  const ownerId = textOf(version.agentId)
  if (ownerId !== '' && ownerId !== marketAgentId) throw new Error('发布版本与智能体不匹配')
  // The author's id is needed later, to take the publisher's suffix off the package id.
  if (textOf(agent.createBy) === '') throw new Error('发布记录缺少作者信息，暂时无法同步')
  const packageUrl = textOf(version.packageUrl)
  if (!/^https?:\/\//i.test(packageUrl)) throw new Error('该版本缺少可用的安装包地址，暂时无法同步')
  return { agent, version: { ...version, packageUrl } }
}

/** Finds a package in the list of what the signed-in account published. Its address comes from nowhere else. */
export async function resolvePublishedAgentPackage(
  { marketAgentId, versionId }: { marketAgentId: unknown; versionId?: unknown },
  fetchPage: (page: PublishedListPage) => Promise<unknown>,
): Promise<PublishedPackage> {
  const wanted = textOf(marketAgentId)
  if (wanted === '') throw new Error('缺少已发布智能体 ID')
  for (let pageNum = 1; ; pageNum++) {
    const answer = readSection(await fetchPage({ pageNum, pageSize: PAGE_SIZE }))
    // The service can report a failure inside its answer, so the code in the body is checked as
    // well. Number() lets both 200 and "200" pass.
    if (Number(answer.code) !== 200)
      throw new Error(firstTextOf(answer.msg, answer.message) || '读取我发布的智能体失败')
    const { data } = answer
    const entries = Array.isArray(data) ? data : readSection(data).records
    if (!Array.isArray(entries)) throw new Error('我发布的智能体列表格式异常')
    const found = recordsOf(entries).find((entry) => textOf(readSection(entry, 'agent').id) === wanted)
    if (found) return chooseVersion(found, wanted, textOf(versionId))
    // A bare array is taken as the whole list, so there is no next page to ask for. An empty page
    // ends the search too.
    if (Array.isArray(data) || entries.length === 0) break
    // Number('') is 0 and would pass for a page count, ending the search as "not yours". NaN makes
    // a missing count fail as a paging error instead.
    const totalPages = Number(textOf(readSection(data).totalPages) || Number.NaN)
    if (!Number.isInteger(totalPages) || totalPages < 0) throw new Error('我发布的智能体分页信息异常')
    if (pageNum >= totalPages) break
  }
  throw new Error('只能同步当前登录账号自己发布的智能体')
}

// ── The agent on this machine ──────────────────────────────────────────────

/** Takes off what publishing put behind the id, for the publisher alone. */
export function resolvePublishedLocalAgentId(packageId: unknown, publisherUserId: unknown): string {
  const publisher = sanitizeAgentPackageIdSegment(publisherUserId)
  const suffix = `-u-${publisher}`
  const given = textOf(packageId)
  // For publisher "42", "writer-u-42" becomes "writer", while "writer-u-7" stays whole. With an
  // empty publisher the suffix would be a bare "-u-", so nothing is cut then.
  const agentId = publisher !== '' && given.endsWith(suffix) ? given.slice(0, -suffix.length) : given
  if (!isUsableAgentId(agentId)) throw new Error('安装包中的智能体标识无效，无法同步到本机')
  return agentId
}

type Place = {
  agentId: string
  workspace: string
  agentDir: string
  /** A workspace that belongs to no agent: what a cut-off sync of older clients left stands in the way for ever. */
  isStray: boolean
}

function findPlace(localId: string): Place {
  // Fails without a readable configuration: every workspace would seem to belong to nobody.
  const { config } = updateRuntimeConfig(() => {})
  const entries = recordsOf(readSection(config, 'agents').list)
  // Ids are matched without regard to case, since they also name folders, and some file systems
  // treat "Writer" and "writer" as one.
  const matching = entries.filter(({ id }) => textOf(id).toLowerCase() === localId.toLowerCase())
  if (matching.length > 1) throw new Error('本机配置存在重复的智能体标识，请先修复配置')
  const [known] = matching
  // The spelling in the configuration wins, so a package "writer" restores an existing entry
  // "Writer" instead of adding a second one.
  const agentId = textOf(known?.id) || localId
  const { WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
  const workspace = path.resolve(preferQuelAgentHomePath(known?.workspace) || path.join(WORKSPACES_DIR, agentId))
  const agentDir = path.resolve(preferQuelAgentHomePath(known?.agentDir) || path.join(AGENTS_DIR, agentId))
  const isThere = fs.existsSync(workspace)
  // An entry whose workspace is gone can be restored, and its configured paths are kept. If the
  // workspace is there as well, the sync stops; a workspace without an entry is passed on as
  // stray.
  if (isThere && known) throw new Error('本机工作区已存在，已保留本机内容，请刷新智能体列表')

  // Containment is tested both ways, because a folder inside another agent's folder and one around
  // it are equally in conflict.
  const touches = (left: string, right: string) => isPathInsideOrEqual(left, right) || isPathInsideOrEqual(right, left)
  const others = entries
    .filter((entry) => entry !== known)
    .flatMap((entry) => [entry.workspace, entry.agentDir])
    .map(preferQuelAgentHomePath)
  const isInTheWay = others.some((folder) => folder !== '' && (touches(folder, workspace) || touches(folder, agentDir)))
  if (isInTheWay || touches(workspace, agentDir))
    throw new Error('智能体工作区或运行目录与其他本地路径冲突，请先修复配置')
  // A path that does not exist gives undefined, not false, and passes; only something there that
  // is not a folder stops the sync.
  if (fs.statSync(agentDir, { throwIfNoEntry: false })?.isDirectory() === false)
    throw new Error('智能体运行目录被同名文件占用，请先处理该文件')
  return { agentId, workspace, agentDir, isStray: isThere }
}

/** A synced agent is a plain one of this machine: neither bought nor a preset, and new here. */
function makePlainAgent(workspace: string): void {
  updateWorkspaceQuelvarConfig(workspace, (config) => {
    delete config.agentMarket
    delete config.presetAgentState
    if (isPlainObject(config.launcher)) delete config.launcher.agentList
  })
  ensureWorkspaceAgentCreatedAt(workspace)
}

async function installPublishedAgentPackageArchive(
  zipPath: string,
  options: { publisherUserId: unknown; icon?: unknown },
): Promise<{ agentId: string; workspace: string }> {
  ensureDiriDuzuHome()
  const packed = await readAgentPackageManifestFromZip(zipPath)
  const localId = resolvePublishedLocalAgentId(packed.agentId, options.publisherUserId)
  return inAgentFolderTurn(() =>
    runInstall(async (steps) => {
      // Deletion takes the same turn, so looking up the place in here keeps a delete from changing
      // the folders between this check and the moves.
      const { agentId, workspace, agentDir, isStray } = findPlace(localId)
      // Under its own name it stands only once it is complete: a kill would leave half an agent that nobody could bring back.
      const fresh = steps.prepareBeside(workspace)
      await unpackAgentWorkspace(packed, fresh)
      // The market and preset marks come off while the workspace is still beside its place, so it
      // does not appear under its final name with them.
      makePlainAgent(fresh)
      // It may hold somebody's work, so it stays, under another name.
      if (isStray) await steps.move(workspace, `${workspace}.earlier-${machine().now()}`)
      await steps.putInPlace(fresh, workspace)
      steps.createFolder(agentDir)

      const avatar = packed.identityAvatar || textOf(options.icon)
      // The entry is captured before the write below, so that a later failure can put back what
      // the configuration held.
      steps.onFailure(captureConfigEntries(agentEntryPath(agentId)))
      updateRuntimeConfig((config) => {
        const entry = ensureRuntimeAgentConfigEntry(config, { id: agentId })!
        // What the entry already has wins over the package: an identity name "A" stays although
        // the package says "B". An avatar from the package still fills in when the entry has none.
        // Workspace and agentDir are set to the places just found.
        Object.assign(entry, {
          name: firstTextOf(entry.name, packed.manifest.name, packed.identityName, agentId),
          workspace,
          agentDir,
          identity: { name: packed.identityName, ...(avatar ? { avatar } : {}), ...readSection(entry, 'identity') },
        })
      })
      invalidateSkillCaches()
      return { agentId, workspace }
    }),
  )
}

// ── Sync ───────────────────────────────────────────────────────────────────

const running = new Set<string>()

/** Brings an agent that the account published back onto this machine. Nothing that is here is overwritten. */
export async function syncPublishedAgentPackage(request: PublishedSyncRequest): Promise<PublishedSyncResult> {
  const marketAgentId = textOf(request.marketAgentId)
  const baseUrl = resolveRemoteApiBaseUrl(request.apiBaseUrl)
  const token = resolveRuntimeAuthToken(request.token)
  if (baseUrl === '' || token === '') throw new Error('请先登录后再同步智能体')
  if (running.has(marketAgentId)) throw new Error('该智能体正在同步，请稍候')
  // Nothing is awaited between the test and this line, so two calls for one agent cannot both get
  // through.
  running.add(marketAgentId)
  try {
    const fetchPage = ({ pageNum, pageSize }: PublishedListPage) => {
      const address = resolveApiAddress(baseUrl, LIST_PATH)
      address.search = new URLSearchParams({ pageNum: String(pageNum), pageSize: String(pageSize) }).toString()
      return requestJsonWithOptions(address.href, { headers: buildApiAuthHeaders(token), timeoutMs: LIST_TIMEOUT_MS })
    }
    const { agent, version } = await resolvePublishedAgentPackage(
      { marketAgentId, versionId: request.versionId },
      fetchPage,
    )
    // The install has to run inside this callback, because the archive lies in the temporary
    // folder.
    const installed = await withTemporaryFolder('quelvar-published-agent-', async (folder) => {
      const { filePath } = await downloadFile(version.packageUrl, path.join(folder, 'agent-package.zip'), {
        maxBytes: LARGEST_PACKAGE_BYTES,
      })
      return installPublishedAgentPackageArchive(filePath, { publisherUserId: agent.createBy, icon: agent.icon })
    })
    await awaitAccountKey(installed.workspace)
    laterSteps.invalidateAgentChatCache(installed.agentId)
    // The list is rebuilt from the configuration alone, without waiting for the gateway. Replacing
    // the cache also raises its epoch, so a load that began earlier cannot store a list without
    // this agent.
    return {
      ...installed,
      version: textOf(version.version),
      agents: replaceCachedAgentList(buildAgentRecordsFromRuntimeConfig()),
    }
  } finally {
    // The id is released after a failure too; otherwise each later attempt would be told that a
    // sync is still running.
    running.delete(marketAgentId)
  }
}
