import fs from 'node:fs'
import os from 'node:os'
import {
  clientPaths,
  ensureDirSync,
  ensureDiriDuzuHome,
  hasDirectoryWriteAccess,
  isPermissionDeniedError,
} from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { isWindows } from '../core/machine.ts'
import { isRealPathInside, isSafeChildPath } from '../core/paths.ts'
import { runCommand } from './commands.ts'
import { removeUpgradeResetEntriesInDirectory } from './oneTimeCleanups.ts'
import { requestSudoPassword } from './sudoPassword.ts'

export type WritableRepair = { changed: boolean }

const ownerOfThisProcess = () => {
  const { uid, gid, username } = os.userInfo()
  return uid >= 0 && gid >= 0 ? `${uid}:${gid}` : username
}

const isUsableFolder = (folder: string) => fs.existsSync(folder) && hasDirectoryWriteAccess(folder)

/** Makes a folder of the client home writable again, which a command run as root may have taken over. */
export async function ensureDiriDuzuManagedDirectoryWritable(
  folder: string,
  label = 'DiriDuzu 插件目录',
): Promise<WritableRepair> {
  ensureDiriDuzuHome()
  const { DIRIDUZU_HOME } = clientPaths()
  if (!isSafeChildPath(DIRIDUZU_HOME, folder)) throw new Error(`${label}路径异常：${folder}`)
  try {
    ensureDirSync(folder)
  } catch (error) {
    if (isWindows() || !isPermissionDeniedError(error)) throw error
  }
  if (isUsableFolder(folder)) return { changed: false }
  if (isWindows()) throw new Error(`${label}不可写：${folder}`)
  // The repair changes owners as root, so a link must not lead it out of the home.
  if (!isRealPathInside(DIRIDUZU_HOME, folder)) throw new Error(`${label}路径异常：${folder}`)

  const password = await requestSudoPassword(`修复 ${label}权限需要管理员权限`)
  logLine(`正在修复 ${label}权限：${folder}`)
  await runCommand('sudo', ['mkdir', '-p', folder], { password, timeoutMs: 30_000 })
  await runCommand('sudo', ['chown', '-R', ownerOfThisProcess(), folder], { password, timeoutMs: 60_000 })
  await runCommand('sudo', ['chmod', '-R', 'u+rwX', folder], { password, timeoutMs: 60_000 })
  if (!isUsableFolder(folder)) throw new Error(`${label}权限修复后仍不可写：${folder}`)
  logLine(`${label}权限已修复。`)
  return { changed: true }
}

/** Before a messaging plugin is installed: both plugin folders writable, and free of what older plugins left. */
export async function ensureDiriDuzuPluginStorageWritable() {
  const { DIRIDUZU_EXTENSIONS_DIR, DIRIDUZU_PLUGINS_DIR } = clientPaths()
  const extensions = await ensureDiriDuzuManagedDirectoryWritable(DIRIDUZU_EXTENSIONS_DIR, 'DiriDuzu extensions 目录')
  const plugins = await ensureDiriDuzuManagedDirectoryWritable(DIRIDUZU_PLUGINS_DIR, 'DiriDuzu plugins 目录')
  for (const folder of [DIRIDUZU_EXTENSIONS_DIR, DIRIDUZU_PLUGINS_DIR]) removeUpgradeResetEntriesInDirectory(folder)
  return { changed: extensions.changed || plugins.changed, extensions, plugins }
}
