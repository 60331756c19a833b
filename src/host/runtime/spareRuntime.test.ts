import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScriptRuntimeShell, writeGatewayPackage } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { useShell } from '../core/shellAccess.ts'
import { prepareCommandSpawn } from './commands.ts'
import { prepareSpareRuntime, startInSpareRuntime } from './spareRuntime.ts'

let host: HostFixture
beforeEach(() => {
  host = createHostFixture()
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  useShell(createScriptRuntimeShell({ SCRIPT_SWITCH: '1' }))
})
afterEach(() => host.release())

const restart = () => startInSpareRuntime(prepareCommandSpawn('diriduzu', ['gateway', 'restart']), { ACCOUNT: '二' })

it('runs one command with its own arguments and nothing but its environment', async () => {
  expect(restart()).toBeUndefined()
  machine().env.EARLIER = '1'
  prepareSpareRuntime()
  const output = await text(restart()!.stdout!)
  expect(JSON.parse(output)).toEqual({ args: ['gateway', 'restart'], env: { ACCOUNT: '二', SCRIPT_SWITCH: '1' } })
  expect(restart()).toBeUndefined()
})

it.each([
  ['has died', (child: ChildProcess) => child.kill('SIGKILL'), [null, 'SIGKILL']],
  ['has lost its host', (child: ChildProcess) => child.stdin!.destroy(), [0, null]],
])('is gone when it %s, and the command starts in the ordinary way', async (_name, end, expected) => {
  const spawn = vi.spyOn(machine(), 'spawn')
  prepareSpareRuntime()
  const child = spawn.mock.results[0]!.value as ChildProcess
  end(child)
  expect(await once(child, 'exit')).toEqual(expected)
  expect(restart()).toBeUndefined()
})

it('is no failure where no gateway is installed', () => {
  fs.rmSync(clientPaths().BRIMLET_NODE_RUNTIME_HOME, { recursive: true })
  expect(() => prepareSpareRuntime()).not.toThrow()
})
