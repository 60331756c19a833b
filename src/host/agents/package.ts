import fs from 'node:fs'
import path from 'node:path'
import type { PackageExportRequest, PackageExportResult } from '#bridge/agents.ts'
import { readEnvKeyMap } from '../config/envFile.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { textOf } from '../config/values.ts'
import { readRuntimeAuthPayload } from '../core/homeAuth.ts'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { uploadLocalFileToOss } from '../core/objectStorage.ts'
import { knownSecrets } from '../core/redact.ts'
import { runApart } from '../core/apart.ts'
import { resolveBundledDiriDuzuRuntimeDescriptorSync } from '../runtime/packagedRuntime.ts'
import { buildAgentPackageManifest, PACKAGE_THREAD, type ManifestOptions, type PackagedAgent } from './packageFormat.ts'
import type { PackJob } from './packageThread.ts'
import { loadAgents } from './registry.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'

const AGENT_MARKET_PACKAGE_MAX_SIZE_MB = 500
const AGENT_MARKET_PACKAGE_MAX_SIZE = AGENT_MARKET_PACKAGE_MAX_SIZE_MB * 1024 * 1024
const UPLOAD_TIMEOUT_MS = 120_000

const formatFileSizeInMb = (bytes: number): string =>
  `${(Number.isFinite(bytes) && bytes > 0 ? bytes / 1024 ** 2 : 0).toFixed(2)}MB`

/** Packs an agent for other people's machines: without what it produced, and without the account's key. */
export async function createAgentPackageArchive(
  agent: PackagedAgent,
  outputPath: string,
  options: ManifestOptions = {},
): Promise<{ agentId: string; zipPath: string }> {
  const agentId = textOf(agent.id)
  const workspace = textOf(agent.workspace)
  const zipPath = textOf(outputPath)
  if (agentId === '') throw new Error('智能体标识不能为空')
  if (workspace === '') throw new Error(`智能体 ${agentId} 的工作区不可用`)
  if (zipPath === '') throw new Error('智能体安装包输出路径不能为空')

  const staging = path.join(path.dirname(zipPath), `${fileNameOf(agentId)}.package`)
  const manifest = buildAgentPackageManifest(agent, options)
  const packer = resolveBundledDiriDuzuRuntimeDescriptorSync()?.extractorPath ?? ''
  const job: PackJob = { kind: 'pack', workspace, staging, zipPath, manifest, secrets: listSecrets(), packer }
  for (const note of await runApart<string[]>(PACKAGE_THREAD, job))
    appendLauncherLogFile('stderr', `[agent-package] ${note}\n`)
  return { agentId, zipPath }
}

/** Shorter than any key or token: a password that is also a word would be found everywhere. */
const SHORTEST_KEY = 16

/** Keys and tokens that this client knows. Whoever reads them from their files names them as secrets. */
function listSecrets(): string[] {
  readRuntimeAuthPayload()
  loadDiriDuzuRuntimeConfig()
  readEnvKeyMap()
  return knownSecrets().filter((secret) => secret.length >= SHORTEST_KEY)
}

/** Ids come from a file that people edit: one with a separator must not name another folder. */
const fileNameOf = (agentId: string) => agentId.replace(/[/\\:]/g, '-')

/** Packs an agent and uploads it, so that it can be published. */
export async function exportAgentPackageToOss(request: PackageExportRequest): Promise<PackageExportResult> {
  const agentId = textOf(request.agentId)
  if (agentId === '') throw new Error('智能体标识不能为空')
  const agent = (await loadAgents(true)).find(({ id }) => id === agentId)
  if (!agent) throw new Error(`未找到智能体：${agentId}`)
  return withTemporaryFolder('quelvar-agent-export-', async (folder) => {
    const { zipPath } = await createAgentPackageArchive(
      agent,
      path.join(folder, `${fileNameOf(agentId)}.package.zip`),
      request,
    )
    const { size } = await fs.promises.stat(zipPath)
    if (size > AGENT_MARKET_PACKAGE_MAX_SIZE) {
      throw new Error(
        `智能体压缩包大小不能超过 ${AGENT_MARKET_PACKAGE_MAX_SIZE_MB}MB，当前为 ${formatFileSizeInMb(size)}，请精简后再发布`,
      )
    }
    const uploaded = await uploadLocalFileToOss(zipPath, {
      apiBaseUrl: textOf(request.apiBaseUrl),
      token: textOf(request.token),
      fileStem: `${agentId}-package`,
      timeoutMs: UPLOAD_TIMEOUT_MS,
    })
    return { agentId, packageUrl: uploaded.url, packageKey: uploaded.key, packageSizeBytes: size }
  })
}
