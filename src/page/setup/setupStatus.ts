import type { EnvironmentReport } from '#bridge/runtime.ts'

/** What the host says of this machine; every field can be missing while it looks. */
export type SetupStatus = Partial<EnvironmentReport>
