import { hostEvent, message, request, type Answer } from './table.ts'

type Fields = Record<string, unknown>

export const chatChannels = {
  agentChatSessionMeta: request<[agentId: string, options?: Fields], Answer<Fields>>(2),
  agentChatSessionMessages: request<[agentId: string, options?: Fields], Answer<Fields>>(2),
  agentChatHistoryArchive: request<[agentId: string, options?: Fields], Answer<Fields>>(2),
  agentChatMemoryRelease: request<[agentId: string], Answer<Fields>>(1),
  agentChatSessionAssets: request<[agentId: string, options?: Fields], Answer<Fields>>(2),
  agentChatSessionAssetsUpsert: request<[agentId: string, payload: { assets: Fields[] }], Answer<Fields>>(2),
  agentChatSessionAssetsReset: request<[agentId: string], Answer<Fields>>(1),
  resetAgentChatSession: request<[agentId: string], Answer<Fields>>(1, { channel: 'launcher:agent-chat-reset-session' }),
  syncAgentChatSkills: request<[agentId: string, options?: Fields], Answer<Fields>>(2, { channel: 'launcher:agent-chat-sync-skills' }),
  parseDocumentAttachment: request<[document: { fileName: string; mimeType: string; buffer: Uint8Array }], Answer<{ data?: Fields }>>(1),
  requestMicrophoneAccess: request<[], Answer<{ granted: boolean; status: string }>>(0),
  voiceAsrStart: request<[options: Fields], Answer<Fields>>(1),
  voiceAsrStop: request<[options: Fields], Answer<Fields>>(1),

  voiceAsrSendAudio: message<[chunk: { sessionId: string; audio?: Uint8Array; audioBase64?: string }]>(1, { channel: 'launcher:voice-asr-audio' }),
  onVoiceAsrEvent: hostEvent<[event: { sessionId: string; mode: string; type: string; [field: string]: unknown }]>(),
}
