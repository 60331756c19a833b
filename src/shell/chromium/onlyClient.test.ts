import fs, { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { becomeOnlyClient, type OnlyClient } from './onlyClient.ts'

let folder: string
const clients: Array<OnlyClient | undefined> = []
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'quelvar-test-'))
})
afterEach(() => {
  for (const client of clients.splice(0)) client?.release()
  rmSync(folder, { recursive: true })
})
const start = async () => {
  const client = await becomeOnlyClient(folder)
  clients.push(client)
  return client
}

it.each([
  ['nothing before', undefined],
  ['a client that was killed', '{"pid":99999999,"port":9,"key":"ab"}'],
  ['a note that was cut off', ''],
])(
  'of two that start at once, after %s, one comes up, and the other one asks it to show its window',
  async (_name, note) => {
    if (note !== undefined) writeFileSync(path.join(folder, 'client.json'), note)
    const starts = [start(), start()]
    const first = await Promise.race(starts)
    const show = vi.fn(() => true)
    first!.onAsked(show)
    expect((await Promise.all(starts)).filter(Boolean)).toEqual([first])
    expect(await start()).toBeUndefined()
    expect(show).toHaveBeenCalledTimes(2)

    first!.release()
    expect(readdirSync(folder)).toEqual([])
    expect(await start()).toBeDefined()
  },
)

it('stays the only one while a scanner holds its note', async () => {
  const show = vi.fn(() => true)
  ;(await start())!.onAsked(show)
  const until = Date.now() + 300
  const { readFileSync } = fs
  const read = vi.spyOn(fs, 'readFileSync').mockImplementation(((...given: Parameters<typeof readFileSync>) => {
    if (Date.now() < until) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    return readFileSync(...given)
  }) as typeof readFileSync)
  syncBuiltinESMExports()
  try {
    expect(await start()).toBeUndefined()
  } finally {
    read.mockRestore()
    syncBuiltinESMExports()
  }
  expect(show).toHaveBeenCalledOnce()
})

it('starts although the folder takes no note', async () => {
  mkdirSync(path.join(folder, 'client.json'))
  expect(await start()).toBeDefined()
  expect(readdirSync(folder)).toEqual(['client.json'])
  rmSync(folder, { recursive: true })
  expect(await start()).toBeDefined()
  writeFileSync(folder, '')
})
