import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeGatewayControlRpc } from '#host/gateway/controlConnection.ts'
import { clearCurrentDashboardUrl } from '#host/gateway/consoleAddress.ts'
import { foreseeGatewayStart } from '#host/gateway/foreseenStart.ts'
import { onboard, stopGateway } from '#host/gateway/commandRequests.ts'
import { startGateway } from '#host/gateway/startRequest.ts'
import { machine } from '#host/core/machine.ts'
import { buildEnv, invalidatePathCache } from '#host/runtime/environment.ts'
import { ensureBundledDiriDuzuRuntimeInstalled } from '#host/runtime/runtimeInstall.ts'
import { resolveManagedDiriDuzuRuntimeInfoSync } from '#host/runtime/packagedRuntime.ts'
import { createGatewayClientFixture, findFreePort } from '../test/gatewayClientFixture.ts'

const RUNS = 5
/** From the client's first picture, at which it foresees the start, to the page's request: the least that was seen. */
const FORESEEN_MS = 210
const median = (times: number[]) => times.sort((left, right) => left - right)[Math.floor(times.length / 2)]!

async function waitForConsole(url: string): Promise<void> {
  for (;;) {
    try {
      if ((await fetch(url)).ok) return
    } catch {
      await new Promise((resolve) => {
        setTimeout(resolve, 5)
      })
    }
  }
}

/** What a user waits for who starts the gateway by hand. */
async function startByHand(port: number): Promise<number> {
  const startedAt = performance.now()
  const child = spawn(process.execPath, [resolveManagedDiriDuzuRuntimeInfoSync()!.cliPath, 'gateway', 'run'], {
    env: buildEnv(),
    stdio: 'ignore',
  })
  await waitForConsole(`http://127.0.0.1:${port}`)
  const time = performance.now() - startedAt
  child.kill()
  await once(child, 'exit')
  return time
}

async function startByClient(): Promise<number> {
  const startedAt = performance.now()
  const answer = await startGateway({ reason: 'bench' })
  const time = performance.now() - startedAt
  if (!answer.success || !answer.serviceAccessible) throw new Error(answer.error || 'the console does not answer')
  const stopped = await stopGateway()
  if (!stopped.success) throw new Error(stopped.error)
  return time
}

/** From the page's start request to a console that answers, on a machine whose gateway is installed and stopped. */
export async function run(): Promise<
  Array<{ name: string; value: number; unit: string; yardstick?: { name: string; value: number }; aim?: string }>
> {
  const host = createGatewayClientFixture()
  machine().env.TMPDIR = machine().tmpDir
  try {
    const port = await findFreePort()
    host.setGateway({ port })
    // The setup's steps before the first start: the gateway is installed, the user's PATH is looked up, the first files are written.
    await ensureBundledDiriDuzuRuntimeInstalled()
    await invalidatePathCache()
    await onboard({ apiKey: 'bench' })
    const first = await startByClient()
    const byHand: number[] = []
    const byClient: number[] = []
    for (let at = 0; at < RUNS; at++) {
      byHand.push(await startByHand(port))
      foreseeGatewayStart()
      await new Promise((resolve) => {
        setTimeout(resolve, FORESEEN_MS)
      })
      byClient.push(await startByClient())
    }
    const yardstick = { name: 'the gateway program started by hand', value: median(byHand) }
    const aim = 'at most 1.5 times'
    return [
      { name: 'start request to ready console', value: median(byClient), unit: 'ms', yardstick, aim },
      {
        name: 'the same for the very first start, which installs the service',
        value: first,
        unit: 'ms',
        yardstick,
        aim: 'at most 2.5 times',
      },
    ]
  } finally {
    closeGatewayControlRpc()
    clearCurrentDashboardUrl()
    host.release()
  }
}
