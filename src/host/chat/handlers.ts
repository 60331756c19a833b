import type { chatChannels, ChatHistoryPage } from '#bridge/chat.ts'
import type { Handlers } from '#bridge/table.ts'
import { readText } from '#shared/values.ts'
import { answer } from '../core/answer.ts'
import type { LaterSteps } from '../core/laterSteps.ts'
import { invalidateAgentChatCache, releaseAgentChatMemory } from './chatMemory.ts'
import { shutDownVoiceAsrSessions, startVoiceAsrSession, stopVoiceAsrSession } from './dictation.ts'
import { parseDocumentAttachmentPayload } from '../documents/documents.ts'
import { loadAgentChat, loadAgentChatSessionMeta, loadArchivedAgentChat } from './history.ts'
import { requestMicrophoneAccess } from './microphone.ts'
import {
  loadAgentChatSessionAssets,
  resetAgentChatSessionAssets,
  upsertAgentChatSessionAssets,
} from './sessionAssets.ts'
import { resetAgentMainChatSession, syncAgentMainChatSessionSkills } from './sessionSync.ts'

/** What the rest of the host asks of chats. */
export const chatSteps = { invalidateAgentChatCache, shutDownVoiceAsrSessions } satisfies Partial<LaterSteps>

const noSession = (agentId: unknown) => ({
  agentId: readText(agentId),
  sessionKey: '',
  sessionId: '',
  storePath: '',
  updatedAt: 0,
  exists: false,
})
const noHistory = (agentId: unknown): ChatHistoryPage => ({
  ...noSession(agentId),
  nextCursor: '',
  hasMore: false,
  totalMessages: 0,
  messages: [],
})
const noPage = (agentId: unknown): ChatHistoryPage => ({
  ...noHistory(agentId),
  currentNextCursor: '',
  hasMoreCurrent: false,
})
const noAssets = (agentId: unknown) => ({ ...noSession(agentId), assetFilePath: '', assets: [] })
const noSpeech = (request: { sessionId?: unknown } | undefined) => ({ sessionId: readText(request?.sessionId) })

export const chatHandlers = {
  agentChatSessionMeta: (agentId, options) => answer(() => loadAgentChatSessionMeta(agentId, options), noPage(agentId)),
  agentChatSessionMessages: (agentId, options) => answer(() => loadAgentChat(agentId, options), noPage(agentId)),
  agentChatHistoryArchive: (agentId, options) =>
    answer(() => loadArchivedAgentChat(agentId, options), noHistory(agentId)),
  agentChatMemoryRelease: (agentId) => ({ success: true, ...releaseAgentChatMemory(agentId) }),

  agentChatSessionAssets: (agentId, options) =>
    answer(() => loadAgentChatSessionAssets(agentId, Boolean(options?.force)), noAssets(agentId)),
  agentChatSessionAssetsUpsert: (agentId, payload) =>
    answer(() => upsertAgentChatSessionAssets(agentId, payload?.assets), noAssets(agentId)),
  agentChatSessionAssetsReset: (agentId) => answer(() => resetAgentChatSessionAssets(agentId), noAssets(agentId)),

  resetAgentChatSession: (agentId) => answer(() => resetAgentMainChatSession(agentId), noHistory(agentId)),
  syncAgentChatSkills: (agentId, options) =>
    answer(() => syncAgentMainChatSessionSkills(agentId, Boolean(options?.force)), {
      ...noSession(agentId),
      refreshed: false,
      reason: 'error' as const,
      fingerprint: '',
      fileCount: 0,
    }),

  parseDocumentAttachment: (document) =>
    answer(async () => ({ data: await parseDocumentAttachmentPayload(document ?? {}) }), {}, '文档解析失败'),

  requestMicrophoneAccess,
  voiceAsrStart: (page, request) =>
    answer(() => startVoiceAsrSession(page, request ?? {}), noSpeech(request), '语音识别启动失败'),
  voiceAsrStop: (request) => answer(() => stopVoiceAsrSession(request ?? {}), noSpeech(request), '语音识别停止失败'),
} satisfies Handlers<typeof chatChannels>
