import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { createPageMemory, recallPageMemory, storeAtRest } from './pageMemory.ts'

afterEach(() => localStorage.clear())

test('the host has at once what a killed browser had not written down yet', async () => {
  const onDisk: Record<string, string> = {}
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async ({ name, text }: { name: string; text: string }) => {
      onDisk[name] = text
      return { success: true }
    },
    pageMemoryLoad: async () => onDisk,
  })
  const memory = createPageMemory('turns:7')
  memory.keep('main', { body: 'first' })
  const written = { ...localStorage }
  memory.keep('main', { body: 'hello' })
  memory.keep('sales', { body: 'bye' })
  memory.keep('sales', undefined)

  localStorage.clear()
  for (const [key, text] of Object.entries(written)) localStorage.setItem(key, text)
  await recallPageMemory()
  const next = createPageMemory('turns:7')
  expect([next.take('main'), next.take('main'), next.take('sales')]).toEqual([{ body: 'hello' }, undefined, undefined])
})

test('the newer text holds, whichever side could not write it down', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const onDisk: Record<string, string> = {}
  let isDiskFull = false
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async ({ name, text }: { name: string; text: string }) => {
      if (!isDiskFull) onDisk[name] = text
      return { success: !isDiskFull, error: 'disk full' }
    },
    pageMemoryLoad: async () => onDisk,
  })
  const readNext = async () => {
    await recallPageMemory()
    return createPageMemory('turns:7').take('main')
  }
  const memory = createPageMemory('turns:7')
  memory.keep('main', { body: 'first' })
  isDiskFull = true
  memory.keep('main', { body: 'only here' })
  expect(await readNext()).toEqual({ body: 'only here' })
  isDiskFull = false
  const noRoom = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('quota')
  })
  memory.keep('main', { body: 'only there' })
  memory.keep('sales', { body: 'too' })
  expect(await readNext()).toEqual({ body: 'only there' })
  noRoom.mockRestore()

  // A power cut took the host's file: it gets back what still stands in the page's storage, though nothing has changed.
  memory.keep('main', { body: 'both' })
  delete onDisk['turns:7']
  expect(await readNext()).toEqual({ body: 'both' })
  memory.keep('main', { body: 'both' })
  expect(onDisk['turns:7']).toContain('both')
})

test('without the host the page keeps it alone', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async () => ({ success: false, error: 'disk full' }),
    pageMemoryLoad: async () => {
      throw new Error('gone')
    },
  })
  createPageMemory('turns:7').keep('main', { body: 'hello' })
  await recallPageMemory()
  expect(createPageMemory('turns:7').take('main')).toEqual({ body: 'hello' })
})

test('the host hears of a change once, and again only when it could not write it down', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const pageMemoryKeep = vi.fn(async () => ({ success: true, error: '' }))
  vi.stubGlobal('launcher', { pageMemoryKeep })
  const memory = createPageMemory('replies:7')
  const keep = async () => {
    memory.keep('main', { body: 'hello' })
    await new Promise((resolve) => {
      setTimeout(resolve)
    })
  }
  pageMemoryKeep.mockResolvedValueOnce({ success: false, error: 'disk full' })
  for (let time = 0; time < 4; time += 1) await keep()
  expect(pageMemoryKeep).toHaveBeenCalledTimes(2)
})

test('with an agent goes what other people on this machine had left for it, and nothing else', async () => {
  const onDisk: Record<string, string> = {}
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async ({ name, text }: { name: string; text: string }) => {
      onDisk[name] = text
      return { success: true }
    },
  })
  const colleague = createPageMemory('quelvar:drafts:8')
  colleague.keep('hiring', 'Call Wang Wei')
  colleague.keep('payroll', 'Wang Wei: (123.50)')
  createPageMemory('quelvar:openOrders:8').keep('hiring', 'paid')
  createPageMemory('quelvar:drafts:7').forget('hiring')

  const read = (key: string) => Object.keys(JSON.parse(onDisk[key]!)).filter(Boolean)
  expect([read('quelvar:drafts:8'), read('quelvar:openOrders:8')]).toEqual([['payroll'], ['hiring']])
})

test('who writes without a pause has all but the last second kept', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  let text = ''
  const stored: string[] = []
  const { note } = scope.run(() => storeAtRest(() => stored.push(text)))!
  for (const letter of 'steadily') {
    text += letter
    note('main')
    vi.advanceTimersByTime(250)
  }
  expect(stored).toEqual(['stea', 'steadily'])
  scope.stop()
  vi.useRealTimers()
})
