import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { resolveBundledResourcePath } from '../core/clientHome.ts'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bot-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

const BOT_LINE = resolveBundledResourcePath('diriduzu-plugin-seed/npm/node_modules/@diriduzu/bot-line/index.js')
type Bot = { register(api: object): void; channel: { send(answer: object): Promise<unknown> } }

it('a bot waits while its memory cannot be read; once it is damaged, whoever may have been answered already is asked', async () => {
  const { createBotChannel } = (await import(BOT_LINE)) as { createBotChannel(kind: object): Bot }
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

it('whoever waited for an answer when the power went is told so, and nobody who had one', async () => {
  const memoryFile = path.join(folder, 'power.json')
  const begin = async () => {
    const { createBotChannel } = (await import(BOT_LINE)) as { createBotChannel(kind: object): Bot }
    const say = vi.fn(async () => undefined)
    const keepLine = vi.fn(async (_line: { onMessage(id: string, message: object): void }) => undefined)
    const read = async (message: object) => ({ ...message, message: async () => '多少钱' })
    const bot = createBotChannel({ id: 'x', openBot: () => ({ memoryFile, say, keepLine, read }) })
    const receiveChannelMessage = vi.fn(({ message }: { message(): Promise<string> }) => {
      void Promise.resolve().then(message)
      return { status: 'accepted', done: new Promise(() => {}) }
    })
    bot.register({
      config: { channels: { x: { accounts: { main: {} } } } },
      logger: { warn: vi.fn(), error: vi.fn() },
      onStop: vi.fn(),
      receiveChannelMessage,
    })
    await vi.waitFor(() => expect(keepLine).toHaveBeenCalled())
    return { ...bot, say, ...keepLine.mock.calls[0]![0] }
  }
  const { onMessage, channel } = await begin()
  onMessage('1', { senderId: 'zhang', groupId: 'flats', messageId: 'm1' })
  onMessage('2', { senderId: 'li', messageId: 'm2' })
  onMessage('3', { senderId: 'chen', messageId: 'm3' })
  const readBegun = () => (JSON.parse(fs.readFileSync(memoryFile, 'utf8')) as { begun: object[] }).begun
  await vi.waitFor(() => expect(readBegun()).toHaveLength(3))
  await channel.send({ accountId: 'main', to: 'li', replyTo: '', message: '1,280万' })
  // What a task tells somebody is no answer.
  await channel.send({ accountId: 'main', to: 'user:chen', message: '每日汇总' })

  const { say } = await begin()
  await vi.waitFor(() => expect(say).toHaveBeenCalledTimes(2))
  const told = (say.mock.calls as unknown as [{ to: string; replyTo: string; text: string }][]).map(
    ([answer]) => answer,
  )
  expect(told).toMatchObject([
    { to: 'flats', replyTo: 'm1', text: expect.stringContaining('请再发一次') },
    { to: 'chen', replyTo: '', text: expect.stringContaining('请再发一次') },
  ])
  expect(readBegun()).toEqual([])
})
