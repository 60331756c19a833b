/*
 * Installs skills into the folder of all agents or into one agent's workspace. A package is
 * downloaded or taken from disk, laid out in a temporary folder, searched for skill folders and
 * then installed one folder at a time. Each new copy is completed beside its destination, with key
 * and metadata, before it replaces what was there. Skills from the public registry take another
 * path: the registry's command line tool writes the folder itself. Both paths work in a turn keyed
 * by the skill's resolved folder, and both answer with freshly loaded lists.
 */
import fs from 'node:fs'
import path from 'node:path'
import type {
  AgentSkills,
  PlacedSkill,
  SkillInstallResult,
  SkillPackageRequest,
  SkillPackageResult,
  SkillTargetRequest,
} from '#bridge/skills.ts'
import { firstTextOf, textOf } from '../config/values.ts'
import { extractZip, listZip } from '../core/archive.ts'
import { clientPaths, ensureDirSync, ensureDiriDuzuHome } from '../core/clientHome.ts'
import { copyDirRecursive } from '../core/copyTree.ts'
import { downloadFile } from '../core/download.ts'
import { expectSameAccount } from '../core/homeAuth.ts'
import { logLine } from '../core/launcherLog.ts'
import { messageOf } from '../core/failures.ts'
import { replaceUserFile, writeStateFile } from '../core/stateFiles.ts'
import { readTextOfAnyKind } from '../core/textFiles.ts'
import { runDuzuHub } from './duzuhub.ts'
import { runInstall } from '../core/installTransaction.ts'
import { findOwnSkill } from './ownSkill.ts'
import { parseSkillMarkdownMarketMeta, SKILL_DOCUMENT_FILE } from './skillDocument.ts'
import { injectSkillEnvApiKey } from '../agents/skillEnv.ts'
import {
  buildSkillMarketMetaFromSource,
  listSkillRootDirs,
  SKILL_META_FILE,
  type SkillMarketMeta,
} from './skillMarketMeta.ts'
import { inSkillFolderTurn, isSkillSlug } from './skillRemove.ts'
import { numberOf, slugifySkillIdentifier } from './skillText.ts'
import { findSkillOwner, loadAgentSkills, loadInstalledSkillsOverview } from './skillsIndex.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'

/**
 * For a global install agentId is empty, and the log texts rely on that to leave out the arrow to
 * an agent.
 */
type SkillInstallTarget = { scope: 'global' | 'agent'; agentId: string; workdir: string; skillsDir: string }

/**
 * Decides where a skill goes. Any scope other than 'agent' means global, a missing one included; a
 * private install needs an agent with a usable workspace, or it throws. It keeps nothing between
 * calls, so a second call sees an agent's present state.
 */
async function resolveSkillInstallTarget(request: SkillTargetRequest): Promise<SkillInstallTarget> {
  ensureDiriDuzuHome()
  if (textOf(request.scope) !== 'agent') {
    const { DIRIDUZU_HOME, SKILLS_DIR } = clientPaths()
    return { scope: 'global', agentId: '', workdir: DIRIDUZU_HOME, skillsDir: SKILLS_DIR }
  }
  if (textOf(request.agentId) === '') throw new Error('请选择私有技能所属的智能体')
  // From here on the id that the lookup returned is used, not the one in the request.
  const { id, workspace } = await findSkillOwner(request.agentId)
  if (workspace === '') throw new Error(`智能体 ${id} 的工作区不可用`)
  return { scope: 'agent', agentId: id, workdir: workspace, skillsDir: path.join(workspace, 'skills') }
}

/** What every install answers beside its own fields: all skills afresh, and those of the agent that got one. */
async function describeResult({ scope, agentId }: SkillInstallTarget): Promise<SkillInstallResult> {
  // Must run after the files are in place, or the lists would lack the new skill. A global install
  // leaves the agentSkills key out altogether.
  const overview = await loadInstalledSkillsOverview()
  const agentSkills: AgentSkills | undefined = scope === 'agent' ? await loadAgentSkills(agentId) : undefined
  return { ...overview, scope, agentId, ...(agentSkills ? { agentSkills } : {}) }
}

const arrowTo = ({ agentId }: SkillInstallTarget) => (agentId === '' ? '' : ` -> ${agentId}`)

/**
 * Writes the failure to the log and throws the same error again, so the caller still receives it.
 * Checks made before this wrapper starts are not logged.
 */
async function logFailure<T>(run: () => Promise<T>): Promise<T> {
  try {
    return await run()
  } catch (error) {
    logLine(`安装失败: ${messageOf(error)}`, 'stderr')
    throw error
  }
}

// ── Packages ───────────────────────────────────────────────────────────────

const SINGLE_FILE_WARNING =
  '当前选择的是单个 SKILL.md，本次仅导入该文件本身。如需连同脚本、资源或配置一起导入，请改用 zip 技能包。'
/** Texts and scripts, with a font or a model now and then. */
const SKILL_LIMITS = { maxBytes: 256 * 2 ** 20, maxEntries: 20_000 }

/**
 * The copy gets the standard document name whatever the letter case of the chosen file, because
 * later steps look for that name. Working on a copy also lets installFrom rewrite the text
 * encoding without touching the user's own file. The answer is a list of one, the same form that
 * unpacking gives.
 */
async function stageSkillMarkdown(filePath: string, folder: string): Promise<string[]> {
  ensureDirSync(folder)
  await fs.promises.copyFile(path.resolve(filePath), path.join(folder, SKILL_DOCUMENT_FILE))
  logLine(SINGLE_FILE_WARNING)
  return [folder]
}

/**
 * Unpacks into a subfolder, apart from the downloaded zip that lies in the same temporary folder.
 * An archive with SKILL.md at its top yields that folder alone; otherwise each direct subfolder
 * with a document counts as a skill. An empty list is not an error here: chooseSkills turns it
 * into one.
 */
async function unpackSkills(zipPath: string, tempDir: string): Promise<string[]> {
  const folder = path.join(tempDir, 'extracted')
  ensureDirSync(folder)
  await extractZip(zipPath, folder, SKILL_LIMITS)
  return listSkillRootDirs(folder)
}

/**
 * Accepts a .zip by its extension or a file named exactly SKILL.md, both in any letter case. So
 * "Skill.MD" is imported, while "notes.md" is refused although the file dialog lets it be chosen.
 */
async function importLocalFile(filePath: string, target: SkillInstallTarget, tempDir: string): Promise<string[]> {
  if (!fs.existsSync(filePath)) throw new Error('选择的技能文件不存在')
  const isZip = path.extname(filePath).toLowerCase() === '.zip'
  if (!isZip && path.basename(filePath).toLowerCase() !== 'skill.md')
    throw new Error('请选择 zip 压缩包或 SKILL.md 文件')
  const roots = isZip
    ? await unpackSkills(filePath, tempDir)
    : await stageSkillMarkdown(filePath, path.join(tempDir, 'skill-file'))
  logLine(`正在导入本地技能：${filePath}${arrowTo(target)}`)
  return roots
}

/**
 * The download is saved under a fixed name and unpacked as a zip whatever the address ends in, so
 * a bare SKILL.md cannot be installed this way.
 */
async function downloadPackage(
  request: SkillPackageRequest,
  address: string,
  target: SkillInstallTarget,
  tempDir: string,
): Promise<string[]> {
  logLine(`正在下载技能包：${firstTextOf(request.title, request.slug, address)}${arrowTo(target)}`)
  const zipPath = path.join(tempDir, 'skill.zip')
  await downloadFile(address, zipPath)
  return unpackSkills(zipPath, tempDir)
}

/** Gives a skill folder the account's key. Answers whether it was written; a skill that asks for one does not work without. */
function writeAccountKey(skillDir: string, apiKey: string, missingText: string): boolean {
  const { hasApiKey, updated } = injectSkillEnvApiKey(skillDir, apiKey)
  // An empty key is an error only when the skill asks for one. During a fresh install this throws
  // while the new copy still lies beside the old skill, which therefore stays as it was.
  if (hasApiKey && apiKey === '') throw new Error(missingText)
  return updated
}

const writeSkillMeta = (skillDir: string, meta: SkillMarketMeta) =>
  writeStateFile(path.join(skillDir, SKILL_META_FILE), JSON.stringify(meta, null, 2))

/** The skill stays as it is; only its key and what the catalogue tells of it are brought up to date. */
function refreshInstalledSkill(skillDir: string, apiKey: string, describe: (folder: string) => SkillMarketMeta): void {
  const slug = path.basename(skillDir)
  // The key comes first: when it is missing, this throws and the metadata stays untouched. The
  // metadata is then described from the installed folder, not the package, so that the stored
  // installation time is kept.
  const keyWritten = writeAccountKey(skillDir, apiKey, '当前登录账号缺少 llmApiKey，无法为官方技能写入 API_KEY')
  writeSkillMeta(skillDir, describe(skillDir))
  if (keyWritten) logLine(`已为技能 ${slug} 同步 API_KEY`)
  logLine(`技能 ${slug} 已存在，跳过重复安装`)
}

/** Everything is prepared beside the old skill, which is replaced only by one that is complete. */
async function putSkillInPlace(
  root: string,
  skillDir: string,
  apiKey: string,
  meta: SkillMarketMeta,
  checkAccount: () => void,
): Promise<void> {
  // The order matters: copy, check for failed files, write the key, write the metadata, check the
  // account, and only then swap. A throw at any step before the last means that putInPlace is
  // never reached.
  await runInstall(async (steps) => {
    const fresh = steps.prepareBeside(skillDir)
    // Copying reports files that failed in a list instead of throwing, and a single one is enough
    // to give up.
    const [failure] = await copyDirRecursive(root, fresh)
    if (failure) throw new Error(`技能文件未能写入：${failure.path}（${failure.error}）`)
    if (writeAccountKey(fresh, apiKey, '当前登录账号缺少 llmApiKey，无法为技能写入 API_KEY'))
      logLine(`已为技能 ${meta.slug} 写入 API_KEY`)
    writeSkillMeta(fresh, meta)
    checkAccount() // It holds the account's key.
    await steps.putInPlace(fresh, skillDir)
  })
}

/** Folders' names hold no Chinese: "节目单2027" and "团费2027" would both lie in "2027". */
function findOtherSlug(root: string, skillDir: string): string | undefined {
  // Answers undefined when the existing folder may be treated as the same skill, which includes
  // the case that either name is missing. Names are compared by letters and digits only: "My
  // Skill" and "my-skill" both become "myskill" and match. "节目单2027" and "团费2027" differ, so the
  // newcomer gets "2027-" followed by a number made from its name.
  const [wanted, there] = [root, skillDir].map((folder) => parseSkillMarkdownMarketMeta(folder).name)
  const readSigns = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')
  if (!wanted || !there || readSigns(wanted) === readSigns(there)) return undefined
  return `${path.basename(skillDir)}-${numberOf(wanted)}`
}

/** The whole document is read whenever skills are listed, and by the agent. */
const LARGEST_DOCUMENT_MB = 1

/**
 * Installs one prepared folder and tells what became of it: refreshed, overwritten or new. The
 * root must be a temporary copy, since its document may be rewritten. The slug from wantedSlug
 * comes before those in the package; when it is empty, the package's own data decide.
 */
async function installFrom(
  root: string,
  request: SkillPackageRequest,
  packageUrl: string,
  target: SkillInstallTarget,
  checkAccount: () => void,
  wantedSlug = textOf(request.slug),
): Promise<PlacedSkill> {
  const { skillsDir } = target
  const document = path.join(root, SKILL_DOCUMENT_FILE)
  // The size is checked before the text is read. The limit is 1 × 2^20 = 1,048,576 bytes, and a
  // document of exactly that size still passes.
  if (fs.statSync(document).size > LARGEST_DOCUMENT_MB * 2 ** 20)
    throw new Error(`SKILL.md 超过 ${LARGEST_DOCUMENT_MB}MB，无法作为技能导入`)
  // Agents read nothing but UTF-8, and Windows' editor saves other things, too.
  const { text, isForeign } = readTextOfAnyKind(document)
  if (isForeign) replaceUserFile(document, text)
  // Kept as a function because it runs on two folders: on the package, to find slug and title, and
  // on an installed skill, where the metadata stored there must be taken into account.
  const describe = (skillDir: string) =>
    buildSkillMarketMetaFromSource({
      skillDir,
      preferredSlug: wantedSlug,
      packageTitle: request.title,
      packageIntro: request.intro,
      packageDescription: request.description,
      packageUrl,
      marketMeta: request.marketMeta,
    })
  const meta = describe(root)
  const { slug } = meta
  const apiKey = firstTextOf(request.llmApiKey, request.apiKey)
  ensureDirSync(skillsDir)
  const skillDir = path.join(skillsDir, slug)
  // Whether the folder exists is asked inside the turn, because an install that held the turn
  // before may have just created it.
  return inSkillFolderTurn(path.resolve(skillDir), async () => {
    checkAccount()
    const isThere = fs.existsSync(skillDir)
    const otherSlug = isThere && wantedSlug === '' ? findOtherSlug(root, skillDir) : undefined
    // The second pass carries a slug, so findOtherSlug is not asked again and this goes one level
    // deep at most. It takes a turn for the new folder and repeats the existence check there.
    if (otherSlug) return installFrom(root, request, packageUrl, target, checkAccount, otherSlug)
    // Without an exact true in force, an existing skill keeps its files, and only key and metadata
    // are renewed.
    if (isThere && request.force !== true) {
      refreshInstalledSkill(skillDir, apiKey, describe)
      return { slug, title: meta.title, alreadyInstalled: true }
    }
    if (isThere) logLine(`技能 ${slug} 已存在，正在覆盖安装`)
    await putSkillInPlace(root, skillDir, apiKey, meta, checkAccount)
    logLine(`技能 ${slug} 安装完成`)
    return { slug, title: meta.title || slug, overwritten: isThere }
  })
}

/**
 * Looks through the archive's list of names without unpacking it, and accepts the document at any
 * depth and in any letter case.
 */
const holdsSkill = async (zipPath: string): Promise<boolean> =>
  (await listZip(zipPath)).some((name) => path.posix.basename(name).toLowerCase() === 'skill.md')

/** Whoever names a skill gets that one; else all come that are in the package. */
function chooseSkills(roots: string[], slug: string): string[] {
  // With roots "b" and "c", the slug "c" picks "c", while an unknown slug "a" falls back to the
  // first, "b". That one is still installed under "a", because installFrom prefers the requested
  // slug.
  if (roots.length === 0) throw new Error('技能包结构无效，未找到 SKILL.md')
  return slug === '' ? roots : [roots.find((root) => path.basename(root) === slug) ?? roots[0]!]
}

/**
 * Installs from an address or a local file; when both are given, the local file wins. Two early
 * answers end the work before anything is fetched or written to the skill folder: ownSkill, when
 * the user's own skill is to be kept, and holdsNone, when the archive has no skill in it.
 */
export async function installSkillPackage(request: SkillPackageRequest): Promise<Partial<SkillPackageResult>> {
  const address = firstTextOf(request.packageUrl, request.ossUrl)
  const localPath = firstTextOf(request.localFilePath, request.filePath)
  if (address === '' && localPath === '') throw new Error('技能安装地址不能为空')
  // Taken before the first wait, so that a change of account during the download is noticed by the
  // later checks.
  const checkAccount = expectSameAccount()
  return logFailure(async () => {
    const target = await resolveSkillInstallTarget(request)
    const ownSkill =
      request.keepOwn === true
        ? findOwnSkill(path.join(target.skillsDir, slugifySkillIdentifier(textOf(request.slug))))
        : ''
    if (ownSkill !== '') return { ownSkill }
    if (request.mayHoldNone === true && !(await holdsSkill(localPath))) return { holdsNone: true }
    const placed = await withTemporaryFolder('quelvar-skill-', async (folder) => {
      const roots =
        localPath === ''
          ? await downloadPackage(request, address, target, folder)
          : await importLocalFile(localPath, target, folder)
      const chosen = chooseSkills(roots, textOf(request.slug))
      // The agent may have been deleted during the download.
      const place = await resolveSkillInstallTarget(request)
      // One after another, so that a package with two skills of the same slug finds the first
      // already in place when it reaches the second. The roots lie in the temporary folder, so all
      // installs are awaited before this callback ends.
      const done: PlacedSkill[] = []
      for (const root of chosen) done.push(await installFrom(root, request, address, place, checkAccount))
      // The first skill's fields become the answer's own and the rest go into others: skills A, B
      // and C give A's slug and title with others holding B and C. A single skill leaves others
      // out.
      const [first, ...others] = done
      return { ...first, ...(others.length > 0 && { others }) }
    })
    return { installedBy: 'package', ...placed, ...(await describeResult(target)) }
  })
}

// ── The public registry ────────────────────────────────────────────────────

export async function installRegistrySkill(
  requested: unknown,
  options: SkillTargetRequest & { version?: string; force?: boolean } = {},
): Promise<SkillInstallResult> {
  const slug = textOf(requested)
  if (slug === '') throw new Error('技能 slug 不能为空')
  return logFailure(async () => {
    const version = textOf(options.version)
    if (!isSkillSlug(slug)) throw new Error(`技能标识无效：${slug}`)
    // A version that starts with a dash would look like another option to the command line tool.
    if (version.startsWith('-')) throw new Error(`技能版本无效：${version}`)
    const target = await resolveSkillInstallTarget(options)
    ensureDirSync(target.skillsDir)
    logLine(`正在安装技能: ${slug}${arrowTo(target)}`)
    // The tool gets the target as a working folder plus the relative name "skills", while the turn
    // uses the full path, in the same resolved form as package installs. Both kinds of install of
    // one skill therefore share a turn.
    await inSkillFolderTurn(path.resolve(target.skillsDir, slug), () =>
      runDuzuHub(
        [
          '--workdir',
          target.workdir,
          '--dir',
          'skills',
          'install',
          slug,
          '--no-input',
          ...(version === '' ? [] : ['--version', version]),
          ...(options.force === true ? ['--force'] : []),
        ],
        { streamLogs: true },
      ),
    )
    const result = await describeResult(target)
    logLine(`技能 ${slug} 安装完成`)
    return result
  })
}
