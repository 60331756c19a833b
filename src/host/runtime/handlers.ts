import type { runtimeChannels } from '#bridge/runtime.ts'
import type { Handlers } from '#bridge/table.ts'
import { messageOf } from '../core/failures.ts'
import {
  ensureQuelvarHomeMigrationFromLegacyDiriDuzu,
  inspectQuelvarHomeMigrationStatus,
} from './legacyHomeMigration.ts'
import { installNode } from './legacyNodeInstall.ts'
import { scheduleMemoryIndexBootstrap } from './memoryIndex.ts'
import { cleanupLegacyDiriDuzuAgentsOnce } from './oneTimeCleanups.ts'
import { installDiriDuzu } from './runtimeInstall.ts'
import { answerClientStaticConfig } from './staticConfig.ts'

export const runtimeHandlers: Handlers<
  Omit<typeof runtimeChannels, 'detectEnv' | 'diriDuzuVersion' | 'syncRecommendedSkills'>
> = {
  legacyQuelvarHomeMigrationStatus: () => inspectQuelvarHomeMigrationStatus(),
  migrateLegacyQuelvarHome: () => ensureQuelvarHomeMigrationFromLegacyDiriDuzu(),
  cleanupLegacyDiriDuzuAgentsOnce: () => cleanupLegacyDiriDuzuAgentsOnce(),
  getClientStaticConfig: () => answerClientStaticConfig(),
  installNode: () => installNode(),
  installDiriDuzu: () => installDiriDuzu(),
  memoryIndexBootstrap(options) {
    try {
      return scheduleMemoryIndexBootstrap(options ?? {})
    } catch (error) {
      return { success: false, error: messageOf(error), scheduled: false }
    }
  },
}
