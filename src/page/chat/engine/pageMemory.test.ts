import { afterEach, expect, test, vi } from 'vitest'
import { createPageMemory, recallPageMemory } from './pageMemory.ts'

afterEach(() => localStorage.clear())

test('the host has at once what a killed browser had not written down yet', async () => {
  const onDisk: Record<string, string> = {}
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async ({ name, text }: { name: string; text: string }) => { onDisk[name] = text; return { success: true } },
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

test('without the host the page keeps it alone', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.stubGlobal('launcher', { pageMemoryKeep: async () => ({ success: false, error: 'disk full' }), pageMemoryLoad: async () => { throw new Error('gone') } })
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
    await new Promise((resolve) => { setTimeout(resolve) })
  }
  pageMemoryKeep.mockResolvedValueOnce({ success: false, error: 'disk full' })
  for (let time = 0; time < 4; time += 1) await keep()
  expect(pageMemoryKeep).toHaveBeenCalledTimes(2)
})
