/**
 * What this folder takes from modules that are still being built. Each line becomes an import of that module as soon as
 * it is there; until then it answers as on a machine where that part was never set up.
 */
export type PluginHydration = { available: boolean; hydrated?: boolean; activationConfigChanged?: boolean }
export type PluginRegistryCheck = { success: boolean; refreshed?: boolean; missingPluginIds?: string[]; error?: string }

export type Neighbours = {
  // host/channels
  hydrateBundledDiriDuzuMessagingPlugins(options: { reason: string; refreshRegistry: boolean }): Promise<PluginHydration>
  ensureBundledMessagingPluginActivationConfig(): { changed: boolean }
  refreshDiriDuzuPluginRegistry(reason: string): Promise<boolean>
  ensureDiriDuzuPluginRegistryReady(pluginIds: string[], reason: string): Promise<PluginRegistryCheck>
  /** Whether a Feishu or Weixin account is being bound by QR code right now. */
  hasActiveMessagingChannelBindingSession(): boolean
}

export const neighbours: Neighbours = {
  hydrateBundledDiriDuzuMessagingPlugins: async () => ({ available: false }),
  ensureBundledMessagingPluginActivationConfig: () => ({ changed: false }),
  refreshDiriDuzuPluginRegistry: async () => true,
  ensureDiriDuzuPluginRegistryReady: async () => ({ success: true }),
  hasActiveMessagingChannelBindingSession: () => false,
}
