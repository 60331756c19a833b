import type { runtimeChannels } from '#bridge/runtime.ts'
import type { Handlers } from '#bridge/table.ts'
import { detectEnv, readDiriDuzuVersion } from './detectEnv.ts'
import { installDiriDuzu } from './runtimeInstall.ts'

/** The rest of the slice follows with the migration, the recommended skills and the clean-ups. */
export const runtimeHandlers = {
  detectEnv: () => detectEnv(),
  diriDuzuVersion: () => readDiriDuzuVersion(),
  installDiriDuzu: () => installDiriDuzu(),
} satisfies Partial<Handlers<typeof runtimeChannels>>
