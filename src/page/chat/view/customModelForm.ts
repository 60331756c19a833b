import type { AgentModelOption, CustomModelProtocol, CustomModelRequest } from '#bridge/config.ts'
import type { Lack } from '../../look/lack.ts'

export interface CustomModelForm {
  apiBaseUrl: string
  apiProtocol: '' | CustomModelProtocol
  apiKey: string
  modelName: string
  supportsVision: boolean
}

export const emptyCustomModelForm = (): CustomModelForm => ({
  apiBaseUrl: '',
  apiProtocol: '',
  apiKey: '',
  modelName: '',
  supportsVision: false,
})

/** The stored key is never shown. */
export const readCustomModelForm = ({
  apiBaseUrl = '',
  apiProtocol,
  modelId,
  input,
}: AgentModelOption): CustomModelForm => ({
  apiBaseUrl,
  apiProtocol: apiProtocol ?? '',
  apiKey: '',
  modelName: modelId,
  supportsVision: input.includes('image'),
})

const isHttpAddress = (address: string) => ['http:', 'https:'].includes(URL.parse(address)?.protocol ?? '')

/** Makers write the whole address of a request into their guides. */
const readBaseAddress = (address: string) => address.trim().replace(/(?:\/chat\/completions|\/messages)?\/*$/, '')

/** What the host is asked to save, or the first thing that is missing. An edited model may keep its key. */
export function validateCustomModelForm(
  form: CustomModelForm,
  edited?: AgentModelOption,
): { lack: Lack<keyof CustomModelForm> } | { request: Omit<CustomModelRequest, 'agentId'> } {
  const apiBaseUrl = readBaseAddress(form.apiBaseUrl)
  const apiKey = form.apiKey.trim()
  const modelName = form.modelName.trim()
  if (!apiBaseUrl) return { lack: { field: 'apiBaseUrl', text: '请输入 API 基础地址' } }
  if (!isHttpAddress(apiBaseUrl)) return { lack: { field: 'apiBaseUrl', text: '请输入正确的 API 基础地址' } }
  if (!form.apiProtocol) return { lack: { field: 'apiProtocol', text: '请选择 API 协议类型' } }
  if (!apiKey && !edited) return { lack: { field: 'apiKey', text: '请输入 API Key' } }
  // It travels in a header; what is pasted brings blanks and characters that nobody sees.
  if (/[^\x21-\x7e]/.test(apiKey)) return { lack: { field: 'apiKey', text: 'API Key 中有无法使用的字符，请重新复制' } }
  if (!modelName) return { lack: { field: 'modelName', text: '请输入模型名称' } }
  return {
    request: {
      apiBaseUrl,
      apiProtocol: form.apiProtocol,
      modelName,
      supportsImage: form.supportsVision,
      ...(apiKey && { apiKey }),
      ...(edited && { previousModelRef: edited.fullModelId || edited.value }),
    },
  }
}
