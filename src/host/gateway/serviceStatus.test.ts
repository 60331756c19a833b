import fs from 'node:fs'
import path from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import type { Machine } from '../core/machine.ts'
import { writeBrimletSetupState } from '../runtime/setupState.ts'
import { checkGatewayServiceStatus, getWindowsGatewayStartupEntryPath } from './serviceStatus.ts'

let host: HostFixture
let asked: string[]
afterEach(() => host.release())

/** Answers of the system's tools, by the first word that the command line holds; other commands fail. */
function useTools(platform: NodeJS.Platform, answers: Record<string, string> = {}) {
  asked = []
  const spawnSync = ((command: string, args: string[]) => {
    const line = [command, ...args].join(' ')
    asked.push(line)
    const found = Object.entries(answers).find(([word]) => line.includes(word))
    return { status: found ? 0 : 1, stdout: found?.[1] ?? '', stderr: '' }
  }) as unknown as Machine['spawnSync']
  host = createHostFixture({ platform, spawnSync })
}

const startupFolder = () =>
  path.join(host.home, 'AppData', 'Roaming', 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup')
function writeFiles(folder: string, ...names: string[]) {
  fs.mkdirSync(folder, { recursive: true })
  for (const name of names) fs.writeFileSync(path.join(folder, name), '')
}

describe('on Windows', () => {
  it.each([
    [
      'a task whose script is gone',
      { '/Query': 'TaskName' },
      [],
      [],
      {
        mode: 'scheduled-task',
        installed: false,
        loaded: true,
        ready: false,
        broken: true,
        brokenReason: 'gateway-cmd-missing',
        taskActionDetected: false,
        source: 'local-inspection',
      },
    ],
    [
      'a task that only PowerShell sees',
      { 'Get-ScheduledTask': 'note\n{"execute":"","arguments":" /c x "}' },
      ['gateway.cmd'],
      [],
      {
        mode: 'scheduled-task',
        installed: true,
        loaded: true,
        broken: false,
        taskActionDetected: true,
        source: 'powershell-task-inspection',
      },
    ],
    [
      'a task without an action',
      { 'Get-ScheduledTask': '{"execute":"","arguments":""}' },
      [],
      [],
      { mode: 'missing', loaded: false, broken: false },
    ],
    [
      'a numbered startup entry',
      {},
      ['gateway.cmd'],
      ['DiriDuzu Gateway (2).cmd', 'DiriDuzu Gateway Old.cmd'],
      { mode: 'startup-entry', installed: true, loaded: true },
    ],
    ['nothing', {}, ['gateway.cmd'], [], { mode: 'missing', installed: false, loaded: false, startupEntryPath: '' }],
  ])('tells %s', (_name, answers, homeFiles, startupFiles, expected) => {
    useTools('win32', answers as Record<string, string>)
    writeFiles(clientPaths().DIRIDUZU_HOME, ...homeFiles)
    if (startupFiles.length > 0) writeFiles(startupFolder(), ...startupFiles)
    expect(checkGatewayServiceStatus()).toMatchObject(expected)
  })

  it('prefers the startup entry without a number', () => {
    useTools('win32')
    writeFiles(startupFolder(), 'DiriDuzu Gateway (1).cmd', 'DiriDuzu Gateway.cmd')
    expect(path.basename(getWindowsGatewayStartupEntryPath())).toBe('DiriDuzu Gateway.cmd')
  })

  it('asks no tool after the migration, unless it is forced', () => {
    useTools('win32', { '/Query': 'TaskName' })
    writeBrimletSetupState({ windowsGatewayForegroundMigrationVersion: 'foreground-run-v1' })
    expect(checkGatewayServiceStatus()).toMatchObject({ mode: 'foreground-managed', loaded: false })
    expect(asked).toEqual([])
    expect(checkGatewayServiceStatus({ forceLegacyProbe: true })).toMatchObject({
      mode: 'scheduled-task',
      loaded: true,
    })
  })
})

it('on macOS asks the system only about an agent that is installed', () => {
  useTools('darwin')
  expect(checkGatewayServiceStatus()).toEqual({ installed: false, loaded: false, ready: false })
  expect(asked).toEqual([])
  writeFiles(path.join(host.home, 'Library', 'LaunchAgents'), 'ai.diriduzu.gateway.plist')
  expect(checkGatewayServiceStatus()).toEqual({ installed: true, loaded: false, ready: false })
  expect(asked).toEqual([expect.stringMatching(/^launchctl print .*ai\.diriduzu\.gateway$/)])
})
