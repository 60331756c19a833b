import fs from 'node:fs'
import path from 'node:path'
import { OFFICIAL_PRESET_AGENTS } from '#shared/officialAgents.ts'
import { firstTextOf, textOf } from '../config/values.ts'
import { ensureDirSync, resolveBundledResourcePath } from '../core/clientHome.ts'
import { downloadFile } from '../core/download.ts'
import { logLine } from '../core/launcherLog.ts'
import { sanitizeAgentPackageIdSegment } from '../config/workspaceConfig.ts'

const PRESET_AGENT_PACKAGE_RESOURCE_DIR = 'presetAgents'

/** The ready-made agents that ship with the client. Only these files are ever taken from its resources. */
const BUNDLED_PRESET_AGENT_PACKAGE_FILES: Readonly<Record<string, string>> = Object.fromEntries(
  OFFICIAL_PRESET_AGENTS.map(({ agentId, packageFile }) => [agentId, packageFile]),
)

function resolvePresetPackageFileNameFromUrl(packageUrl: unknown): string {
  const address = textOf(packageUrl)
  if (address === '') return ''
  try {
    const { pathname } = new URL(address.startsWith('//') ? `https:${address}` : address)
    return (decodeURIComponent(pathname).split('/').at(-1) ?? '').trim()
  } catch {
    return (address.split(/[?#]/, 1)[0]!.split('/').at(-1) ?? '').trim()
  }
}

type PresetSource = { agentId?: unknown; presetAgentId?: unknown; packageUrl?: unknown }

/** The packaged file of a preset; empty when the client brings none. */
function resolveBundledPresetAgentPackagePath({ agentId, presetAgentId, packageUrl }: PresetSource): string {
  const id = sanitizeAgentPackageIdSegment(firstTextOf(agentId, presetAgentId))
  const known = Object.values(BUNDLED_PRESET_AGENT_PACKAGE_FILES)
  const wanted = [
    Object.hasOwn(BUNDLED_PRESET_AGENT_PACKAGE_FILES, id) ? BUNDLED_PRESET_AGENT_PACKAGE_FILES[id]! : '',
    resolvePresetPackageFileNameFromUrl(packageUrl),
  ]
  return (
    wanted
      .filter((name) => known.includes(name))
      .map((name) => resolveBundledResourcePath(PRESET_AGENT_PACKAGE_RESOURCE_DIR, name))
      .find((file) => fs.statSync(file, { throwIfNoEntry: false })?.isFile()) ?? ''
  )
}

type PresetArchive = { source: 'bundled' | 'remote'; filePath: string; bundledPath: string }

/** Puts a preset's package in place: the one that ships with the client, or else a download. */
export async function prepareOfficialPresetPackageArchive(
  options: PresetSource & { targetPath?: unknown },
): Promise<PresetArchive> {
  const address = textOf(options.packageUrl)
  const targetPath = textOf(options.targetPath)
  if (address === '') throw new Error('缺少官方预设安装包地址')
  if (targetPath === '') throw new Error('缺少官方预设安装包目标路径')
  const bundledPath = resolveBundledPresetAgentPackagePath(options)
  ensureDirSync(path.dirname(targetPath))
  if (bundledPath !== '') {
    await fs.promises.copyFile(bundledPath, targetPath)
    logLine(`使用内置官方助手安装包：${path.basename(bundledPath)}`)
    return { source: 'bundled', filePath: targetPath, bundledPath }
  }
  logLine(`未命中内置官方助手安装包，回退远程下载：${address}`)
  const { filePath } = await downloadFile(address, targetPath)
  return { source: 'remote', filePath, bundledPath: '' }
}
