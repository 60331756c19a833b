import { expect, test, vi } from 'vitest'
import { recallPageMemory } from '../../launcher/pageMemory.ts'
import { useHiddenFirstMessages } from './firstMessage.ts'

test('nobody sees what a new agent was told, also when the power went before the browser had noted it', async () => {
  const onDisk: Record<string, string> = {}
  vi.stubGlobal('launcher', {
    pageMemoryKeep: async ({ name, text }: { name: string; text: string }) => {
      onDisk[name] = text
      return { success: true }
    },
    pageMemoryLoad: async () => onDisk,
  })
  const told = '你的名字叫：晚高峰助理\n\n每天提醒店长'
  useHiddenFirstMessages().mark('evening', told)
  const hidden = useHiddenFirstMessages().read('evening')
  localStorage.clear()
  await recallPageMemory()
  expect([hidden.replaceAll(/\s+/g, ''), useHiddenFirstMessages().read('evening')]).toEqual([
    told.replaceAll(/\s+/g, ''),
    hidden,
  ])
})
