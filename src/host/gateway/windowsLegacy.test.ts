import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort } from '../../../test/gatewayClientFixture.ts'
import { playWindowsTools } from '../../../test/windowsTools.ts'
import { clientPaths } from '../core/clientHome.ts'
import { readBrimletSetupState } from '../runtime/setupState.ts'
import { getWindowsGatewayStartupEntryCreatePath } from './serviceStatus.ts'
import {
  buildWindowsGatewayScheduledTaskForceCleanupScript,
  cleanupWindowsGatewayPartialUninstall,
  cleanupWindowsGatewayServiceRegistration,
  encodeWindowsPowerShellCommand,
  ensureWindowsGatewayForegroundMigrationOnce,
  hasGatewaySubcommandInCommandLine,
  inspectWindowsGatewayWrapperState,
  parseWindowsGatewayCommandScript,
  stopWindowsGatewayScheduledTask,
} from './windowsLegacy.ts'

// Real programs start and end here, which takes a busy machine its time.
vi.setConfig({ testTimeout: 60_000 })

let host: ReturnType<typeof createGatewayClientFixture>
let tools: ReturnType<typeof playWindowsTools>
beforeEach(() => {
  tools = playWindowsTools(() => host.home)
  host = createGatewayClientFixture(tools.machine)
})
afterEach(() => host.release())

const inHome = (name: string) => path.join(clientPaths().DIRIDUZU_HOME, name)
function writeStartupEntry(): string {
  fs.mkdirSync(
    path.join(host.home, 'AppData', 'Roaming', 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup'),
    { recursive: true },
  )
  fs.writeFileSync(getWindowsGatewayStartupEntryCreatePath(), '')
  return getWindowsGatewayStartupEntryCreatePath()
}

describe('the registration', () => {
  it.each([
    ['anybody', false, ['/Delete'], { success: true, promptedElevation: false, error: '' }],
    [
      'administrator',
      false,
      ['/Delete', 'elevated /Delete'],
      { success: true, promptedElevation: true, userDeclinedElevation: false },
    ],
    [
      'force-script',
      false,
      ['/Delete', 'elevated /Delete', 'force-script'],
      { success: true, removed: ['task:DiriDuzu Gateway'] },
    ],
    [
      'administrator',
      true,
      ['/Delete', 'elevated /Delete'],
      { success: false, userDeclinedElevation: true, error: expect.stringContaining('canceled by the user') },
    ],
  ] as const)('that %s may delete (refused: %s) goes by %j', async (deletedBy, isRefused, ran, expected) => {
    Object.assign(tools.task, { isRegistered: true, deletedBy, isRefused })
    expect(await cleanupWindowsGatewayServiceRegistration()).toMatchObject(expected)
    expect(tools.ran).toEqual(ran)
  })

  it('stays when it would take a prompt that nobody may see', async () => {
    Object.assign(tools.task, { isRegistered: true, deletedBy: 'administrator' })
    expect(await cleanupWindowsGatewayServiceRegistration({ allowElevation: false })).toMatchObject({
      success: false,
      error: 'ERROR: Access is denied.',
    })
    expect(tools.ran).toEqual(['/Delete'])
  })

  it('in the startup folder is only a file', async () => {
    const entry = writeStartupEntry()
    expect(await cleanupWindowsGatewayServiceRegistration()).toMatchObject({
      success: true,
      removed: [entry],
      attempts: [],
    })
    expect(tools.ran).toEqual([])
  })

  it('counts as stopped when it was not running', async () => {
    expect(await stopWindowsGatewayScheduledTask()).toMatchObject({ success: true, alreadyStopped: true, error: '' })
  })
})

it('the script for stubborn tasks fits into a command line and cannot be broken by a name', () => {
  const script = buildWindowsGatewayScheduledTaskForceCleanupScript({ taskName: "it's; calc" })
  expect(script).toContain("$taskName = 'it''s; calc'")
  // cmd.exe takes 8191 characters.
  expect(encodeWindowsPowerShellCommand(script).length).toBeLessThan(7500)
})

it("moves to the client's own run once, and records that only when it worked", async () => {
  fs.writeFileSync(inHome('gateway.cmd'), '')
  Object.assign(tools.task, { isRegistered: true, deletedBy: 'administrator', isRefused: true })
  const options = { allowElevation: true, log: true }
  expect(await ensureWindowsGatewayForegroundMigrationOnce(options)).toMatchObject({
    success: false,
    error: expect.stringContaining('canceled'),
  })
  expect(readBrimletSetupState().windowsGatewayForegroundMigrationVersion).toBeUndefined()
  tools.task.isRefused = false
  expect(await ensureWindowsGatewayForegroundMigrationOnce(options)).toMatchObject({ success: true, skipped: false })
  expect(await ensureWindowsGatewayForegroundMigrationOnce(options)).toMatchObject({
    skipped: true,
    reason: 'already-migrated',
  })
  expect(fs.existsSync(inHome('gateway.cmd'))).toBe(true)
  expect(host.readLog()).toMatch(/permission was not granted[^]*Administrator permission was used/)
})

it('a home without traces of earlier clients is marked at once', async () => {
  expect(await ensureWindowsGatewayForegroundMigrationOnce()).toMatchObject({
    success: true,
    reason: 'no-local-legacy-artifacts',
  })
  expect(readBrimletSetupState().windowsGatewayForegroundMigrationVersion).toBe('foreground-run-v1')
})

it('clears what an uninstall left, and ends the gateway that holds the port', async () => {
  const port = await findFreePort()
  host.setGateway({ port })
  expect(await cleanupWindowsGatewayPartialUninstall()).toMatchObject({
    success: true,
    skipped: true,
    reason: 'no-partial-uninstall-residue',
  })
  fs.writeFileSync(inHome('gateway-hidden.vbs'), '')
  const holder = spawn(process.execPath, [
    '-e',
    `require('node:http').createServer().listen(${port}, '127.0.0.1', () => console.log('ready')) // diriduzu gateway run`,
  ])
  await new Promise((resolve) => {
    holder.stdout.once('data', resolve)
  })
  const result = await cleanupWindowsGatewayPartialUninstall({ log: true })
  expect(result).toMatchObject({
    success: true,
    released: true,
    stopCommandAttempted: true,
    removedPaths: [inHome('gateway-hidden.vbs')],
    killedPids: [{ pid: holder.pid }],
  })
  expect(fs.existsSync(inHome('gateway-hidden.vbs'))).toBe(false)
})

it('reads the command scripts of earlier clients', () => {
  expect(parseWindowsGatewayCommandScript('@echo off\r\nrem x\r\nSET A=1\r\n\r\nnode "x" gateway\r\nnext')).toEqual({
    prefixLines: ['rem x', 'SET A=1'],
    commandLine: 'node "x" gateway',
  })
  expect(parseWindowsGatewayCommandScript('@ECHO OFF\nnode').commandLine).toBe('@ECHO OFF')
  expect(['a "gateway" run', 'Gateway', 'gateway-run', 'x\\gateway'].map(hasGatewaySubcommandInCommandLine)).toEqual([
    true,
    true,
    false,
    false,
  ])
  fs.writeFileSync(
    inHome('gateway.cmd'),
    `rem Brimlet hidden gateway wrapper\nwscript "${inHome('gateway-hidden.vbs').toUpperCase()}"`,
  )
  fs.writeFileSync(inHome('gateway-foreground.cmd'), 'node diriduzu gateway --port 1')
  expect(inspectWindowsGatewayWrapperState()).toMatchObject({ wrappedByBrimlet: true, knownCompatAuditIssue: true })
})
