/*
 * Installs a market agent from a zip package, as a new agent or over one that is already there.
 * The path runs from download to a Target (id, folders, what it replaces), then to a fresh folder
 * unpacked beside the final place, then to the swap, and last to the configuration entry. Folder
 * moves and captured configuration entries go through one InstallSteps object, which is how a
 * failure can undo them together. The place of a new agent is checked before unpacking and again
 * before the swap, because the work in between is asynchronous.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { MarketAgentState, PackageImportRequest, PackageImportResult } from '#bridge/agents.ts'
import { ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import {
  agentEntryPath,
  captureConfigEntries,
  loadDiriDuzuRuntimeConfig,
  updateRuntimeConfig,
} from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, ensureDirSync, ensureDiriDuzuHome } from '../core/clientHome.ts'
import { downloadFile } from '../core/download.ts'
import { ignoreFailure } from '../core/failures.ts'
import { expectSameAccount, resolveRuntimeApiKey } from '../core/homeAuth.ts'
import { machine } from '../core/machine.ts'
import { expandUserHomePath, isPathInsideOrEqual, sameRealPath } from '../core/paths.ts'
import { removeTree } from '../core/removeTree.ts'
import { laterSteps as hostSteps } from '../core/laterSteps.ts'
import { runApart } from '../core/apart.ts'
import { runInstall, type InstallSteps } from '../core/installTransaction.ts'
import { bringUserFiles, inAgentFolderTurn, listUserFiles, notePackageFiles } from './agentFolders.ts'
import { releaseAgentContentFolder } from './contentWatchers.ts'
import {
  isUsableAgentId,
  LARGEST_PACKAGE_BYTES,
  PACKAGE_THREAD,
  readAgentPackageManifestFromZip,
  type AgentPackage,
} from './packageFormat.ts'
import type { UnpackJob } from './packageThread.ts'
import { findAgentLocalFolders, pruneAgentRuntimeConfig } from './remove.ts'
import { ensureAgentWorkspacePortablePathInjections } from '../config/ruleInjection.ts'
import { invalidateSkillCaches } from '../core/skillRevision.ts'
import { awaitAccountKey, injectWorkspaceEnvApiKeys } from './skillEnv.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'
import { AgentUpdateError, assertMarketAgentIdleForUpdate } from './updateIdleCheck.ts'
import {
  ensureWorkspaceAgentCreatedAt,
  readWorkspaceMarketAgentState,
  touchWorkspaceAgentLastUsedAt,
  writeWorkspaceMarketAgentState,
} from '../config/workspaceConfig.ts'

/**
 * Recorded as the source when a request names none. The lookups below treat a workspace state with
 * another source as if the agent did not come from the market.
 */
const OFFICIAL_MARKET = 'official-market'

// ── Installed agents ───────────────────────────────────────────────────────

const officialStateOf = (entry: JsonRecord): MarketAgentState | undefined => {
  // The proof of purchase is read from the workspace folder and not from the configuration entry,
  // so an entry alone does not show where its agent came from.
  const state = readWorkspaceMarketAgentState(expandUserHomePath(entry.workspace))
  return state?.source === OFFICIAL_MARKET ? state : undefined
}

function findReinstallableOfficialMarketAgent(
  entries: JsonRecord[],
  request: Pick<PackageImportRequest, 'marketAgentId'>,
): JsonRecord | null {
  // An empty market id has to stop here: entries without a market state also compare as empty
  // text, so the first of them would be taken for the agent.
  const wanted = textOf(request.marketAgentId)
  return wanted === ''
    ? null
    : (entries.find((entry) => textOf(officialStateOf(entry)?.marketAgentId) === wanted) ?? null)
}

function findInstalledOfficialMarketAgentByLocalId(
  entries: JsonRecord[],
  agentId: string,
  marketAgentId = '',
): JsonRecord | null {
  const entry = entries.find(({ id }) => textOf(id) === agentId)
  const state = entry && officialStateOf(entry)
  if (!entry || !state) return null
  // A mismatch counts only when both ids are known. With 'm1' stored, a request for 'm2' gets
  // null, while a request without an id, or a state that stores none, still gets the entry.
  const known = textOf(state.marketAgentId)
  return known === '' || marketAgentId === '' || known === marketAgentId ? entry : null
}

/**
 * One shared folder is enough for a conflict, because two agents in the same workspace or agentDir
 * would write over each other's files.
 */
export function hasAgentInstallPathConflict(entries: JsonRecord[], workspace: string, agentDir: string): boolean {
  const isSame = (stored: unknown, wanted: string) => {
    // Empty paths must not be compared, since path.resolve turns '' into the current directory.
    // The resolved spelling is compared first, then sameRealPath gets its say for paths that are
    // spelled differently.
    const known = expandUserHomePath(stored)
    return (
      known !== '' && wanted !== '' && (path.resolve(known) === path.resolve(wanted) || sameRealPath(known, wanted))
    )
  }
  return entries.some((entry) => isSame(entry.workspace, workspace) || isSame(entry.agentDir, agentDir))
}

// ── Where it goes ──────────────────────────────────────────────────────────

type Target = {
  /**
   * Lower case for a new place; an update keeps the spelling of the configuration entry.
   */
  agentId: string
  workspace: string
  agentDir: string
  /** The installed agent keeps its place and its id. */
  isUpdate: boolean
  /** An earlier install of the same market agent, which goes when the new one is there. */
  earlier: { agentId: string; folders: string[] } | undefined
}

/**
 * Called again for each check instead of being kept in a variable, so that a check after an await
 * works on entries loaded at that time.
 */
const loadEntries = () => recordsOf(readSection(loadDiriDuzuRuntimeConfig(), 'agents').list)

/**
 * Looks first for an entry whose workspace still carries the market state, then for one whose
 * workspace folder is gone. Both paths must be known, because an update never invents a place;
 * otherwise it throws before anything is touched.
 */
function findUpdateTarget(request: PackageImportRequest): Target {
  const wanted = textOf(request.targetAgentId)
  const entry =
    findInstalledOfficialMarketAgentByLocalId(loadEntries(), wanted, textOf(request.marketAgentId)) ??
    findWithoutWorkspace(wanted)
  const workspace = expandUserHomePath(entry?.workspace)
  const agentDir = expandUserHomePath(entry?.agentDir)
  if (workspace === '' || agentDir === '') throw new Error('未找到当前智能体的本地状态，请前往市场重新安装后再更新')
  // The second lookup ignores case, so the entry's own id wins over the requested one: asked for
  // 'writer' with an entry 'Writer', the target stays 'Writer'.
  return { agentId: textOf(entry?.id) || wanted, workspace, agentDir, isUpdate: true, earlier: undefined }
}

/** Its folder has gone, and with it what told that it was bought. Its place, its conversations and its bots are there. */
const findWithoutWorkspace = (agentId: string): JsonRecord | undefined =>
  loadEntries().find(
    ({ id, workspace }) =>
      textOf(id).toLowerCase() === agentId.toLowerCase() &&
      textOf(workspace) !== '' &&
      !fs.existsSync(expandUserHomePath(workspace)),
  )

function planNewPlace(packed: AgentPackage, request: PackageImportRequest): Target {
  const agentId = packed.agentId.toLowerCase() // As the gateway calls it.
  if (!isUsableAgentId(agentId)) throw new Error('diriduzu.agent.json 缺少有效的 id')
  // An entry that lost its folder is repaired as an update although a new install was asked for.
  // Treated as new, it would be refused later, because its id is already in the configuration.
  if (findWithoutWorkspace(agentId)) return findUpdateTarget({ ...request, targetAgentId: agentId })
  const { WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
  const workspace = path.join(WORKSPACES_DIR, agentId)
  // The match by market id comes first and may carry another local id than the package: if
  // 'writer' was installed and the package now says 'writer-pro', the earlier 'writer' is replaced
  // by 'writer-pro'.
  const known =
    findReinstallableOfficialMarketAgent(loadEntries(), request) ?? findUnfinishedInstall(agentId, workspace, request)
  return {
    agentId,
    workspace,
    agentDir: path.join(AGENTS_DIR, agentId),
    isUpdate: false,
    earlier: known ? { agentId: textOf(known.id), folders: findAgentLocalFolders(known.id, known) } : undefined,
  }
}

/** A client that was killed between the last two steps left a workspace that no configuration knows. */
function findUnfinishedInstall(agentId: string, workspace: string, request: PackageImportRequest): JsonRecord | null {
  // Claims a leftover folder only if no entry uses its id or path and its state names the very
  // market agent now requested. The answer has the shape of an entry, so the caller can treat both
  // kinds of earlier install alike.
  const wanted = textOf(request.marketAgentId)
  const isKnown = loadEntries().some(
    (entry) => textOf(entry.id).toLowerCase() === agentId || textOf(entry.workspace) === workspace,
  )
  return !isKnown && wanted !== '' && textOf(officialStateOf({ workspace })?.marketAgentId) === wanted
    ? { id: agentId, workspace }
    : null
}

/** The earlier install is in nobody's way: it makes room itself. */
function refuseTakenPlace({ agentId, workspace, agentDir, earlier }: Target): void {
  // An existing workspace passes only when the path check ties it to a folder of the earlier
  // install, since those folders are set aside before the new one moves in.
  const isTaken = fs.existsSync(workspace) && !earlier?.folders.some((old) => isPathInsideOrEqual(old, workspace))
  if (isTaken) throw new Error(`workspace 目录已存在：${workspace}`)
  // Without leaving out the earlier entry, a reinstall under the same id would collide with
  // itself, on the id and on both paths.
  const others = loadEntries().filter(({ id }) => !earlier || textOf(id) !== earlier.agentId)
  if (others.some(({ id }) => textOf(id).toLowerCase() === agentId))
    throw new Error(`diriduzu.json 中已存在同名智能体：${agentId}`)
  if (hasAgentInstallPathConflict(others, workspace, agentDir))
    throw new Error('diriduzu.json 中存在重复的 workspace 或 agentDir 路径，已拒绝导入')
}

// ── Steps ──────────────────────────────────────────────────────────────────

/** Unpacks a workspace and makes it this machine's and this account's: a package comes without its maker's key. */
export async function unpackAgentWorkspace(packed: AgentPackage, workspace: string): Promise<void> {
  // Unpacking must be finished before the next two steps, as they work on the files of the
  // unpacked workspace.
  await runApart(PACKAGE_THREAD, { kind: 'unpack', zipPath: packed.zipPath, workspace } satisfies UnpackJob)
  ensureAgentWorkspacePortablePathInjections(workspace)
  // Taken before the key is read, so that a change of account during the awaited injection is
  // noticed by the check that follows it.
  const checkAccount = expectSameAccount()
  await injectWorkspaceEnvApiKeys(workspace, resolveRuntimeApiKey())
  checkAccount() // Otherwise its skills would go on spending the points of an account that has left.
}

/**
 * Codes the system gives when a folder is held open or may not be changed. They become a message
 * that the user can act on; other errors pass through as they are.
 */
const LOCKED = ['EPERM', 'EACCES', 'EBUSY']

async function setAside(steps: InstallSteps, folder: string, asidePath?: string): Promise<string> {
  try {
    return await steps.setAside(folder, asidePath)
  } catch (error) {
    if (!LOCKED.includes(textOf((error as NodeJS.ErrnoException).code))) throw error
    throw new AgentUpdateError(
      'AGENT_UPDATE_WORKSPACE_UNAVAILABLE',
      '智能体工作区被占用，或当前账户无权修改。请先暂停智能体运行，并关闭使用该目录的终端或文件编辑器后重试；仍失败时，请完全退出客户端后重新打开再升级。',
      error,
    )
  }
}

/** The new workspace takes the old one's place, and from it what is its user's. */
async function exchangeWorkspace(steps: InstallSteps, fresh: string, workspace: string): Promise<void> {
  // The backup lies beside the workspace. Its name joins the time with three random bytes, six hex
  // digits, so that two backups made in the same millisecond do not meet.
  const backup = await setAside(
    steps,
    workspace,
    `${workspace}.update-backup-${machine().now()}-${randomBytes(3).toString('hex')}`,
  )
  // The old folder has to leave before the fresh one can take its path, and the user's files come
  // last because they move into the fresh one.
  await steps.putInPlace(fresh, workspace)
  // An empty backup path means that there was no old folder, as with an entry whose workspace is
  // gone. The moves go through steps.move to stay part of the transaction.
  if (backup !== '') await bringUserFiles(backup, workspace, steps.move)
}

async function putInPlace(steps: InstallSteps, target: Target, fresh: string): Promise<void> {
  const { agentId, workspace, isUpdate, earlier } = target
  if (!isUpdate) refuseTakenPlace(target) // Unpacking took its time, and others make agents too.
  // The watcher belongs to the agent whose folder is about to move, which is the earlier one if
  // there is one. An open watch can block a rename on Windows. The finally block resumes watching
  // after a failure too.
  const watchAgain = releaseAgentContentFolder(earlier?.agentId ?? agentId)
  try {
    if (isUpdate) await exchangeWorkspace(steps, fresh, workspace)
    else {
      for (const folder of earlier?.folders ?? []) await setAside(steps, folder)
      await steps.putInPlace(fresh, workspace)
    }
  } finally {
    watchAgain()
  }
}

/**
 * Text such as '3' becomes 3. Zero falls back just as unreadable input does, so a priceType of 0
 * is stored as 1.
 */
const numberOr = (value: unknown, fallback: number) => Number(value) || fallback

function describeMarketAgent(
  request: PackageImportRequest,
  packed: AgentPackage,
  installedAt: number,
): MarketAgentState {
  return {
    source: textOf(request.source) || OFFICIAL_MARKET,
    marketAgentId: textOf(request.marketAgentId),
    latestVersionId: textOf(request.latestVersionId),
    createBy: textOf(request.createBy),
    marketAgentName: textOf(request.marketAgentName),
    packageUrl: textOf(request.packageUrl),
    publisherName: textOf(request.publisherName),
    price: numberOr(request.price, 0),
    priceType: numberOr(request.priceType, 1),
    icon: textOf(request.icon) || packed.identityAvatar,
    summary: textOf(request.summary),
    installedAt,
  }
}

/**
 * Runs on the fresh folder before the swap, so the state arrives together with the workspace. That
 * is what lets a later install recognise a folder whose registration never happened. One timestamp
 * serves as installed, created and last used.
 */
function writeStates(workspace: string, market: MarketAgentState): MarketAgentState {
  const { state } = writeWorkspaceMarketAgentState(workspace, market)
  ensureWorkspaceAgentCreatedAt(workspace, market.installedAt)
  touchWorkspaceAgentLastUsedAt(workspace, market.installedAt)
  return state
}

/** Changes this agent's entries alone, and takes back these alone: others write the configuration meanwhile. */
function register(
  steps: InstallSteps,
  { agentId, workspace, agentDir, earlier }: Target,
  packed: AgentPackage,
  icon: string,
): void {
  // Without an earlier install the right side is undefined, which no text equals, so no binding is
  // captured.
  const isBoundToEarlier = (binding: JsonRecord) => textOf(binding.agentId) === earlier?.agentId
  // Has to stand before the first change below, because it captures the entries as they are at
  // this moment.
  steps.onFailure(
    captureConfigEntries(agentEntryPath(agentId), agentEntryPath(earlier?.agentId ?? agentId), [
      'bindings',
      isBoundToEarlier,
    ]),
  )
  // Comes before the new entry is written: in a reinstall under the same id, pruning afterwards
  // would remove the entry just made.
  if (earlier) pruneAgentRuntimeConfig(earlier.agentId)
  // The package's avatar wins here, while the market state prefers the icon of the request.
  const avatar = packed.identityAvatar || icon
  updateRuntimeConfig((config) => {
    // Replaces these four fields and leaves the others of an existing entry alone, so an update
    // does not reset what else was set for the agent.
    Object.assign(ensureRuntimeAgentConfigEntry(config, { id: agentId })!, {
      name: firstTextOf(packed.manifest.name, agentId),
      workspace,
      agentDir,
      identity: { name: packed.identityName, ...(avatar ? { avatar } : {}) },
    })
  })
}

/**
 * Installs a downloaded package. The new workspace is made ready beside its place; until it is complete the old agent
 * stays as it is, and after any failure everything is where it was.
 */
export async function installAgentPackageArchive(
  zipPath: string,
  request: PackageImportRequest,
): Promise<PackageImportResult> {
  ensureDiriDuzuHome()
  if (textOf(zipPath) === '') throw new Error('缺少智能体安装包文件')
  const packed = await readAgentPackageManifestFromZip(zipPath)
  // Stays a no-op unless an earlier install is replaced. It is called after the transaction, so a
  // failed install has removed no channel state.
  let removeChannelState = () => {}
  const installed = await inAgentFolderTurn(() =>
    runInstall(async (steps) => {
      const target = request.preserveAgentState === true ? findUpdateTarget(request) : planNewPlace(packed, request)
      const { agentId, workspace, agentDir, isUpdate, earlier } = target
      // Refuses a taken place before the costly unpacking; putInPlace asks once more afterwards.
      if (!isUpdate) refuseTakenPlace(target)
      ensureDirSync(path.dirname(workspace))
      const fresh = steps.prepareBeside(workspace)
      await unpackAgentWorkspace(packed, fresh)
      // In an update the user's own files win. The package's files of the same names leave the
      // fresh folder first, which clears the way for bringUserFiles and keeps them out of what is
      // noted next.
      if (isUpdate) for (const name of listUserFiles(workspace, fresh)) await removeTree(path.join(fresh, name))
      await notePackageFiles(fresh)
      const marketState = writeStates(fresh, describeMarketAgent(request, packed, machine().now()))

      // The folder goes in first and the configuration entry last, so the configuration does not
      // point at a workspace that is still missing.
      await putInPlace(steps, target, fresh)
      steps.createFolder(agentDir)
      // Prepared while the earlier agent is still in the configuration, because register prunes it
      // in the next step.
      if (earlier) removeChannelState = hostSteps.prepareChannelStateRemoval(earlier.agentId)
      register(steps, target, packed, textOf(request.icon))
      invalidateSkillCaches()
      return { agentId, workspace, marketState, preservedAgentState: isUpdate }
    }),
  )
  // The new agent is already in place, so trouble with the old one's channel state must not turn
  // the install into a failure.
  ignoreFailure(removeChannelState)
  await awaitAccountKey(installed.workspace)
  return installed
}

/** Installs an agent of the market, or brings an installed one up to date. */
export async function importMarketAgentPackage(request: PackageImportRequest): Promise<PackageImportResult> {
  const packageUrl = textOf(request.packageUrl)
  if (packageUrl === '') throw new Error('缺少智能体安装包地址')
  // Asked before the download as well, so that a busy agent is reported without first fetching the
  // package.
  await assertMarketAgentIdleForUpdate(request)
  return withTemporaryFolder('quelvar-agent-import-', async (folder) => {
    const { filePath } = await downloadFile(packageUrl, path.join(folder, 'agent-package.zip'), {
      maxBytes: LARGEST_PACKAGE_BYTES,
    })
    // A package can take minutes to arrive, and people go on working with the agent meanwhile.
    await assertMarketAgentIdleForUpdate(request)
    // Stays inside the callback because the zip lies in the temporary folder and is still read
    // during the unpacking.
    return installAgentPackageArchive(filePath, { ...request, packageUrl })
  })
}
