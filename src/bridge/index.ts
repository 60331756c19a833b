import { agentChannels } from './agents.ts'
import { messagingChannels } from './channels.ts'
import { chatChannels } from './chat.ts'
import { configChannels } from './config.ts'
import { coreChannels } from './core.ts'
import { cronChannels } from './cron.ts'
import { desktopChannels } from './desktop.ts'
import { gatewayChannels } from './gateway.ts'
import { runtimeChannels } from './runtime.ts'
import type { Members } from './table.ts'

/** Every channel between page and host. */
export const channels = {
  ...coreChannels,
  ...runtimeChannels,
  ...configChannels,
  ...gatewayChannels,
  ...agentChannels,
  ...chatChannels,
  ...desktopChannels,
  ...messagingChannels,
  ...cronChannels,
}
export type Channels = typeof channels

/** Values that one run of the client hands to its page; what is absent keeps the value of the build. */
export type RunSettings = {
  apiBaseUrl?: string
  llmApiBaseUrl?: string
  [name: string]: string | undefined
}

/** The page's one way to the host: `globalThis.launcher`. */
export type Launcher = Members<Channels> & {
  /** The local path of a file that was dropped or chosen; empty for one that the page made. */
  getPathForFile(file: unknown): string
  readonly settings: Readonly<RunSettings>
}

export type { Answer, AskingPage, Handlers } from './table.ts'
