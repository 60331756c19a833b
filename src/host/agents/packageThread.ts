import fs from 'node:fs'
import path from 'node:path'
import { workApart } from '../core/apart.ts'
import { createZip } from '../core/archive.ts'
import { messageOf } from '../core/failures.ts'
import { zipWith7Zip } from '../runtime/sevenZip.ts'
import { copyAgentWorkspaceForPackage, refuseSecretsInCopy } from './packageCopy.ts'
import {
  AGENT_PACKAGE_MANIFEST_FILE,
  extractWorkspaceEntriesFromZip,
  readAgentPackageManifestFromZip,
  type AgentPackageManifest,
} from './packageFormat.ts'

/**
 * Runs apart: an agent may have tens of thousands of files, and handling so many costs the host
 * pauses that people feel, its own and those for tidying up its memory.
 */
export type PackJob = {
  kind: 'pack'
  workspace: string
  staging: string
  zipPath: string
  manifest: AgentPackageManifest
  secrets: string[]
  /** Where 7-Zip lies; empty where there is none. */
  packer: string
}
export type UnpackJob = { kind: 'unpack'; zipPath: string; workspace: string }

/** A copy is packed, since a file that changes meanwhile would break the archive. Answers what the log should tell. */
async function pack({ workspace, staging, zipPath, manifest, secrets, packer }: PackJob): Promise<string[]> {
  const failures = await copyAgentWorkspaceForPackage(workspace, path.join(staging, 'workspace'))
  const notes = failures.map((failure) => `left out ${failure.path}: ${failure.error}`)
  refuseSecretsInCopy(path.join(staging, 'workspace'), secrets)
  await fs.promises.writeFile(path.join(staging, AGENT_PACKAGE_MANIFEST_FILE), `${JSON.stringify(manifest, null, 2)}\n`)
  // The library takes three times as long, and packs on any machine.
  const refusal =
    packer === ''
      ? 'none here'
      : await zipWith7Zip(packer, staging, zipPath).catch((error: unknown) => messageOf(error, 'no reason told'))
  if (refusal === '') return notes
  await createZip(staging, zipPath, undefined, { emptyFolders: false })
  return [...notes, `packed without 7-Zip: ${refusal}`]
}

const unpack = async ({ zipPath, workspace }: UnpackJob): Promise<void> =>
  extractWorkspaceEntriesFromZip(await readAgentPackageManifestFromZip(zipPath), workspace)

workApart((job: PackJob | UnpackJob) => (job.kind === 'pack' ? pack(job) : unpack(job)))
