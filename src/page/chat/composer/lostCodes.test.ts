import { effectScope, ref } from 'vue'
import { expect, it } from 'vitest'
import { useLostCodes } from './lostCodes.ts'

it('keeps whole each code that was scanned while no field took it, for the agent that it was meant for', () => {
  const scope = effectScope()
  const agentId = ref('a')
  const { lostCodes, forgetLostCodes } = scope.run(() => useLostCodes(agentId, () => true))!
  const field = document.body.appendChild(document.createElement('textarea'))
  const type = (...keys: string[]) => {
    for (const key of keys)
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ctrlKey: key === 'c' }))
  }
  type(...'6901234000016', 'Enter', ...'SF1025', 'Enter', 'Enter', ' ', 'Enter', 'c', 'Enter', '3')
  field.focus()
  type('0', 'Enter')
  field.blur()
  type('Enter')
  expect(lostCodes.value).toEqual(['6901234000016', 'SF1025'])
  agentId.value = 'b'
  expect(lostCodes.value).toEqual([])
  agentId.value = 'a'
  forgetLostCodes()
  expect(lostCodes.value).toEqual([])
  scope.stop()
  field.remove()
})
