import { request, type Answer } from './table.ts'

export const configChannels = {
  syncRuntimeAuth: request<[auth: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  syncClientConfigModels: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  syncDiriDuzuConfig: request<[options: Record<string, unknown>], Answer<{ requiresLoginRefresh?: boolean; reason?: string; [field: string]: unknown }>>(1),
  agentModelsList: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  agentModelGet: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  agentModelSet: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  agentCustomModelSet: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  agentCustomModelDelete: request<[options: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
}
