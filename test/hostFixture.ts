import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { useMachine, type Machine } from '#host/core/machine.ts'
import { useShell } from '#host/core/shellAccess.ts'
import { seeOwnProcessesOnly } from './ownProcesses.ts'

export type HostFixture = { home: string; release: () => void }

/** A machine of the test's own: a new home and temporary folder, an environment with nothing but a PATH, no foreign processes. */
export function createHostFixture(changes: Partial<Machine> = {}): HostFixture {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-test-'))
  const home = path.join(root, 'home')
  const tmpDir = path.join(root, 'tmp')
  const workDir = path.join(root, 'work')
  for (const dir of [home, tmpDir, workDir]) fs.mkdirSync(dir)
  const goBack = useMachine({
    homeDir: home,
    tmpDir,
    workDir,
    env: { PATH: process.env.PATH, HOME: home },
    spawnSync: seeOwnProcessesOnly(root),
    ...changes,
  })
  return {
    home,
    release() {
      goBack()
      useShell(undefined)
      fs.rmSync(root, { recursive: true, force: true, maxRetries: 3 })
    },
  }
}
