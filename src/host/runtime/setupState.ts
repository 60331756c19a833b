import fs from 'node:fs'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { patientlySync } from '../core/heldFiles.ts'
import { parseOuterJson } from '../core/looseJson.ts'
import { machine } from '../core/machine.ts'
import {
  isPlainObject,
  readJsonFileSafe,
  readJsonForUpdate,
  writeJsonFileWithTrailingNewline,
} from '../core/stateFiles.ts'

type RewriteCounts = { updatedFiles: number; replacements: number; errors: number }

/** Marks of steps that run once for each home, or once for each gateway version. Times are milliseconds since the epoch. */
export type BrimletSetupState = {
  updatedAt?: number
  quelvarHomeMigrationVersion?: number
  quelvarHomeMigratedAt?: number
  quelvarHomeMigratedFrom?: string
  quelvarHomeMigratedTo?: string
  quelvarHomeSkillReferenceRewrite?: RewriteCounts
  quelvarHomeSessionStoreReferenceRewrite?: RewriteCounts
  quelvarHomeWorkspaceInjectionRefresh?: { updatedFiles: number; updatedWorkspaces: number; errors: number }
  quelvarHomeRuntimeSessionCleanup?: { saved: boolean; removedKeys: string[] }
  quelvarHomeRuntimeAgentPathRewrite?: { saved: boolean; replacements: number }
  legacyAgentCleanupDone?: boolean
  legacyAgentCleanupAt?: number
  diriDuzuChannelResetVersion?: string
  diriDuzuChannelResetAt?: number
  diriDuzuChannelResetRemovedPaths?: number
  diriDuzuChannelResetErrors?: string[]
  windowsGatewayForegroundMigrationVersion?: string
  windowsGatewayForegroundMigratedAt?: number
}

export function readBrimletSetupState(): BrimletSetupState {
  const state = readJsonFileSafe(clientPaths().BRIMLET_SETUP_STATE_PATH, {})
  return isPlainObject(state) ? state : {}
}

/**
 * For steps that delete something, once. Only a missing file means that none of them ran: undefined when it cannot be read
 * now, and when nobody can read it any more, it is kept aside and the steps count as done.
 */
export function readCleanupMarks(): BrimletSetupState | undefined {
  const { BRIMLET_SETUP_STATE_PATH: file } = clientPaths()
  let text: string
  try {
    text = patientlySync(() => fs.readFileSync(file, 'utf8'))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? {} : undefined
  }
  const state = parseOuterJson(text)
  return isPlainObject(state)
    ? state
    : writeBrimletSetupState({ legacyAgentCleanupDone: true, diriDuzuChannelResetVersion: DIRIDUZU_TARGET_VERSION })
}

/** Lays the given marks over the stored ones and answers the whole record. */
export function writeBrimletSetupState(marks: BrimletSetupState): BrimletSetupState {
  ensureBrimletHome()
  const { BRIMLET_SETUP_STATE_PATH } = clientPaths()
  const state = {
    ...readJsonForUpdate(BRIMLET_SETUP_STATE_PATH),
    ...(isPlainObject(marks) ? marks : {}),
    updatedAt: machine().now(),
  }
  writeJsonFileWithTrailingNewline(BRIMLET_SETUP_STATE_PATH, state)
  return state
}
