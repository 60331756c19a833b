// Talks to the model endpoint that the configuration names.
import { loadConfig } from './config-store.js'
import { isRecord, list, record, text } from './values.js'

const DEFAULT_IDLE_SECONDS = 600
const RETRY_DELAYS_MS = [500, 1500]

/** The endpoint cannot be used as configured, or does not answer. The reader is told in words of their own. */
export class ModelUnreachable extends Error {}

/** The agent's "provider/model" taken apart and looked up; null when nothing usable is configured. */
export function resolveModel(agent, config = loadConfig()) {
  const providers = record(config.models?.providers)
  const reference = agent.model
  const slash = reference.indexOf('/')
  const named = providers[reference.slice(0, slash)]
  const providerId = named ? reference.slice(0, slash) : Object.keys(providers).find((id) => list(providers[id]?.models).some((model) => model?.id === reference)) ?? (slash < 0 && !reference ? Object.keys(providers)[0] : undefined)
  const provider = providers[providerId]
  if (!isRecord(provider) || !text(provider.baseUrl)) return null
  const modelId = named ? reference.slice(slash + 1) : reference || text(list(provider.models)[0]?.id)
  const entry = list(provider.models).find((model) => model?.id === modelId)
  if (!modelId) return null
  return {
    providerId, modelId, api: text(entry?.api) || text(provider.api) || 'openai-completions',
    baseUrl: text(provider.baseUrl).replace(/\/+$/, ''),
    apiKey: resolveSecret(provider.apiKey),
    idleMs: (Number(provider.timeoutSeconds) || DEFAULT_IDLE_SECONDS) * 1000,
    contextWindow: Number(agent.entry?.contextTokens) || Number(config.agents?.defaults?.contextTokens) || Number(entry?.contextWindow) || 128_000,
    maxTokens: Number(entry?.maxTokens) || undefined,
  }
}

/** A key, or "${NAME}" for one that the environment holds. */
function resolveSecret(value) {
  const given = text(value)
  const name = /^\$\{(\w+)\}$/.exec(given)?.[1]
  return name ? text(process.env[name]) : given
}

/**
 * One model call. `onText` hears each new piece of the answer.
 * @returns {Promise<{ text: string, toolCalls: { id: string, name: string, arguments: string }[], stopReason: string, usage: { input: number, output: number } | null }>}
 */
export async function streamModel({ model, system, messages, tools, signal, onText }) {
  const dialect = model.api === 'anthropic-messages' ? anthropic : openai
  const idle = new AbortController()
  let timer
  const touch = () => {
    clearTimeout(timer)
    timer = setTimeout(() => idle.abort(new ModelUnreachable(`the model sent nothing for ${model.idleMs / 1000} seconds`)), model.idleMs)
  }
  touch()
  try {
    const response = await request(dialect.request(model, system, messages, tools), AbortSignal.any([signal, idle.signal]))
    const answer = { text: '', toolCalls: [], stopReason: 'stop', usage: null }
    const add = (piece) => { if (piece) { answer.text += piece; onText(piece) } }
    for await (const event of readEvents(response)) {
      touch()
      if (event.error) throw new Error(text(event.error.message) || 'the model reported an error')
      dialect.read(event, answer, add)
    }
    answer.toolCalls = answer.toolCalls.filter(Boolean)
    if (answer.toolCalls.length > 0) answer.stopReason = 'toolUse'
    return answer
  } catch (error) {
    if (idle.signal.aborted) throw idle.signal.reason
    throw error.code === 'ECONNRESET' && !signal.aborted ? new Error('the connection to the model broke off', { cause: error }) : error
  } finally {
    clearTimeout(timer)
  }
}

async function request({ url, headers, body }, signal) {
  for (let attempt = 0; ; attempt += 1) {
    let response
    try {
      response = await post(url, { 'content-type': 'application/json', accept: 'text/event-stream', ...headers }, JSON.stringify(body), signal)
    } catch (error) {
      if (signal.aborted) throw error
      if (attempt === RETRY_DELAYS_MS.length) throw new ModelUnreachable(`${new URL(url).origin}: ${error.message || error.code}`, { cause: error })
    }
    if (response?.statusCode === 200) return response
    const canRetry = !response || response.statusCode === 429 || response.statusCode >= 500
    if (response && (!canRetry || attempt === RETRY_DELAYS_MS.length)) throw new Error(await describeRefusal(response))
    response?.resume()
    await new Promise((resolve) => { setTimeout(resolve, RETRY_DELAYS_MS[attempt]) })
    signal.throwIfAborted()
  }
}

/** The plain HTTP client: the one behind fetch would stay in memory, a tenth of what an idle gateway holds. */
function post(url, headers, body, signal) {
  const client = process.getBuiltinModule(url.startsWith('https:') ? 'node:https' : 'node:http')
  return new Promise((resolve, reject) => {
    const call = client.request(url, { method: 'POST', headers: { ...headers, 'content-length': Buffer.byteLength(body) }, signal }, resolve)
    call.on('error', reject)
    call.end(body)
  })
}

async function describeRefusal(response) {
  const chunks = []
  try {
    for await (const chunk of response) chunks.push(chunk)
  } catch { /* what arrived may tell enough */ }
  const body = Buffer.concat(chunks).toString()
  let reason = body.trim().slice(0, 300)
  try {
    const parsed = JSON.parse(body)
    reason = text(parsed.error?.message) || text(parsed.error) || text(parsed.message) || text(parsed.msg) || reason
  } catch { /* not every endpoint answers errors as JSON */ }
  return `HTTP ${response.statusCode}${reason ? `: ${reason}` : ''}`
}

/** The "data:" lines of an event stream, parsed. */
async function* readEvents(response) {
  const decoder = new TextDecoder()
  let buffer = ''
  for await (const chunk of response) {
    buffer += decoder.decode(chunk, { stream: true })
    const lines = buffer.split(/\r?\n/)
    buffer = lines.pop()
    for (const line of lines) {
      const event = readEventLine(line)
      if (event) yield event
    }
  }
  const event = readEventLine(buffer)
  if (event) yield event
}

function readEventLine(line) {
  if (!line.startsWith('data:')) return null
  const data = line.slice(5).trim()
  return data && data !== '[DONE]' ? JSON.parse(data) : null
}

/* Both dialects take the gateway's own messages: role "user", "assistant" with toolCalls, or "tool". */

const openai = {
  request: (model, system, messages, tools) => ({
    url: `${model.baseUrl}/chat/completions`,
    headers: model.apiKey ? { authorization: `Bearer ${model.apiKey}` } : {},
    body: {
      model: model.modelId, stream: true, stream_options: { include_usage: true },
      messages: [{ role: 'system', content: system }, ...messages.map((message) => {
        if (message.role === 'tool') return { role: 'tool', tool_call_id: message.toolCallId, content: message.text }
        if (!message.toolCalls?.length) return { role: message.role, content: message.text }
        return { role: 'assistant', content: message.text || null, tool_calls: message.toolCalls.map((call) => ({ id: call.id, type: 'function', function: { name: call.name, arguments: call.arguments } })) }
      })],
      ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: { name: tool.name, description: tool.description, parameters: tool.parameters } })) }),
    },
  }),
  read(event, answer, add) {
    if (event.usage) answer.usage = { input: Number(event.usage.prompt_tokens) || 0, output: Number(event.usage.completion_tokens) || 0 }
    const choice = event.choices?.[0]
    if (!choice) return
    const delta = choice.delta ?? choice.message ?? {}
    add(typeof delta.content === 'string' ? delta.content : '')
    for (const part of list(delta.tool_calls)) {
      const index = part.index ?? answer.toolCalls.length
      const call = (answer.toolCalls[index] ??= { id: '', name: '', arguments: '' })
      call.id ||= part.id ?? ''
      call.name += part.function?.name ?? ''
      call.arguments += part.function?.arguments ?? ''
    }
    if (choice.finish_reason === 'length') answer.stopReason = 'length'
    if (choice.finish_reason === 'content_filter') answer.stopReason = 'content_filter'
  },
}

const anthropic = {
  request: (model, system, messages, tools) => ({
    url: `${model.baseUrl}${/\/v\d+$/.test(model.baseUrl) ? '' : '/v1'}/messages`,
    headers: { 'x-api-key': model.apiKey, 'anthropic-version': '2023-06-01' },
    body: {
      model: model.modelId, stream: true, max_tokens: model.maxTokens ?? 8192, system, messages: anthropicMessages(messages),
      ...(tools.length > 0 && { tools: tools.map((tool) => ({ name: tool.name, description: tool.description, input_schema: tool.parameters })) }),
    },
  }),
  read(event, answer, add) {
    if (event.type === 'message_start') answer.usage = { input: Number(event.message?.usage?.input_tokens) || 0, output: 0 }
    if (event.type === 'content_block_start' && event.content_block?.type === 'tool_use') {
      answer.toolCalls[event.index] = { id: event.content_block.id, name: event.content_block.name, arguments: '' }
    }
    if (event.type === 'content_block_delta') {
      if (event.delta?.type === 'text_delta') add(event.delta.text)
      if (event.delta?.type === 'input_json_delta') answer.toolCalls[event.index].arguments += event.delta.partial_json
    }
    if (event.type === 'message_delta') {
      if (answer.usage) answer.usage.output = Number(event.usage?.output_tokens) || 0
      if (event.delta?.stop_reason === 'max_tokens') answer.stopReason = 'length'
    }
  },
}

/** That dialect wants turns of the two sides to alternate, and tool results inside a user turn. */
function anthropicMessages(messages) {
  const turns = []
  for (const message of messages) {
    const role = message.role === 'assistant' ? 'assistant' : 'user'
    const blocks = message.role === 'tool'
      ? [{ type: 'tool_result', tool_use_id: message.toolCallId, content: message.text }]
      : [
          ...(message.text ? [{ type: 'text', text: message.text }] : []),
          ...list(message.toolCalls).map((call) => ({ type: 'tool_use', id: call.id, name: call.name, input: parseArguments(call.arguments) })),
        ]
    if (blocks.length === 0) continue
    const last = turns.at(-1)
    if (last?.role === role) last.content.push(...blocks)
    else turns.push({ role, content: blocks })
  }
  return turns
}

/** A model can produce broken JSON; the tool then reports what is missing. */
export function parseArguments(source) {
  try {
    return record(JSON.parse(source || '{}'))
  } catch {
    return {}
  }
}
