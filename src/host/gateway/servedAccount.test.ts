import { expect, it } from 'vitest'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { ensureBrimletHome } from '../core/clientHome.ts'
import { machine, useMachine } from '../core/machine.ts'
import { noteServedAccount, runsReplacedRuntime } from './servedAccount.ts'

it("knows a gateway that was started behind the office's proxy, at home and back there", () => {
  const fixture = createConfigFixture()
  const { NODE_USE_ENV_PROXY: _, ...atHome } = machine().env
  const atWork = { ...atHome, NODE_USE_ENV_PROXY: '1', https_proxy: 'http://u:secret@proxy.example:3128/' }
  const goBack = useMachine({ env: atWork })
  try {
    ensureBrimletHome()
    noteServedAccount()
    expect(runsReplacedRuntime()).toBe(false)
    useMachine({ env: atHome })
    expect(runsReplacedRuntime()).toBe(true)
    noteServedAccount()
    useMachine({ env: atWork })
    expect(runsReplacedRuntime()).toBe(true)
  } finally {
    goBack()
    fixture.release()
  }
})
