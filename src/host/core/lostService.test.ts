import { expect, it } from 'vitest'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { explainLostService } from './lostService.ts'
import { machine, useMachine } from './machine.ts'

it('names the proxy that leads nowhere, without its password, and leaves a line that is down to the page', async () => {
  const fixture = createConfigFixture()
  const env = { ...machine().env, VITE_API_BASE_URL: 'http://127.0.0.1:9' }
  const goBack = useMachine({ env, now: () => 0 })
  try {
    expect(await explainLostService()).toBe('')
    useMachine({ env: { ...env, NODE_USE_ENV_PROXY: '1', https_proxy: 'http://u:secret@proxy.example:3128/' } })
    expect(await explainLostService()).toMatch(/^无法通过网络代理 proxy\.example:3128 连接/)
  } finally {
    goBack()
    fixture.release()
  }
})
