import { effectScope, ref } from 'vue'
import { expect, it } from 'vitest'
import { useLostLines } from './lostLines.ts'

it('keeps whole what was typed while no field took it, for the agent that it was meant for', () => {
  const scope = effectScope()
  const agentId = ref('a')
  const { lostLines, forgetLostLines } = scope.run(() => useLostLines(agentId, () => true))!
  const field = document.body.appendChild(document.createElement('textarea'))
  const type = (...keys: string[]) => {
    for (const key of keys)
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ctrlKey: key === 'c' }))
  }
  type(...'6901234000016', 'Enter', ...' 12.4', 'Backspace', '5', 'Enter', 'Enter', ' ', 'Enter', 'c', 'Enter', '3')
  field.focus()
  type('0', 'Enter')
  field.blur()
  type('Enter')
  expect(lostLines.value).toEqual(['6901234000016', '12.5'])
  agentId.value = 'b'
  expect(lostLines.value).toEqual([])
  agentId.value = 'a'
  forgetLostLines()
  expect(lostLines.value).toEqual([])
  scope.stop()
  field.remove()
})
