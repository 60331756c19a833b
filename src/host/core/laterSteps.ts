export type PluginHydration = { available: boolean; hydrated?: boolean; activationConfigChanged?: boolean }
export type PluginRegistryCheck = { success: boolean; refreshed?: boolean; missingPluginIds?: string[]; error?: string }

export type LaterSteps = {
  // host/skills: gives installed skills the account's present key in place of one that has left. Nobody waits for it.
  renewSkillKeys(): Promise<void>
  // host/gateway: ends the gateway that still holds the key of an account that has left. Nobody waits for it.
  stopGatewayOfFormerAccount(): Promise<void>
  // host/channels: the Feishu and Weixin plugins that come with the client, and the accounts bound through them
  hydrateBundledDiriDuzuMessagingPlugins(options: {
    reason: string
    refreshRegistry: boolean
  }): Promise<PluginHydration>
  ensureBundledMessagingPluginActivationConfig(): { changed: boolean }
  /** Ahead of the first question to the gateway's plugin registry. It never fails. */
  openDiriDuzuPluginRegistry(): Promise<void>
  refreshDiriDuzuPluginRegistry(reason: string): Promise<boolean>
  ensureDiriDuzuPluginRegistryReady(pluginIds: string[], reason: string): Promise<PluginRegistryCheck>
  migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log: boolean }): unknown
  /** Whether a Feishu or Weixin account is being bound by QR code right now. */
  hasActiveMessagingChannelBindingSession(): boolean
  forgetChannelBindingSessions(): void
  migrateBundledFeishuPluginConfigIfNeeded(): boolean
  /** Taken before an agent goes, because its bindings, which tell its bots, go with it. The answer removes what those bots have. */
  prepareChannelStateRemoval(agentId: string): () => void
  /** Looks after a start whether every bot came up, and tells the log when one did not. Nobody waits for it. */
  reportMissingMessagingChannels(timeoutMs: number): Promise<void>
  // host/desktop: the connection to the user's own browser, the server of HTML previews, the macOS update presenter
  stopBrowserConnection(): void
  closePreviewServer(): void
  signalAppReady(running: { currentVersion: string }): { signaled: boolean; reason?: string; error?: string }
  // host/chat: dictation
  shutDownVoiceAsrSessions(): void
  // host/cron: the scheduler's edits of the installed gateway, and whom its tasks tell
  installCronRuntimeGuards(packageRoot: string): { changed: boolean; files: string[] }
  /** After a messenger was bound: what tasks tell goes to whoever has it now. It never fails. */
  renewTaskNotifications(): Promise<void>
  // host/desktop: the preview server, which shows a file with what lies in its folder
  serveResolvedLocalPreviewFile(file: string, options?: { html?: boolean }): Promise<{ url: string; path: string }>
  // host/chat: what the host keeps of an agent's chat, or of all agents'
  invalidateAgentChatCache(agentId?: string): void
}

/**
 * Steps that flows of the host take from folders that stand after them: `client.ts` fills the table when the client starts.
 * Until then each answers as on a machine where that part was never used.
 */
export const laterSteps: LaterSteps = {
  renewSkillKeys: async () => {},
  stopGatewayOfFormerAccount: async () => {},
  hydrateBundledDiriDuzuMessagingPlugins: async () => ({ available: false }),
  ensureBundledMessagingPluginActivationConfig: () => ({ changed: false }),
  openDiriDuzuPluginRegistry: async () => {},
  refreshDiriDuzuPluginRegistry: async () => true,
  ensureDiriDuzuPluginRegistryReady: async () => ({ success: true }),
  migrateWeixinChannelAccountRuntimeConfigIfNeeded: () => undefined,
  hasActiveMessagingChannelBindingSession: () => false,
  forgetChannelBindingSessions: () => {},
  migrateBundledFeishuPluginConfigIfNeeded: () => false,
  prepareChannelStateRemoval: () => () => {},
  reportMissingMessagingChannels: async () => {},
  stopBrowserConnection: () => {},
  closePreviewServer: () => {},
  signalAppReady: () => ({ signaled: false, reason: 'no-active-session' }),
  shutDownVoiceAsrSessions: () => {},
  installCronRuntimeGuards: () => ({ changed: false, files: [] }),
  renewTaskNotifications: async () => {},
  serveResolvedLocalPreviewFile: async () => {
    throw new Error('此功能尚未提供，请更新客户端后再试')
  },
  invalidateAgentChatCache: () => {},
}

export const provideLaterSteps = (given: Partial<LaterSteps>): LaterSteps => Object.assign(laterSteps, given)
