import { agentChannels } from './agents.ts'
import { messagingChannels } from './channels.ts'
import { chatChannels } from './chat.ts'
import { configChannels } from './config.ts'
import { coreChannels } from './core.ts'
import { cronChannels } from './cron.ts'
import { desktopChannels } from './desktop.ts'
import { gatewayChannels } from './gateway.ts'
import { runtimeChannels } from './runtime.ts'
import { skillChannels } from './skills.ts'
import type { HostEvent, Members, Message } from './table.ts'

/** Every channel between page and host. */
export const channels = {
  ...coreChannels,
  ...runtimeChannels,
  ...configChannels,
  ...gatewayChannels,
  ...agentChannels,
  ...skillChannels,
  ...chatChannels,
  ...desktopChannels,
  ...messagingChannels,
  ...cronChannels,
}
export type Channels = typeof channels

type NamesOf<Kind extends string> = {
  [Name in keyof Channels]: Channels[Name] extends { kind: Kind } ? Name : never
}[keyof Channels]
/** What the host tells the page, by the name under which the page listens: "onDashboardUrl". */
export type EventName = NamesOf<'event'>
export type PayloadOf<Name extends EventName> = Channels[Name] extends HostEvent<infer Payload> ? Payload : never
/** What the page tells the host without waiting for an answer. */
export type MessageName = NamesOf<'message'>
export type SentOf<Name extends MessageName> = Channels[Name] extends Message<infer _Args, infer Sent> ? Sent : never

/** Values of the build that one run of the client may replace, so that a built client can be started against another service. */
export type BuildValues = {
  apiBaseUrl?: string
  llmApiBaseUrl?: string
  version?: string
  build?: string | number
  officialAccountQrUrl?: string
  publicShareUrlHost?: string
  skillhubUrl?: string
  /** The socket of messages between people, and the password that all clients of a build share; the account's token is what counts. */
  messagingEndpoint?: string
  messagingPassword?: string
  /** Never part of a build: the keys are secrets of whoever runs the service. */
  workflows?: WorkflowSettings
}

/** The outside service that writes texts, with one key for each of its workflows. */
export type WorkflowSettings = {
  baseUrl?: string
  skillRecommendation?: string
  agentIntroduction?: string
  agentPublishPolish?: string
  requirementPolish?: string
}

/** The page's one way to the host: `globalThis.launcher`. */
export type Launcher = Members<Channels> & {
  /** The local path of a file that was dropped or chosen; empty for one that the page made. */
  getPathForFile(file: unknown): string
  readonly buildValues: Readonly<BuildValues>
}

export type { Answer, AskingPage, Handlers } from './table.ts'
