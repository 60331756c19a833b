/**
 * What this folder takes from modules that are still being built. Each line becomes an import of that module as soon
 * as it is there; until then it answers as on a machine where that part was never set up.
 */
export type Neighbours = {
  // host/cron: the scheduler's edits of the installed gateway
  installCronRuntimeGuards(packageRoot: string): { changed: boolean; files: string[] }
  // host/channels
  migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log: boolean }): unknown
  /** Empties the tables of running Feishu and Weixin bindings. */
  forgetChannelBindingSessions(): void
}

export const neighbours: Neighbours = {
  installCronRuntimeGuards: () => ({ changed: false, files: [] }),
  migrateWeixinChannelAccountRuntimeConfigIfNeeded: () => undefined,
  forgetChannelBindingSessions: () => {},
}
