import { createServer } from 'node:http'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startGateway, type Loose, type RunningGateway } from './harness.ts'

const asked: Loose[] = []
/** A model endpoint that streams an echo of the last user turn, word by word. */
const model = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const call = JSON.parse(body)
  asked.push(call)
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for (const word of ['You ', 'said: ', call.messages.at(-1).content]) {
    response.write(`data: ${JSON.stringify({ choices: [{ delta: { content: word } }] })}\n\n`)
    await new Promise((resolve) => { setTimeout(resolve, 50) })
  }
  response.end(`data: ${JSON.stringify({ choices: [{ delta: {}, finish_reason: 'stop' }], usage: { prompt_tokens: 40, completion_tokens: 4 } })}\n\ndata: [DONE]\n\n`)
})

let gateway: RunningGateway
beforeAll(async () => {
  await once(model.listen(0, '127.0.0.1'), 'listening')
  gateway = await startGateway({
    config: {
      models: { providers: { local: { baseUrl: `http://127.0.0.1:${(model.address() as AddressInfo).port}/v1`, apiKey: 'k', models: [{ id: 'echo', contextWindow: 1000 }] } } },
      agents: { defaults: { model: { primary: 'local/echo' } } },
    },
  })
})
afterAll(async () => {
  await gateway.stop()
  model.close()
  gateway.remove()
})

test('a signed client talks to a model, and the conversation survives a crash', async () => {
  const client = await gateway.connect()
  await client.request('agents.create', { name: 'helper' })
  const sessionKey = 'agent:helper:main'
  await client.request('chat.send', { sessionKey, message: 'hello', deliver: false, idempotencyKey: 'run-1', attachments: [] })
  const final = await client.event('chat', (payload) => payload.state === 'final')
  const deltas = client.events.filter((frame) => frame.event === 'chat' && frame.payload.state === 'delta').map((frame) => frame.payload)
  expect(deltas.map((delta) => delta.deltaText).join('')).toBe('You said: hello')
  expect(deltas.length).toBeGreaterThan(1)
  expect(final).toMatchObject({ sessionKey, runId: 'run-1', message: { role: 'assistant', stopReason: 'stop', content: [{ type: 'text', text: 'You said: hello' }] } })

  await gateway.stop('SIGKILL')
  const { home } = gateway
  gateway = await startGateway({ home })
  const again = await gateway.connect()
  const history = await again.request('chat.history', { sessionKey, limit: 60, maxChars: 500_000 })
  expect(history).toMatchObject({ hasActiveRun: false, messages: [{ role: 'user', idempotencyKey: 'run-1:user' }, { role: 'assistant' }] })
})
