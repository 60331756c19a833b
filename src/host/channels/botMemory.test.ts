import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { resolveBundledResourcePath } from '../core/clientHome.ts'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bot-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

it('a bot waits while its memory cannot be read; once it is damaged, whoever may have been answered already is asked', async () => {
  const { createBotChannel } = (await import(
    resolveBundledResourcePath('diriduzu-plugin-seed/npm/node_modules/@diriduzu/bot-line/index.js')
  )) as { createBotChannel(kind: object): { register(api: object): void } }
  const memoryFile = path.join(folder, 'bot.json')
  const say = vi.fn(async () => undefined)
  const keepLine = vi.fn(async (_line: { onMessage(id: string, message: object): void }) => undefined)
  const read = async (message: object) => ({
    senderId: 'somebody',
    messageId: 'm',
    message: async () => '',
    ...message,
  })
  const { register } = createBotChannel({ id: 'x', openBot: () => ({ memoryFile, say, keepLine, read }) })
  const receiveChannelMessage = vi.fn(() => ({ status: 'accepted' }))
  const logger = { warn: vi.fn(), error: vi.fn() }
  fs.mkdirSync(memoryFile)
  register({ config: { channels: { x: { accounts: { main: {} } } } }, logger, onStop: vi.fn(), receiveChannelMessage })
  expect([logger.error.mock.calls.length, keepLine.mock.calls.length, fs.readdirSync(folder)]).toEqual([
    1,
    0,
    ['bot.json'],
  ])

  fs.rmdirSync(memoryFile)
  fs.writeFileSync(memoryFile, '{"known":["old"')
  await vi.waitFor(() => expect(keepLine).toHaveBeenCalled(), 20_000)
  const { onMessage } = keepLine.mock.calls[0]![0]
  onMessage('old', { writtenAt: Date.now() - 60_000 })
  onMessage('new', { writtenAt: Date.now() + 60_000 })
  await vi.waitFor(() =>
    expect(say.mock.calls).toEqual([
      [expect.objectContaining({ to: 'somebody', text: expect.stringContaining('请再发一次') }), expect.anything()],
    ]),
  )
  expect(receiveChannelMessage).toHaveBeenCalledTimes(1)
  expect(fs.readFileSync(`${memoryFile}.damaged`, 'utf8')).toBe('{"known":["old"')
})
