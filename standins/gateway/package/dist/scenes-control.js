// A control address for tests and demonstrations: it says what happens next. It never changes the protocol.
import { randomUUID } from 'node:crypto'
import http from 'node:http'
import { startTurn } from './agent-turn.js'
import { receiveChannelMessage } from './channels-runtime.js'
import { writeToTranscript } from './scenes-transcript.js'
import { setScriptSource } from './scripted-replies.js'
import { resolveSession } from './session-store.js'
import { sweepTasks } from './task-registry.maintenance-sweep.js'
import { GatewayError, list, record, text } from './values.js'

const pause = (milliseconds, signal) => new Promise((resolve) => {
  const timer = setTimeout(resolve, milliseconds)
  signal?.addEventListener('abort', () => { clearTimeout(timer); resolve() }, { once: true })
})

/** @param {number} port 0 for a free one */
export async function openScenes(port, say) {
  const replies = []
  const dropped = new Map()
  /** What befalls the next request of a method. */
  const troubles = new Map()
  const scenes = {
    gateway: null,
    deferRestarts: false,

    /** @returns whether the request was taken out of the gateway's hands */
    async atRequest(frame, socket) {
      const trouble = troubles.get(frame.method)
      troubles.delete(frame.method)
      if (trouble?.delayMs) await pause(trouble.delayMs)
      if (trouble?.refusal) throw new GatewayError('UNAVAILABLE', trouble.refusal)
      const drop = dropped.get(frame.method)
      if (!drop) return false
      dropped.delete(frame.method)
      // "late": the request takes effect and only its answer is lost.
      if (drop === 'late') await Promise.resolve(scenes.gateway.methods[frame.method]?.run({ params: record(frame.params), connection: {}, gateway: scenes.gateway })).catch(() => {})
      socket.terminate()
      return true
    },
  }
  // The next scripted reply, for whichever agent it was meant.
  setScriptSource(({ key, agent }) => {
    const index = replies.findIndex((reply) => (!reply.agentId || reply.agentId === agent.id) && (!reply.sessionKey || reply.sessionKey === key))
    return index < 0 ? undefined : perform(replies.splice(index, 1)[0])
  })

  const actions = {
    /** The socket breaks before the next answer to `method`; with `late` the request still takes effect. */
    'drop-answer': ({ method, late }) => { dropped.set(method, late ? 'late' : 'early') },
    /** The next request of `method` is refused with this message. */
    'refuse-request': ({ method, message = 'refused' }) => { troubles.set(method, { refusal: message }) },
    /** The next request of `method` waits before it takes effect. */
    'delay-answer': ({ method, delayMs }) => { troubles.set(method, { delayMs }) },
    /** The next turn's reply: `steps` of { text, pieceMs } and { tool, args }; or an `error`. */
    reply: (reply) => { replies.push(reply) },
    /** A run that no client asked for. */
    'background-run': ({ agentId, sessionKey, message = 'background', ...reply }) => {
      const target = resolveSession({ sessionKey, agentId })
      const { runId } = startTurn({ target, runId: randomUUID(), message, script: reply.steps ? perform(reply) : undefined })
      return { runId, sessionKey: target.key }
    },
    /** A message that someone sent to a bot of a messaging channel. */
    'relayed-message': ({ channel = 'feishu', messageId = `om_${randomUUID()}`, senderId = 'ou_scene', accountId, message }) => receiveChannelMessage({ channel, accountId, messageId, senderId, message }),
    /** What the gateway itself writes into transcripts; `kind` names it, see scenes-transcript.js. */
    transcript: ({ agentId, sessionKey, ...what }) => { writeToTranscript(resolveSession({ sessionKey, agentId }), what) },
    /** Ends tasks whose executor is gone, as the sweep of each minute does. */
    'sweep-tasks': ({ aheadMs = 0 }) => ({ lost: sweepTasks(Date.now() + aheadMs) }),
    event: ({ event, payload }) => { scenes.gateway.broadcast(event, payload) },
    /** Restart requests are answered "deferred" while this is on. */
    'defer-restarts': ({ on = true }) => { scenes.deferRestarts = on },
  }

  const server = http.createServer(async (request, response) => {
    const answer = (status, value) => response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    try {
      if (request.method !== 'POST' || request.headers.origin) return void answer(403, { error: 'scenes come from test programs' })
      let body = ''
      for await (const chunk of request) body += chunk
      const scene = record(JSON.parse(body))
      const action = Object.hasOwn(actions, text(scene.scene)) ? actions[text(scene.scene)] : undefined
      if (!action) return void answer(404, { error: `there is no scene "${text(scene.scene)}"; known: ${Object.keys(actions).join(', ')}` })
      answer(200, (await action(scene)) ?? {})
    } catch (error) {
      answer(400, { error: error.message })
    }
  })
  await new Promise((resolve, reject) => { server.once('error', reject); server.listen(port, '127.0.0.1', resolve) })
  server.unref()
  say(`scenes listening on http://127.0.0.1:${server.address().port}/`)
  return scenes
}

/** Plays a scripted reply in place of the model: text in pieces, and tool calls that really run. */
function perform({ steps = [], error = '', pieceMs = 0, usage = { input: 100, output: 20 } }) {
  const waiting = list(steps).slice()
  return async ({ onText, signal }) => {
    const answer = { text: '', toolCalls: [], stopReason: 'stop', usage }
    while (waiting.length > 0) {
      const step = waiting.shift()
      for (const piece of String(step.text ?? '').match(/[\s\S]{1,8}/gu) ?? []) {
        signal.throwIfAborted()
        answer.text += piece
        onText(piece)
        if (pieceMs || step.pieceMs) await pause(step.pieceMs ?? pieceMs, signal)
      }
      if (step.waitMs) await pause(step.waitMs, signal)
      signal.throwIfAborted()
      if (!step.tool) continue
      answer.toolCalls.push({ id: text(step.id) || `call_${randomUUID().slice(0, 8)}`, name: step.tool, arguments: JSON.stringify(step.args ?? {}) })
      answer.stopReason = 'toolUse'
      return answer
    }
    if (error) throw new Error(error)
    return answer
  }
}
