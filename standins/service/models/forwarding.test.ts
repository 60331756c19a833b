import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startService } from '../service.ts'

const asked: Array<{ key: string | undefined; body: Record<string, unknown> }> = []
const owned = http.createServer(async (request, response) => {
  let text = ''
  for await (const chunk of request) text += chunk
  asked.push({ key: request.headers.authorization, body: JSON.parse(text) as Record<string, unknown> })
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  response.write('data: {"choices":[{"delta":{"content":"早"}}]}\n\n')
  response.end(
    'data: {"choices":[],"usage":{"prompt_tokens":700,"completion_tokens":300,"total_tokens":1000}}\n\ndata: [DONE]\n\n',
  )
})

let folder: string
let service: Awaited<ReturnType<typeof startService>>
beforeAll(async () => {
  owned.listen(0, '127.0.0.1')
  await once(owned, 'listening')
  folder = await mkdtemp(path.join(tmpdir(), 'service-'))
  service = await startService({
    stateFolder: folder,
    port: 0,
    filesHost: 'localhost',
    pageOrigin: '',
    control: false,
    log: () => undefined,
    upstream: {
      baseUrl: `http://127.0.0.1:${(owned.address() as AddressInfo).port}/v1`,
      apiKey: 'own-key',
      models: ['own-model'],
    },
  })
})
afterAll(async () => {
  await service.close()
  owned.close()
  await rm(folder, { recursive: true, force: true })
})

it('hands a chat to the endpoint of the settings, with its key, and says so when nobody is there', async () => {
  const { service: address, modelEndpoint, phone, code } = service.ready
  const ask = async (route: string, body?: object, token = '') => {
    const response = await fetch(address + route, {
      method: body ? 'POST' : 'GET',
      headers: { satoken: token, 'content-type': 'application/json' },
      ...(body ? { body: JSON.stringify(body) } : {}),
    })
    return ((await response.json()) as { data: Record<string, unknown> }).data
  }
  const { token } = await ask('/auth/sms-login', { mobile: phone, code, version: '1.7.8' })
  const { llmApiKey } = await ask('/user/info', undefined, String(token))
  const points = async () => (await ask('/user/token/overview', undefined, String(token))).availablePoints as number
  const before = await points()
  const chat = () =>
    fetch(`${modelEndpoint}/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${llmApiKey}` },
      body: JSON.stringify({ model: 'own-model', stream: true, messages: [{ role: 'user', content: '早' }] }),
    })

  expect(await (await chat()).text()).toMatch(/"content":"早".*\[DONE\]/s)
  expect(asked).toEqual([
    {
      key: 'Bearer own-key',
      body: expect.objectContaining({ model: 'own-model', messages: [{ role: 'user', content: '早' }] }),
    },
  ])
  await expect.poll(points).toBeLessThan(before)

  owned.close()
  owned.closeAllConnections()
  const refused = await chat()
  expect([refused.status, await refused.text()]).toEqual([502, expect.stringContaining('模型服务无法连接')])
})
