export type PluginHydration = { available: boolean; hydrated?: boolean; activationConfigChanged?: boolean }
export type PluginRegistryCheck = { success: boolean; refreshed?: boolean; missingPluginIds?: string[]; error?: string }

type Steps = {
  // host/channels: the Feishu and Weixin plugins that come with the client, and the accounts bound through them
  hydrateBundledDiriDuzuMessagingPlugins(options: { reason: string; refreshRegistry: boolean }): Promise<PluginHydration>
  ensureBundledMessagingPluginActivationConfig(): { changed: boolean }
  refreshDiriDuzuPluginRegistry(reason: string): Promise<boolean>
  ensureDiriDuzuPluginRegistryReady(pluginIds: string[], reason: string): Promise<PluginRegistryCheck>
  migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log: boolean }): unknown
  /** Whether a Feishu or Weixin account is being bound by QR code right now. */
  hasActiveMessagingChannelBindingSession(): boolean
  forgetChannelBindingSessions(): void
  migrateBundledFeishuPluginConfigIfNeeded(): boolean
  removeFeishuChannelStateForAgent(agentId: string): Promise<unknown>
  // host/cron: the scheduler's edits of the installed gateway
  installCronRuntimeGuards(packageRoot: string): { changed: boolean; files: string[] }
  // host/chat: what the host keeps of an agent's chat, or of all agents'
  invalidateAgentChatCache(agentId?: string): void
}

/**
 * Steps that flows of the host take from parts of the client that are not there yet. Each answers as on a machine where
 * that part was never used. When the part comes, whoever takes the step imports it, and its line here goes.
 */
export const unbuiltSteps: Steps = {
  hydrateBundledDiriDuzuMessagingPlugins: async () => ({ available: false }),
  ensureBundledMessagingPluginActivationConfig: () => ({ changed: false }),
  refreshDiriDuzuPluginRegistry: async () => true,
  ensureDiriDuzuPluginRegistryReady: async () => ({ success: true }),
  migrateWeixinChannelAccountRuntimeConfigIfNeeded: () => undefined,
  hasActiveMessagingChannelBindingSession: () => false,
  forgetChannelBindingSessions: () => {},
  migrateBundledFeishuPluginConfigIfNeeded: () => false,
  removeFeishuChannelStateForAgent: async () => undefined,
  installCronRuntimeGuards: () => ({ changed: false, files: [] }),
  invalidateAgentChatCache: () => {},
}
