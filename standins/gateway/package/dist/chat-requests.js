import { emitAgentEvent } from './agent-events-runs.js'
import { startTurn } from './agent-turn.js'
import { appendAssistantMessageOnce } from './transcript-writer.js'
import { isGatewayDraining } from './command-queue-lanes.js'
import { abortRuns, findRuns } from './runs-embedded.js'
import { readSession, resolveSession } from './session-store.js'
import { ChatInjectParamsSchema, ChatSendParamsSchema, validateParams } from './src-protocol-schema.js'
import { isMessageRecord, readNewestRecords } from './transcript-store.js'
import { GatewayError, invalid, text, wholeNumber } from './values.js'

const RECENT_RUNS = 1000
/** Runs that were asked for lately: a request that is sent again must not start a second one. */
const recentRuns = new Set()

const chatHandlers = {
  'chat.send': async ({ params }) => {
    validateParams('chat.send', ChatSendParamsSchema, params)
    const target = resolveSession(params)
    if (!text(params.message)) throw invalid('invalid chat.send params: message is empty')
    if (isGatewayDraining()) throw new GatewayError('UNAVAILABLE', 'service restart: the gateway takes no new work', { retryable: true })
    const runId = text(params.idempotencyKey)
    if (recentRuns.has(runId)) return { runId, status: findRuns({ sessionKey: target.key, runId }).length > 0 ? 'in_flight' : 'ok' }
    recentRuns.add(runId)
    if (recentRuns.size > RECENT_RUNS) recentRuns.delete(recentRuns.values().next().value)
    startTurn({ target, runId, message: params.message, idempotencyKey: `${runId}:user` })
    return { runId, status: 'started' }
  },

  'chat.abort': async ({ params }) => {
    const target = resolveSession(params)
    const runIds = abortRuns({ sessionKey: target.key, agentId: target.agent.id, runId: text(params.runId) })
    return { ok: true, aborted: runIds.length > 0, runIds }
  },

  'chat.history': async ({ params }) => {
    const target = resolveSession(params)
    const session = readSession(target)
    const limit = wholeNumber(params.limit, 200, 1, 1000)
    const maxChars = wholeNumber(params.maxChars, 500_000, 1, 2_000_000)
    const records = session ? readNewestRecords(session.file, limit, isMessageRecord) : []
    const runs = findRuns({ sessionKey: target.key, agentId: target.agent.id })
    const writing = runs.find((run) => run.sessionId)
    return {
      sessionKey: target.key, ...(session && { sessionId: session.sessionId }),
      messages: records.map((record) => toHistoryMessage(record, maxChars)),
      hasActiveRun: runs.length > 0,
      ...(writing && { inFlightRun: { runId: writing.runId, text: writing.text } }),
    }
  },

  'chat.inject': async ({ params }) => {
    validateParams('chat.inject', ChatInjectParamsSchema, params)
    const target = resolveSession(params)
    const written = await appendAssistantMessageOnce({
      target,
      label: params.label,
      message: params.message,
    })
    if (written.created) {
      const about = { runId: `inject-${written.messageId}`, sessionKey: target.key, agentId: target.agent.id }
      emitAgentEvent('chat', { ...about, seq: 1, state: 'final', message: written.message })
      emitAgentEvent('sessions.changed', { ...about, phase: 'message', ts: Date.now() })
    }
    return { ok: true, messageId: written.messageId }
  },
}

const SCOPES = { 'chat.send': 'operator.write', 'chat.abort': 'operator.write', 'chat.history': 'operator.read', 'chat.inject': 'operator.admin' }

export const chatRequests = Object.fromEntries(Object.entries(chatHandlers).map(([method, run]) => [method, { scope: SCOPES[method], run }]))

/** A stored record as clients read it. */
function toHistoryMessage(record, maxChars) {
  const recordTimestampMs = Date.parse(record.timestamp) || undefined
  if (record.type === 'compaction') {
    return { role: 'system', content: [{ type: 'text', text: 'Compaction' }], timestamp: recordTimestampMs, compaction: true, __diriduzu: { kind: 'compaction', id: record.id, recordTimestampMs } }
  }
  const content = Array.isArray(record.message.content) ? record.message.content.map((block) => clip(block, maxChars)) : record.message.content
  return { ...record.message, content, __diriduzu: { id: record.id, recordTimestampMs } }
}

const clip = (block, maxChars) => (typeof block?.text === 'string' && block.text.length > maxChars ? { ...block, text: `${block.text.slice(0, maxChars)}\n…(truncated)…` } : block)

