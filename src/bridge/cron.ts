import { request, type Answer } from './table.ts'

type Fields = Record<string, unknown>
/** `outcomeUnknown`: the write may or may not have reached the gateway. */
type WriteAnswer = Answer<{ data?: unknown; outcomeUnknown?: boolean }>

export const cronChannels = {
  scheduledTasksList: request<[], Answer<{ data?: unknown; scheduler?: Fields | null; schedulerError?: string }>>(0),
  scheduledTaskNotificationOptions: request<[agentId: string], Answer<{ options?: Fields[] }>>(1),
  scheduledTaskCreate: request<[task: Fields], WriteAnswer>(1),
  scheduledTaskUpdate: request<[task: Fields], WriteAnswer>(1),
  scheduledTaskRun: request<[task: Fields], WriteAnswer>(1),
  scheduledTaskResult: request<[task: Fields], Answer<{ data?: unknown }>>(1),
  scheduledTaskRuns: request<[task: Fields], Answer<{ data?: unknown }>>(1),
  scheduledTaskSetEnabled: request<[task: Fields], Answer<{ data?: unknown }>>(1),
  scheduledTaskDelete: request<[task: Fields], Answer<{ data?: unknown }>>(1),
  scheduledTaskSyncResults: request<[], Answer<{ data?: unknown }>>(0),
}
