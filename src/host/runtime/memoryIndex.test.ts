import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { copyGatewayPackage, createScriptRuntimeShell } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useShell } from '../core/shellAccess.ts'
import {
  drainMemoryIndexBootstrapQueue,
  fileContainsMemoryIndexMetaMarker,
  loadMemoryIndexBootstrapState,
  resolveMemoryIndexDbPath,
  resolveMissingMemoryIndexAgentIds,
  runMemoryIndexBootstrapNow,
  scheduleMemoryIndexBootstrap,
} from './memoryIndex.ts'

let host: HostFixture
beforeEach(() => {
  host = createHostFixture()
})
afterEach(() => host.release())

test('the marker is found wherever it stands, also across two pieces', () => {
  const file = path.join(host.home, 'index')
  const marker = Buffer.from('memory_index_meta_v1')
  const piece = 1024 * 1024
  for (const at of [0, piece - marker.length, piece - 1, piece - 7, 2 * piece - 3, 3 * piece + 5]) {
    const content = Buffer.alloc(at + marker.length)
    marker.copy(content, at)
    fs.writeFileSync(file, content)
    expect([at, fileContainsMemoryIndexMetaMarker(file)]).toEqual([at, true])
    fs.writeFileSync(file, content.subarray(0, -1))
    expect([at, fileContainsMemoryIndexMetaMarker(file)]).toEqual([at, false])
  }
  expect(fileContainsMemoryIndexMetaMarker(path.join(host.home, 'none'))).toBe(false)
})

test('the gateway builds the indexes that are missing, and a built one is not looked at again', async () => {
  useShell(createScriptRuntimeShell())
  copyGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  const agents = { list: [{ id: 'main' }, { id: 'helper' }] }
  fs.writeFileSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH, JSON.stringify({ agents }))
  expect(resolveMissingMemoryIndexAgentIds()).toEqual(['main', 'helper'])

  expect(scheduleMemoryIndexBootstrap({ reason: 'first', agentIds: [' helper ', 'helper'], delayMs: 60_000 })).toEqual({
    success: true,
    scheduled: true,
    reason: 'first',
    delayMs: 60_000,
    allAgents: false,
    agentIds: ['helper'],
  })
  scheduleMemoryIndexBootstrap({ agentIds: 'main', delayMs: 0 })
  await expect.poll(() => loadMemoryIndexBootstrapState().agents.main?.lastStatus, { timeout: 10_000 }).toBe('success')
  await drainMemoryIndexBootstrapQueue('rest')
  const { agents: known } = loadMemoryIndexBootstrapState()
  expect(known).toMatchObject({
    main: { initialized: true, lastStatus: 'success' },
    helper: { initialized: true, lastStatus: 'success' },
  })
  expect(await runMemoryIndexBootstrapNow()).toEqual({
    success: true,
    skipped: true,
    reason: 'dashboard-enter',
    agentIds: [],
  })

  // A changed index is scanned again, and the scan replaces what was known.
  fs.utimesSync(resolveMemoryIndexDbPath('main'), 1, 1)
  expect(resolveMissingMemoryIndexAgentIds(['main'])).toEqual([])
  expect(Object.keys(loadMemoryIndexBootstrapState().agents.main!).sort()).toEqual([
    'checkedAt',
    'fingerprint',
    'initialized',
  ])
})

test('a failed run is recorded for its agents and keeps what was known', async () => {
  const answer = await runMemoryIndexBootstrapNow({ reason: 'r', agentIds: ['a'] })
  expect(answer).toMatchObject({ success: false, agentIds: ['a'], error: expect.stringContaining('runtime 未就绪') })
  expect(loadMemoryIndexBootstrapState().agents.a).toMatchObject({
    initialized: false,
    lastStatus: 'failed',
    lastError: answer.error,
  })
})
