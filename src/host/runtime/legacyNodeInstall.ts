import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { NodeInstallAnswer } from '#bridge/runtime.ts'
import { singleFlight } from '#shared/async.ts'
import { isAddressSet, NODE_INSTALL_SOURCES, type NodeInstallSources } from '#shared/buildSettings.ts'
import { recordsOf, textOf } from '../config/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { logLine, logOutput, type LogStream } from '../core/launcherLog.ts'
import { isMac, isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { runCommandNoSudo } from './commands.ts'
import { invalidatePathCache } from './environment.ts'
import { getEmbeddedNodeRuntimeInfoSync } from './packagedRuntime.ts'
import { isCurrentNodeManagedByNvmSync } from './currentNode.ts'
import { nodeVersionMeetsRequirement, parseNodeVersion, type NodeVersion } from '../config/versions.ts'

const SMALLEST_ARCHIVE_BYTES = 1024 * 1024
const RESTART_HINT = 'Node.js 安装完成 ✓  请关闭并重新打开本应用后点击「重新检测」。'
const NO_GIT = 'nvm_requires_git'

const inHome = (...parts: string[]) => path.join(machine().homeDir, ...parts)

// ── Running the tools ──────────────────────────────────────────────────────

type ToolOptions = { env?: Record<string, string>; timeoutMs?: number; log?: Partial<Record<LogStream, LogStream>> }

/** Runs a system tool from the user's home with the host's own environment. A program that cannot start ends with no code. */
function runTool(
  command: string,
  args: string[],
  { env = {}, timeoutMs = 0, log = {} }: ToolOptions = {},
): Promise<{ code: number | null; stdout: string }> {
  return new Promise((resolve) => {
    const { spawn, homeDir, env: own } = machine()
    const child = spawn(command, args, {
      cwd: homeDir,
      env: { ...own, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      ...(timeoutMs && { timeout: timeoutMs }),
    })
    const chunks: Buffer[] = []
    child.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk)
    })
    for (const stream of ['stdout', 'stderr'] as const) {
      const shownAs = log[stream]
      if (shownAs) child[stream].on('data', (chunk: Buffer) => logOutput(shownAs, chunk.toString('utf8')))
      else child[stream].resume()
    }
    child.on('error', () => resolve({ code: null, stdout: '' }))
    child.on('close', (code) => resolve({ code, stdout: Buffer.concat(chunks).toString('utf8') }))
  })
}

const fetchText = async (address: string): Promise<string> => {
  const { code, stdout } = await runTool('curl', ['-fsSL', '--connect-timeout', '10', '--max-time', '30', address], {
    timeoutMs: 35_000,
  })
  if (code !== 0) throw new Error(`curl exit ${code}`)
  return stdout
}

// ── Shell profiles ─────────────────────────────────────────────────────────

/** What new shells need to know goes to the end of each profile that does not say it yet. */
function appendToProfiles(block: string, isKnown: (profile: string) => boolean, logText: string): void {
  for (const name of ['.zprofile', '.zshrc', '.bash_profile', '.bashrc']) {
    const file = inHome(name)
    try {
      if (isKnown(fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : '')) continue
      fs.appendFileSync(file, block)
      logLine(`${logText}${file}`)
    } catch {
      // The other profiles may be writable.
    }
  }
}

/** Inside double quotes a shell still reads these. */
const shellText = (text: string) => text.replace(/[\\"$`]/g, '\\$&')

const writeNodePathBlock = (binFolder: string, { npmRegistry }: NodeInstallSources) =>
  appendToProfiles(
    `\n# Node.js (added by DiriDuzu 启动器)\nexport PATH="${shellText(binFolder)}:$PATH"\nexport NPM_CONFIG_REGISTRY="${npmRegistry}"\n`,
    (profile) => profile.includes(binFolder),
    '已写入 Node PATH → ',
  )

function writeVersionManagerBlock({ mirrors }: NodeInstallSources): void {
  if (!fs.existsSync(inHome('.nvm', 'nvm.sh'))) return
  appendToProfiles(
    `\n# NVM (added by DiriDuzu 启动器)\nexport NVM_DIR="${shellText(inHome('.nvm'))}"\n[ -s "$NVM_DIR/nvm.sh" ] && \\. "$NVM_DIR/nvm.sh"\nexport NVM_NODEJS_ORG_MIRROR="${mirrors[0]}/"\n`,
    (profile) => profile.includes('NVM_DIR') && profile.includes('nvm.sh'),
    '已写入 NVM 环境变量: ',
  )
}

/** A release without mirrors of its own says so, in place of blaming the user's network. */
function requireMirrors({ mirrors }: NodeInstallSources): void {
  if (!mirrors.every(isAddressSet)) throw new Error('此版本的客户端没有配置 Node.js 下载源')
}

async function setNpmRegistry({ npmRegistry }: NodeInstallSources): Promise<void> {
  // A registry that does not exist would break the user's own package manager.
  if (!isAddressSet(npmRegistry)) return
  try {
    await runCommandNoSudo('npm', ['config', 'set', 'registry', npmRegistry])
    logLine(`已设置 npm 国内镜像: ${npmRegistry}`)
  } catch (error) {
    logLine(`设置 npm 镜像失败（可忽略）: ${messageOf(error)}`, 'stderr')
  }
}

// ── Direct download ────────────────────────────────────────────────────────

/** The newest release with long-term support of the required line, else the newest of all. */
export function chooseNodeRelease(index: unknown): string {
  const releases = recordsOf(index)
  const chosen = releases.find((release) => release.lts && textOf(release.version).startsWith('v22.')) ?? releases[0]
  const version = textOf(chosen?.version)
  return /^v\d+\.\d+\.\d+$/.test(version) ? version : ''
}

async function findLatestRelease(mirrors: string[]): Promise<string> {
  logLine('正在从国内镜像获取最新 Node.js 版本...')
  for (const base of mirrors) {
    const address = `${base}/index.json`
    try {
      const version = chooseNodeRelease(JSON.parse(await fetchText(address)))
      if (version === '') continue
      logLine(`最新版本: ${version}`)
      return version
    } catch {
      logLine(`  获取版本失败（${address}），尝试下一镜像...`, 'stderr')
    }
  }
  throw new Error('无法获取 Node.js 版本号，请检查网络连接')
}

/** The archive's digest, as somebody else than its mirror publishes it. */
async function findDigest(
  sources: NodeInstallSources,
  mirror: string,
  version: string,
  archive: string,
): Promise<string> {
  for (const base of [sources.digests, ...sources.mirrors].filter((other) => other !== mirror)) {
    const list = await fetchText(`${base}/${version}/SHASUMS256.txt`).catch(() => '')
    const digest = list
      .split('\n')
      .map((line) => line.trim().split(/\s+/))
      .find(([, name]) => name === archive)?.[0]
    if (digest && /^[0-9a-f]{64}$/i.test(digest)) return digest.toLowerCase()
  }
  return ''
}

async function hashFile(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of fs.createReadStream(file)) hash.update(chunk as Buffer)
  return hash.digest('hex')
}

async function downloadArchive(sources: NodeInstallSources, version: string, archive: string): Promise<string> {
  // A folder of this run's own: another user of the machine could put a file under a known name.
  const folder = await fs.promises.mkdtemp(path.join(machine().tmpDir, 'quelvar-node-'))
  const file = path.join(folder, archive)
  logLine(`下载 ${archive}（约 40 MB）...`)
  for (const base of sources.mirrors) {
    const address = `${base}/${version}/${archive}`
    logLine(`  来源: ${address}`)
    const { code } = await runTool(
      'curl',
      ['-fL', '--retry', '2', '--connect-timeout', '20', '--max-time', '300', '--progress-bar', '-o', file, address],
      { log: { stdout: 'stdout', stderr: 'stdout' } },
    )
    const isWhole = code === 0 && (fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0) > SMALLEST_ARCHIVE_BYTES
    if (isWhole && (await hashFile(file)) === (await findDigest(sources, base, version, archive))) {
      logLine('\n下载完成 ✓')
      return file
    }
    fs.rmSync(file, { force: true })
    logLine('  下载失败，切换备用镜像...', 'stderr')
  }
  fs.rmSync(folder, { recursive: true, force: true })
  throw new Error('所有国内镜像均下载失败，请检查网络连接后重试')
}

async function installDirectly(sources: NodeInstallSources): Promise<string> {
  if (isWindows()) throw new Error('此系统请使用内置 runtime')
  requireMirrors(sources)
  const version = await findLatestRelease(sources.mirrors)
  const { platform, arch } = machine()
  const file = await downloadArchive(
    sources,
    version,
    `node-${version}-${platform === 'darwin' ? 'darwin' : 'linux'}-${arch === 'arm64' ? 'arm64' : 'x64'}.tar.gz`,
  )
  const folder = inHome('.local', 'node')
  try {
    logLine('正在解压...')
    ensureDirSync(folder)
    const { code } = await runTool('tar', ['-xzf', file, '-C', folder, '--strip-components=1'], {
      log: { stderr: 'stderr' },
    })
    if (code !== 0) throw new Error(`tar 解压失败 exit ${code}`)
  } finally {
    fs.rmSync(path.dirname(file), { recursive: true, force: true })
  }
  logLine(`Node.js 已安装到 ${folder}`)
  const binFolder = path.join(folder, 'bin')
  writeNodePathBlock(binFolder, sources)
  await invalidatePathCache()
  return binFolder
}

// ── The version manager ────────────────────────────────────────────────────

const versionManagerFolder = () => machine().env.NVM_DIR || inHome('.nvm')
const hasVersionManager = () => fs.existsSync(path.join(versionManagerFolder(), 'nvm.sh'))
const hasUsableGit = () =>
  (isMac()
    ? ['/Library/Developer/CommandLineTools/usr/bin/git', '/opt/homebrew/bin/git', '/usr/local/bin/git']
    : ['/usr/bin/git', '/usr/local/bin/git']
  ).some((file) => fs.existsSync(file))

/** Fetches one known release. Another commit than the expected one is deleted before anything of it runs. */
export async function cloneVersionManager({
  versionManager: { source, tag, commit },
}: NodeInstallSources): Promise<void> {
  const folder = inHome('.nvm')
  if (fs.existsSync(path.join(folder, 'nvm.sh'))) return
  if (commit === '') throw new Error(`没有 NVM ${tag} 的校验值，不会下载`)
  logLine(`[NVM] git clone ${source}`)
  const log = { stdout: 'stdout', stderr: 'stderr' } as const
  const { code } = await runTool('git', ['clone', '--depth=1', '--branch', tag, '--', source, folder], { log })
  if (code !== 0 || !fs.existsSync(path.join(folder, 'nvm.sh'))) throw new Error(`git clone 失败（exit ${code}）`)
  const { stdout } = await runTool('git', ['-C', folder, 'rev-parse', 'HEAD'])
  if (stdout.trim() !== commit) {
    fs.rmSync(folder, { recursive: true, force: true })
    throw new Error(`NVM ${tag} 校验失败，已删除下载的文件`)
  }
  logLine('NVM clone 成功 ✓')
}

async function installThroughVersionManager(sources: NodeInstallSources): Promise<void> {
  requireMirrors(sources)
  if (!hasVersionManager()) {
    if (!hasUsableGit()) throw new Error(NO_GIT)
    logLine('正在从 Gitee 克隆 NVM...')
    await cloneVersionManager(sources)
    writeVersionManagerBlock(sources)
    logLine('NVM 安装完成 ✓')
  }
  logLine('使用 NVM + 国内 Node 镜像安装最新版...')
  const { code } = await runTool(
    'sh',
    ['-c', '[ -s "$NVM_DIR/nvm.sh" ] && . "$NVM_DIR/nvm.sh" && nvm install node && nvm alias default node'],
    {
      env: {
        NVM_DIR: hasVersionManager() ? versionManagerFolder() : inHome('.nvm'),
        HOME: machine().homeDir,
        NVM_NODEJS_ORG_MIRROR: `${sources.mirrors[0]}/`,
      },
      log: { stdout: 'stdout', stderr: 'stderr' },
    },
  )
  if (code !== 0) throw new Error(`Exit ${code}`)
  writeVersionManagerBlock(sources)
  await invalidatePathCache()
  await setNpmRegistry(sources)
}

// ── The request ────────────────────────────────────────────────────────────

const readInstalledNode = (): Promise<NodeVersion | null> =>
  runCommandNoSudo('node', ['-v']).then(
    ({ stdout }) => parseNodeVersion(stdout),
    () => null,
  )

/** Sees to it that there is a script runtime of the required version; the client's own is nearly always enough. */
export async function installScriptRuntime(
  sources: NodeInstallSources,
  embedded = getEmbeddedNodeRuntimeInfoSync(),
): Promise<NodeInstallAnswer> {
  logLine('\n--- 自动安装/升级 Node.js ---')
  if (embedded && nodeVersionMeetsRequirement(embedded.version)) {
    logLine(`当前应用内置 Node.js ${embedded.raw}，已满足 22.16+ 要求，无需额外安装。`)
    return { success: true, method: 'embedded-runtime', node: embedded.version }
  }
  const node = await readInstalledNode()
  if (node && nodeVersionMeetsRequirement(node)) {
    logLine(`Node.js v${node.major}.${node.minor} 已满足 22.16+ 要求，配置 npm 国内镜像...`)
    await setNpmRegistry(sources)
    return { success: true, method: 'existing', node }
  }
  logLine(node ? `当前 Node v${node.major}.${node.minor} 低于 22.16，需要升级。` : '未检测到 Node.js，开始安装...')

  const labels = ['[方案一]', '[方案二]', '[方案三]']
  if (isMac() && node && hasVersionManager() && isCurrentNodeManagedByNvmSync()) {
    logLine(`\n${labels.shift()} 检测到当前 Node 由 NVM 管理，优先通过 NVM 升级...`)
    try {
      await installThroughVersionManager(sources)
      logLine(RESTART_HINT)
      return { success: true, method: 'nvm' }
    } catch (error) {
      logLine(`NVM 优先升级失败（${messageOf(error)}），尝试直接安装...`, 'stderr')
    }
  }
  logLine(`\n${labels.shift()} 直接从国内镜像下载安装包（无需 NVM/brew）...`)
  try {
    await installDirectly(sources)
    await setNpmRegistry(sources)
    logLine('Node.js 安装完成 ✓\n环境变量已写入 shell 配置文件。\n请关闭并重新打开本应用后点击「重新检测」使配置生效。')
    return { success: true, method: 'direct' }
  } catch (error) {
    logLine(`直接安装失败（${messageOf(error)}），尝试备用方案...`, 'stderr')
  }
  if (!isMac()) {
    logLine('所有安装方案均失败，请手动安装 Node.js 22.16+ 后重试。', 'stderr')
    return { success: false, error: 'all_methods_failed' }
  }
  logLine(`\n${labels.shift()} NVM 兜底（git clone Gitee 镜像）...`)
  try {
    await installThroughVersionManager(sources)
    logLine(RESTART_HINT)
    return { success: true, method: 'nvm' }
  } catch (failure) {
    const error = messageOf(failure)
    if (error === NO_GIT) {
      logLine(
        '\n安装失败：无法连接到国内镜像服务器。\n请检查网络连接后点击「已安装，重新检测」或「自动安装 Node.js」重试。',
        'stderr',
      )
      return { success: false, error: 'network_error_no_git' }
    }
    logLine(`NVM 方案也失败: ${error}`, 'stderr')
    return { success: false, error }
  }
}

export const installNode = singleFlight(() => installScriptRuntime(NODE_INSTALL_SOURCES))
