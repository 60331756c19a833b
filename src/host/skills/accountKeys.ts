import fs from 'node:fs'
import path from 'node:path'
import { createTurns } from '#shared/async.ts'
import { findFiles, isSkillEnvFile, patchEnvFile } from '../agents/skillEnv.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { readSection, recordsOf, textsOf } from '../config/values.ts'
import { clientPaths, preferQuelAgentHomePath } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import {
  fingerprintOf,
  readRuntimeAuthPayload,
  resolveRuntimeApiKey,
  writeRuntimeAuthPayload,
} from '../core/homeAuth.ts'
import { logLine } from '../core/launcherLog.ts'
import { isPathInsideOrEqual } from '../core/paths.ts'
import { listManagedSkillDirs } from './skillMaintenance.ts'

/** Installed skills hold the account's model key. Once that account has left, they must not go on spending its points. */

/** The global skills and those of every agent, also of one that the configuration does not list right now. */
function listSkillFolders(): string[] {
  const { SKILLS_DIR, WORKSPACES_DIR, DEFAULT_MAIN_WORKSPACE } = clientPaths()
  const configured = recordsOf(readSection(loadDiriDuzuRuntimeConfig(), 'agents').list).map(({ workspace }) =>
    preferQuelAgentHomePath(workspace),
  )
  const workspaces = [
    DEFAULT_MAIN_WORKSPACE,
    ...configured,
    ...listManagedSkillDirs(WORKSPACES_DIR).map((name) => path.join(WORKSPACES_DIR, name)),
  ]
  const roots = [
    SKILLS_DIR,
    ...workspaces.filter((workspace) => workspace !== '').map((workspace) => path.join(workspace, 'skills')),
  ]
  return [...new Set(roots.map((root) => path.resolve(root)))].flatMap((root) =>
    listManagedSkillDirs(root).map((name) => path.join(root, name)),
  )
}

type Attempt = <Result>(place: string, run: () => Promise<Result>) => Promise<Result | undefined>

/** One skill that cannot be read or written keeps none of the others from its key. */
function createAttempts() {
  let failures = 0
  const attempt: Attempt = async (place, run) => {
    try {
      return await run()
    } catch (error) {
      // Settings that are no JSON give no skill a key, and a skill can be removed meanwhile.
      if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      failures++
      logLine(`技能的 API_KEY 未能更新: ${place} (${messageOf(error, 'unknown')})`, 'stderr')
      return undefined
    }
  }
  return { attempt, hasFailed: () => failures > 0 }
}

/** Settings that hold such a key, by their real paths. A link that leads out of the skill is none of its settings. */
async function findHolders(isWanted: (held: unknown) => boolean, attempt: Attempt): Promise<string[]> {
  const holders = new Set<string>()
  for (const folder of listSkillFolders())
    await attempt(folder, async () => {
      const home = await fs.promises.realpath(folder)
      for await (const found of findFiles(folder, isSkillEnvFile))
        await attempt(found, async () => {
          const file = await fs.promises.realpath(found)
          if (isPathInsideOrEqual(home, file))
            patchEnvFile(file, (held) => {
              if (isWanted(held)) holders.add(file)
              return held
            })
        })
    })
  return [...holders]
}

async function renew(): Promise<void> {
  const auth = readRuntimeAuthPayload()
  const [former, keyless] = [textsOf(auth.formerKeys), textsOf(auth.keylessSkills)]
  const key = resolveRuntimeApiKey()
  if (former.length === 0 && (key === '' || keyless.length === 0)) return
  const { attempt, hasFailed } = createAttempts()
  const isFormer = (held: unknown) => typeof held === 'string' && former.includes(fingerprintOf(held))
  const holders = former.length === 0 ? [] : await findHolders(isFormer, attempt)
  const waiting = [...new Set([...keyless, ...holders])]
  // Noted before any of them is emptied: nothing in an empty one tells that it had the account's key.
  if (key === '') writeRuntimeAuthPayload({ keylessSkills: waiting })
  for (const file of waiting)
    await attempt(file, async () => {
      if ((await fs.promises.realpath(file)) !== file) return
      patchEnvFile(file, (held) => (isFormer(held) || (held === '' && keyless.includes(file)) ? key : held))
    })
  // What failed is tried again when the account is next told. Keys that left meanwhile have a turn of their own.
  if (hasFailed()) return
  const rest = textsOf(readRuntimeAuthPayload().formerKeys).filter((mark) => !former.includes(mark))
  writeRuntimeAuthPayload({
    formerKeys: rest.length > 0 ? rest : undefined,
    ...(key !== '' && { keylessSkills: undefined }),
  })
}

const turns = createTurns()

export const renewSkillKeys = (): Promise<void> =>
  turns('keys', renew).catch((error: unknown) => {
    logLine(`技能的 API_KEY 未能更新: ${messageOf(error, 'unknown')}`, 'stderr')
  })
