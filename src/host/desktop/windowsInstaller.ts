import fs from 'node:fs'
import path from 'node:path'
import { messageOf } from '../core/failures.ts'
import { isWindows } from '../core/machine.ts'
import { runCommandSilent } from '../runtime/commands.ts'
import { launchWindowsProcessViaPowerShell, shouldElevateWindowsInstallerLaunch } from '../runtime/elevation.ts'
import { getWindowsPowerShellExecutablePath } from '../runtime/windowsSystem.ts'
import { requireFile } from './localDocuments.ts'
import { resolveExistingOpenableLocalPath } from './localPaths.ts'

/** PowerShell may take ten seconds to start, and a scanner reads the whole package before it may run. */
const START_MS = 60_000
/** Windows waits two minutes for someone's answer and then takes it for a refusal. */
const CONSENT_MS = 120_000

/** The paths travel as variables, so that nothing in a file's name can become a command. The signer's name outlasts its certificates. */
const SAME_SIGNER = `
$ErrorActionPreference = 'Stop'
$package = Get-AuthenticodeSignature -LiteralPath $env:QUELVAR_PACKAGE
$client = Get-AuthenticodeSignature -LiteralPath $env:QUELVAR_CLIENT
$isValid = $package.Status -eq 'Valid' -and $client.Status -eq 'Valid'
if ($isValid -and $package.SignerCertificate.Subject -ceq $client.SignerCertificate.Subject) { 'same-signer' }`

/** Windows itself says whether a program is signed, whole, and by whom. A client without a signature installs nothing. */
async function hasSignatureOfThisClient(program: string, client: string): Promise<boolean> {
  const { stdout } = await runCommandSilent(
    getWindowsPowerShellExecutablePath(),
    ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', SAME_SIGNER],
    {
      timeoutMs: START_MS,
      env: { QUELVAR_PACKAGE: program, QUELVAR_CLIENT: client },
    },
  )
  return stdout.trim() === 'same-signer'
}

function findInstaller(request: unknown): string {
  const { path: installer } = resolveExistingOpenableLocalPath(request)
  requireFile(installer, '更新安装包不存在', '更新安装包路径无效')
  if (path.extname(installer).toLowerCase() !== '.exe') throw new Error('当前更新包不是 Windows 安装程序')
  return installer
}

const DECLINED = /cancell?ed by the user|用户取消|已取消|0x800704c7|1223/i

/** Starts the installer of an update. Closing and replacing this client is its work. */
export async function installDownloadedUpdate(request: string | { filePath: string }) {
  if (!isWindows()) return { success: false, error: '仅 Windows 客户端支持自动更新安装' }
  const client = process.execPath
  const folder = path.dirname(client)
  let installer: string
  try {
    installer = findInstaller(typeof request === 'string' ? request : request?.filePath)
    if (!(await hasSignatureOfThisClient(installer, client)))
      throw new Error('更新安装包的数字签名无效，已停止安装，请重新下载')
  } catch (error) {
    return { success: false, error: messageOf(error, '未找到更新安装包') }
  }
  try {
    const elevated = shouldElevateWindowsInstallerLaunch(folder)
    await launchWindowsProcessViaPowerShell(installer, ['--updated'], {
      cwd: path.dirname(installer),
      elevated,
      timeoutMs: elevated ? START_MS + CONSENT_MS : START_MS,
      ...(fs.existsSync(folder) ? { rest: `/D=${folder}` } : {}),
    })
    const message = elevated
      ? '更新安装程序已启动，请在 UAC 弹窗中授权后继续安装'
      : '更新安装程序已启动，后续进度会在安装窗口中显示'
    return { success: true, launched: true, mode: 'installer-ui', elevated, message }
  } catch (error) {
    const text = messageOf(error, '启动更新安装失败')
    const userDeclinedElevation = DECLINED.test(text)
    return {
      success: false,
      userDeclinedElevation,
      error: userDeclinedElevation ? '已取消管理员授权，无法继续当前目录下的自动升级' : text,
    }
  }
}
