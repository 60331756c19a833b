import type { UnknownRecord } from '../values.ts'

export type ChatRole = 'user' | 'assistant' | 'system'

/** A passage of an attached document that can be shown to the agent. */
export interface DocumentChunk {
  id: string
  label: string
  text: string
  /** For rows from further down in a table: the names of its columns, then the brand or family that the rows stand under. */
  head?: string
}

/** A picture, document or plain file that travelled with a turn, or waits in the composer. */
export interface ChatAttachment {
  id: string
  kind: 'image' | 'document' | 'cloud-material'
  name: string
  mimeType: string
  url: string
  size?: number
  /** Inline data of a picture; empty when it has an address. */
  dataUrl?: string
  /** The agent gets the address of the file, never its text. */
  linkOnly?: boolean
  documentType?: string
  iconName?: string
  iconUrl?: string
  /** The session asset that a picture was taken from. */
  referenceAssetId?: string
  /** Place in the composer's order, from 1. */
  position?: number

  extractedSummary?: string
  documentChunks?: DocumentChunk[]
  /** About how many characters of the document were not read at all. */
  unreadLength?: number
  parseWarning?: string

  uploadStatus?: string
  uploadStatusText?: string
  localPreviewUrl?: string
  sourceFileKey?: string

  cloudMaterialId?: string
  cloudMaterialAssetType?: CloudMaterialAssetType
  cloudMaterialStatus?: string
  cloudMaterialGroupName?: string
}

/** One entry of the attachment order envelope. */
export interface OrderedAttachment {
  id: string
  position: number
  kind: 'image' | 'document'
  linkOnly: boolean
  name: string
  mimeType: string
  size: number
  url: string
  documentType: string
  iconName: string
  iconUrl: string
  referenceAssetId: string
}

/** A picture that an assistant message shows by address. The page adds the id when it prepares records for display. */
export interface ExternalImage {
  url: string
  alt: string
  id?: string
}

export type CloudMaterialAssetType = 'Image' | 'Video' | 'Audio'

export interface CloudMaterial {
  id: string
  /** Always equal to `id`. */
  assetsId: string
  name: string
  assetType: CloudMaterialAssetType
  ossUrl: string
  status?: string
  groupId?: string
  groupName?: string
  createTime?: string
  updateTime?: string
}

export interface PreferredSkill {
  slug: string
  title: string
}

export interface AgentMention {
  agentId: string
  name: string
}

/** The messaging channel, message, chat and sender of a relayed user turn. */
export interface ExternalChannelSource {
  sourceChannel: ChatSourceChannel
  sourceMessageId: string
  sourceChatId: string
  sourceSenderId: string
  sourceLabel: string
}

export type ChatSourceChannel = 'feishu' | 'weixin'

/** One of several calls in a message. Long arguments, such as the text of a file, are left out. */
export interface ToolCall extends Pick<ChatToolMeta, 'toolCallId' | 'toolName' | 'toolAction'> {
  toolArguments: UnknownRecord
}

/** What a message tells about a tool call or its result; empty texts when it tells nothing. */
export interface ChatToolMeta {
  toolKind: 'call' | 'result' | ''
  toolName: string
  toolCallId: string
  toolStatus: string
  toolSessionId: string
  toolPid: number
  toolAction: string
  /** All calls of a message that holds several. The other fields tell of the first. */
  toolCalls?: readonly ToolCall[]
}

/**
 * One message of a chat, as everything in host and page knows it. A record never changes once it is built:
 * observers compare records by identity, and signatures are remembered per record.
 */
export interface ChatMessage extends ChatToolMeta {
  id: string
  idempotencyKey: string
  internalRuntimeContext: boolean
  /** The colleague whose result this reply tells. */
  reporterId?: string
  role: ChatRole
  text: string
  attachments: ChatAttachment[]
  externalImages: ExternalImage[]
  cloudMaterials: CloudMaterial[]
  preferredSkills: PreferredSkill[]
  /** The text had at least one MEDIA line that names a remote picture. */
  diriDuzuMediaImages: boolean
  diriDuzuLocalMediaReferences: string[]
  /** The gateway's own copy of the pictures of the reply before it. */
  diriDuzuAssistantMediaProxy: boolean
  /** Milliseconds since the epoch. */
  timestamp: number
  compaction: boolean
  sourceChannel: ChatSourceChannel | ''
  sourceLabel: string
  sourceMessageId: string
  sourceChatId: string
  sourceSenderId: string

  /** The gateway was given it to tell, as the result of a scheduled task is: it belongs to no run. */
  isInjected?: boolean
  /** Why the agent's reply broke off or never came, in whatever words it was reported. */
  failure?: string
  /** Somebody stopped the reply here. */
  isStopped?: boolean
  sessionId?: string
  /** Marks the border of an archived session; such a record has no attachments. */
  sessionBoundary?: boolean
}

/** What the host's transcript reader makes. */
export interface HostChatMessage extends ChatMessage {
  /** Byte offset of the record in its transcript file; stays inside the host. */
  __brimletTranscriptOffset?: number
}

/** What the page shows and reasons about. */
export interface PageChatMessage extends ChatMessage {
  /** The message list draws the message under this key. */
  renderKey: string
  clientRunId: string
  runId: string
  /** A finished reply that is shown until the history confirms it. */
  optimisticFinal: boolean
  delegatedAgents: AgentMention[]
  toolArguments: UnknownRecord | null

  historySource?: 'gateway' | 'transcript'
  /** The run ended in the middle of this reply, and no history holds a better one yet. */
  unfinished?: boolean
  imageUrlHints?: ExternalImage[]
  toolTitle?: string
  /** Marks the tool half of a split message: the history holds the answer text before this call. */
  acknowledgesAssistantText?: boolean
}

/** What every reader of a prompt envelope reports; its cleaned text counts only when `hasEnvelope` is true. */
export interface EnvelopeFinding {
  hasEnvelope: boolean
}
