/*
 * Checks that the setup state, a JSON record in the client's home, takes up new marks, recovers
 * from a damaged file and survives the sudden death of its writer. The first cases use a fixture
 * home with the clock held at 7, so `updatedAt` can be compared exactly. The last one kills child
 * processes that write in homes of their own, and then reads each record from here.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { readBrimletSetupState, writeBrimletSetupState } from './setupState.ts'

let host: HostFixture
beforeEach(() => {
  host = createHostFixture({ now: () => 7 })
})
afterEach(() => host.release())

it('lays new marks over the stored ones, one level deep', () => {
  expect(readBrimletSetupState()).toEqual({})
  writeBrimletSetupState({
    legacyAgentCleanupDone: true,
    quelvarHomeRuntimeAgentPathRewrite: { saved: true, replacements: 2 },
  })
  // The nested record is replaced as a whole and not merged, while the mark that is not named here
  // stays.
  const state = writeBrimletSetupState({ quelvarHomeRuntimeAgentPathRewrite: { saved: false, replacements: 0 } })
  expect(state).toEqual({
    legacyAgentCleanupDone: true,
    quelvarHomeRuntimeAgentPathRewrite: { saved: false, replacements: 0 },
    updatedAt: 7,
  })
  expect(readBrimletSetupState()).toEqual(state)
  expect(fs.readFileSync(clientPaths().BRIMLET_SETUP_STATE_PATH, 'utf8')).toBe(`${JSON.stringify(state, null, 2)}\n`)
})

it('starts anew from what is no record, and keeps that aside', () => {
  writeBrimletSetupState({})
  // Cut off within `true`, the way an interrupted write would leave it.
  fs.writeFileSync(clientPaths().BRIMLET_SETUP_STATE_PATH, '{"legacyAgentCleanupDone": tr')
  expect(readBrimletSetupState()).toEqual({})
  expect(writeBrimletSetupState({ legacyAgentCleanupAt: 1 })).toEqual({ legacyAgentCleanupAt: 1, updatedAt: 7 })
  // Both the read and the write came after the damage, yet only one file is kept aside.
  expect(fs.readdirSync(clientPaths().BRIMLET_HOME).filter((name) => name.includes('damaged'))).toHaveLength(1)
})

it('is never torn by a killed client', async () => {
  const script = fileURLToPath(new URL('../../../test/writeSetupState.ts', import.meta.url))
  await Promise.all(
    [0, 2, 4, 6, 8, 10].map(async (delay) => {
      const homeDir = path.join(host.home, `killed-after-${delay}`)
      fs.mkdirSync(homeDir)
      const writer = spawn(process.execPath, [script], {
        env: { ...process.env, HOME: homeDir },
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      // Ends the child even if a wait below fails before the regular kill is reached.
      onTestFinished(() => {
        writer.kill('SIGKILL')
      })
      await once(writer.stdout, 'data')
      await pause(delay)
      writer.kill('SIGKILL')
      await once(writer, 'exit')
      // Nothing is awaited between this switch and `goBack`, so the cases running side by side
      // cannot see each other's home.
      const goBack = useMachine({ homeDir })
      // A torn file would read as an empty record without this list; the full length shows that a
      // whole one was there.
      expect(readBrimletSetupState().diriDuzuChannelResetErrors).toHaveLength(2000)
      goBack()
    }),
  )
})
