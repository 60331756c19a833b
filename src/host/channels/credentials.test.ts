import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { resolveAgentChannelAccountId } from './bindings.ts'
import {
  clearChannelAllowFrom,
  readChannelAllowFrom,
  removeChannelPairingRequests,
  updateChannelAllowFrom,
} from './credentials.ts'
import {
  findWeixinDuplicateAccountIds,
  getLocalWeixinBotTokenList,
  listIndexedWeixinAccountIds,
  loadWeixinAccountData,
  registerWeixinAccountId,
  saveWeixinAccountData,
} from './weixinAccounts.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
  fs.mkdirSync(clientPaths().CREDENTIALS_DIR, { recursive: true })
})
afterEach(() => fixture.release())

const fileOf = (name: string) => path.join(clientPaths().CREDENTIALS_DIR, name)
const read = (name: string) => JSON.parse(fs.readFileSync(fileOf(name), 'utf8')) as unknown

it.each([
  [' Sales Bot ', 'Feishu', 'feishu-sales-bot'],
  ['', 'feishu', 'feishu-main'],
  ['销售', 'feishu', 'feishu-main'],
  ['--x--', '', 'x'],
])('the bot of agent "%s" on "%s" is %s', (agentId, channel, accountId) => {
  expect(resolveAgentChannelAccountId(agentId, channel)).toBe(accountId)
})

it('keeps who may write to a bot, and writes only what is new', () => {
  expect(updateChannelAllowFrom('feishu', 'a', () => [' ou_1', 'ou_2', '', 'ou_1'])).toBe(true)
  expect(read('feishu-a-allowFrom.json')).toEqual({ version: 1, allowFrom: ['ou_1', 'ou_2'] })
  expect(fs.statSync(fileOf('feishu-a-allowFrom.json')).mode & 0o777).toBe(0o600)
  expect(updateChannelAllowFrom('feishu', 'a', () => ['ou_1', 'ou_2'])).toBe(false)
  expect(updateChannelAllowFrom('feishu', 'a', () => ['ou_2', 'ou_1'])).toBe(true)
  expect([
    clearChannelAllowFrom('feishu', 'a'),
    clearChannelAllowFrom('feishu', 'b'),
    readChannelAllowFrom('feishu', 'a'),
  ]).toEqual([true, false, []])
  expect(fs.readdirSync(clientPaths().CREDENTIALS_DIR)).toEqual(['feishu-a-allowFrom.json'])
})

it('a list that is held for a moment is not taken for an empty one', () => {
  updateChannelAllowFrom('feishu', 'a', () => ['ou_1'])
  registerWeixinAccountId('one')
  const whileHeld = (change: () => unknown) => {
    const { readFileSync } = fs
    const reading = vi
      .spyOn(fs, 'readFileSync')
      .mockImplementationOnce(() => {
        throw Object.assign(new Error('held'), { code: 'EBUSY' })
      })
      .mockImplementation(readFileSync)
    expect(change).toThrow('held')
    reading.mockRestore()
  }
  whileHeld(() => updateChannelAllowFrom('feishu', 'a', (known) => [...known, 'ou_2']))
  whileHeld(() => registerWeixinAccountId('two'))
  expect([readChannelAllowFrom('feishu', 'a'), listIndexedWeixinAccountIds()]).toEqual([['ou_1'], ['one']])
})

it('an id that would lead to another folder has no file', () => {
  fs.writeFileSync(path.join(clientPaths().DIRIDUZU_HOME, 'x-allowFrom.json'), '{"allowFrom":["ou_1"]}')
  expect(readChannelAllowFrom('feishu', 'a/../../x')).toEqual([])
  expect(() => updateChannelAllowFrom('feishu', 'a/../../x', () => ['ou_2'])).toThrow('通道账号标识无效')
})

it('forgets only those who wait at the given accounts', () => {
  const requests = [{ id: '1', meta: { accountId: 'a' } }, { id: '2', meta: { accountId: 'b' } }, { id: '3' }]
  fs.writeFileSync(fileOf('feishu-pairing.json'), JSON.stringify({ version: 1, requests }))
  expect([
    removeChannelPairingRequests('feishu', ['default']),
    removeChannelPairingRequests('feishu', [' a ']),
  ]).toEqual([false, true])
  expect(read('feishu-pairing.json')).toEqual({ version: 1, requests: requests.slice(1) })
})

it('knows the Weixin bots of this client, and two that are one', () => {
  for (let number = 1; number <= 12; number++) {
    registerWeixinAccountId(`My.Bot ${number}`)
    saveWeixinAccountData(`my-bot-${number}`, {
      token: `token-${number}`,
      userId: number < 3 ? 'ann' : `user-${number}`,
    })
  }
  expect([
    registerWeixinAccountId('my-bot-1'),
    saveWeixinAccountData('my-bot-1', { token: '', userId: 'ann' }),
  ]).toEqual([false, false])
  expect(loadWeixinAccountData('My.Bot 1')).toMatchObject({
    token: 'token-1',
    userId: 'ann',
    savedAt: expect.stringMatching(/Z$/),
  })
  expect(getLocalWeixinBotTokenList()).toEqual(Array.from({ length: 10 }, (_, at) => `token-${12 - at}`))
  expect([
    findWeixinDuplicateAccountIds('my-bot-1', { userId: 'ann' }),
    findWeixinDuplicateAccountIds('new', { token: 'token-7' }),
    findWeixinDuplicateAccountIds('new', {}),
  ]).toEqual([['my-bot-2'], ['my-bot-7'], []])
})
