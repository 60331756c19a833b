import { expect, it } from 'vitest'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { ensureBrimletHome } from '../core/clientHome.ts'
import { machine, useMachine } from '../core/machine.ts'
import { buildEnv } from '../runtime/environment.ts'
import { noteServedAccount, runsReplacedRuntime } from './servedAccount.ts'

it("knows a gateway that was started behind the office's proxy, at home and back there", () => {
  const fixture = createConfigFixture()
  const { NODE_USE_ENV_PROXY: _, ...atHome } = machine().env
  const atWork = {
    ...atHome,
    NODE_USE_ENV_PROXY: '1',
    https_proxy: 'http://u:secret@proxy.example:3128/',
    no_proxy: 'localhost,10.*,<local>',
  }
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

    // A model that the office serves itself, which the proxy is not for.
    noteServedAccount()
    const serve = (...hosts: string[]) =>
      fixture.writeConfig({
        models: { providers: Object.fromEntries(hosts.map((host) => [host, { baseUrl: `http://${host}:8000/v1` }])) },
      })
    serve('api.example')
    expect(runsReplacedRuntime()).toBe(false)
    serve('api.example', '10.1.2.3', 'gpu-1')
    expect(runsReplacedRuntime()).toBe(true)
    expect(buildEnv().NO_PROXY).toBe('localhost,10.*,<local>,10.1.2.3,gpu-1')
  } finally {
    goBack()
    fixture.release()
  }
})
