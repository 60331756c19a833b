/*
 * Checks when `useOwnTemporaryFolder` puts the client's own folder in place of the machine's
 * `tmpDir`, and when it leaves that alone. Each test starts as Linux and notes the shared folder
 * first, to compare with afterwards.
 */
import fs from 'node:fs'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { resolveWindowsGatewayLockInfo } from '../gateway/lockFile.ts'
import { buildEnv } from '../runtime/environment.ts'
import { clientPaths } from './clientHome.ts'
import { machine, useMachine } from './machine.ts'
import { useOwnTemporaryFolder } from './temporaryFolder.ts'

let fixture: HostFixture
let shared: string
beforeEach(() => {
  fixture = createHostFixture({ platform: 'linux' })
  shared = machine().tmpDir
})
afterEach(() => fixture.release())

it('gives host and gateway a temporary folder that no other user shares, and the lock lies in it', () => {
  useOwnTemporaryFolder()
  const { tmpDir } = machine()
  expect(tmpDir).toBe(clientPaths().BRIMLET_TEMPORARY_DIR)
  // Open to its owner alone, unlike a shared temporary folder.
  expect(fs.statSync(tmpDir).mode & 0o777).toBe(0o700)
  expect(buildEnv().TMPDIR).toBe(tmpDir)
  expect(resolveWindowsGatewayLockInfo().lockPath).toMatch(`${tmpDir}/diriduzu/gateway.`)
})

it("stays with the system's folder where the home takes none, and where users have one of their own anyway", () => {
  fs.mkdirSync(clientPaths().BRIMLET_HOME, { recursive: true })
  // A plain file under the folder's name keeps the folder from being made.
  fs.writeFileSync(clientPaths().BRIMLET_TEMPORARY_DIR, '')
  useOwnTemporaryFolder()
  useMachine({ platform: 'darwin' })
  // With the obstacle gone, only the platform can be the reason that `tmpDir` stays.
  fs.rmSync(clientPaths().BRIMLET_TEMPORARY_DIR)
  useOwnTemporaryFolder()
  expect(machine().tmpDir).toBe(shared)
})
