import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { writeGatewayPackage } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine, type Machine } from '../core/machine.ts'
import { buildEnv, getEnhancedPath, getPreferredWindowsNodeBinInfoSync, invalidatePathCache } from './environment.ts'
import { getWindowsPersistentPathEntriesSync, readWindowsNvmSettingsSync } from './scriptRuntimeScan.ts'
import { isDiriDuzuCommandLike } from './commands.ts'
import {
  getWindowsDiriDuzuCommandCandidates,
  prepareWindowsSpawn,
  resolvePlannedStart,
  resolveWindowsDiriDuzuCommand,
} from './windowsCommands.ts'
import { buildWindowsCmdInvocation } from './commandLine.ts'
import { isWindowsDiriDuzuCommand, preferWindowsDiriDuzuCommandPath } from './gatewayPackage.ts'
import { getWindowsSystemExecutablePath } from './windowsSystem.ts'

/** A Windows machine on a folder of this one: system tools answer from a record instead of running. */
let host: HostFixture
let ran: string[]
let answers: Record<string, string>
const at = (...parts: string[]) => path.join(host.home, ...parts)
const put = (file: string, content = '') => {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content)
  return file
}
/** A runtime folder whose node.exe answers that version. */
const putNode = (folder: string, version: string) => {
  answers[put(path.join(folder, 'node.exe'))] = version
}
const putShim = (folder: string, version: string, name = 'diriduzu.cmd') => {
  writeGatewayPackage(folder, version)
  return put(path.join(folder, name), '@"%~dp0\\node.exe" "%~dp0\\node_modules\\diriduzu\\diriduzu.mjs" %*')
}

beforeEach(async () => {
  answers = {}
  ran = []
  const answer = (command: string, args: string[]) => {
    const line = [path.basename(command), ...args].join(' ')
    ran.push(line)
    const text = answers[command] ?? Object.entries(answers).find(([part]) => line.includes(part))?.[1]
    return { status: text === undefined ? 1 : 0, stdout: Buffer.from(text ?? '') }
  }
  const spawnSync = answer as unknown as Machine['spawnSync']
  const spawn = ((command: string, args: string[]) => {
    const { status, stdout } = answer(command, args)
    const child = Object.assign(new EventEmitter(), { stdout: new EventEmitter() })
    setImmediate(() => {
      child.stdout.emit('data', stdout)
      child.emit('close', status)
    })
    return child
  }) as unknown as Machine['spawn']
  host = createHostFixture({ platform: 'win32', spawnSync, spawn })
  Object.assign(machine().env, {
    Path: at('onpath'),
    APPDATA: at('AppData', 'Roaming'),
    LOCALAPPDATA: at('AppData', 'Local'),
    PROGRAMFILES: at('Programs'),
    SystemRoot: at('Windows'),
  })
  delete machine().env.PATH
})
afterEach(() => host.release())

/** Forgets what the test before has found. */
const lookAnew = () => invalidatePathCache()

describe('the scan for a script runtime', () => {
  it.each([
    ['the newest that meets the requirement, wherever it is', { Programs: 'v20.11.0', kept: 'v22.16.1' }, 'kept'],
    ['the newest when none does', { Programs: 'v20.11.0', kept: 'v21.0.0' }, 'kept'],
    ['the first of equal ones', { Programs: 'v22.16.0', kept: 'v22.16.5' }, 'Programs'],
  ])('takes %s', async (_case, versions, expected) => {
    const folders = { Programs: at('Programs', 'nodejs'), kept: at('AppData', 'Roaming', 'nvm-root', 'v22.1.0') }
    put(
      at('AppData', 'Roaming', 'nvm', 'settings.txt'),
      'root: nowhere\r\nROOT: %APPDATA%/nvm-root\r\npath: \r\narch: 64',
    )
    for (const [place, version] of Object.entries(versions)) putNode(folders[place as keyof typeof folders], version)
    fs.mkdirSync(at('onpath'))
    await lookAnew()
    expect(readWindowsNvmSettingsSync().root).toBe(at('AppData', 'Roaming', 'nvm-root'))
    expect(getPreferredWindowsNodeBinInfoSync()?.dir).toBe(fs.realpathSync(folders[expected as keyof typeof folders]))
  })
})

it('builds the PATH from system, registry and host, each folder once', async () => {
  answers['HKCU'] =
    `\r\nHKEY_CURRENT_USER\\Environment\r\n    Path    REG_EXPAND_SZ    %APPDATA%\\mine; ${at('onpath')};;\r\n`
  answers['HKLM'] = '    Path    REG_SZ    C:\\machine'
  await lookAnew()
  expect(getWindowsPersistentPathEntriesSync()).toEqual([
    `${at('AppData', 'Roaming')}\\mine`,
    at('onpath'),
    'C:\\machine',
  ])
  const entries = getEnhancedPath().split(';')
  expect(entries[0]).toBe(at('Windows', 'System32'))
  expect(entries.slice(-3)).toEqual([`${at('AppData', 'Roaming')}\\mine`, at('onpath'), 'C:\\machine'])
  expect(buildEnv({ PATH: 'mine' })).toMatchObject({ Path: getEnhancedPath(), PATH: getEnhancedPath() })
  const before = ran.length
  buildEnv()
  expect(ran).toHaveLength(before)
})

it('recognises the gateway in every form, and nothing that lies beside it', () => {
  const shim = putShim(at('npm'), '2026.6.1', 'gateway.bat')
  put(at('npm', 'npm.cmd'), '@node npm-cli.js')
  put(at('npm', 'client.exe'), 'node_modules/diriduzu')
  const other = put(at('other', 'cli.js'))
  put(at('other', 'package.json'), '{"name":"other"}')
  const known = [
    'diriduzu',
    'DIRIDUZU',
    'C:\\x\\diriduzu.cmd',
    '"C:/x/DiriDuzu.exe"',
    shim,
    at('npm', 'node_modules', 'diriduzu', 'diriduzu.mjs'),
  ]
  const unknown = ['', 'C:\\x\\diriduzu.bat', at('npm', 'npm.cmd'), at('npm', 'client.exe'), other, 'npm']
  expect(known.filter((command) => !isDiriDuzuCommandLike(command))).toEqual([])
  expect(unknown.filter(isWindowsDiriDuzuCommand)).toEqual([])
})

it('replaces a shim without an extension by its twin', () => {
  const shim = put(at('bin', 'diriduzu'))
  expect(preferWindowsDiriDuzuCommandPath(shim)).toBe(shim)
  put(`${shim}.exe`)
  expect(preferWindowsDiriDuzuCommandPath(`"${shim}"`)).toBe(`${shim}.exe`)
  put(`${shim}.cmd`)
  expect(preferWindowsDiriDuzuCommandPath(shim)).toBe(`${shim}.cmd`)
})

describe('the gateway command of a Windows machine', () => {
  it.each([
    [['2026.5.0', '2026.6.1'], 1],
    [['2026.6.2', '2026.6.1'], 1],
    [['2026.5.0', '2026.6.2'], 1],
    [['2026.6.2', '2026.5.0'], 0],
  ])('of versions %j it is number %i', async (versions, expected) => {
    const shims = versions.map((version, index) => putShim(at(`place${index}`), version))
    answers['where.exe diriduzu'] = shims.join('\r\n')
    await lookAnew()
    expect(resolveWindowsDiriDuzuCommand()).toBe(shims[expected])
    const asked = ran.length
    expect(resolveWindowsDiriDuzuCommand()).toBe(shims[expected])
    expect(ran).toHaveLength(asked)
  })

  it("is the client's own runtime as soon as that is installed, else an executable of unknown version, else the bare name", async () => {
    await lookAnew()
    expect(resolveWindowsDiriDuzuCommand()).toBe('diriduzu')
    const lone = put(at('lone', 'diriduzu.exe'))
    answers['where.exe diriduzu'] = lone
    expect(resolveWindowsDiriDuzuCommand()).toBe(lone)
    const packageRoot = writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
    ran = []
    expect(resolveWindowsDiriDuzuCommand()).toBe(path.join(packageRoot, 'diriduzu.mjs'))
    expect(ran).toEqual([])
  })

  it("is looked for in the runtime's folder first", () => {
    expect(getWindowsDiriDuzuCommandCandidates('X').slice(0, 4)).toEqual([
      'X/diriduzu.cmd',
      'X/diriduzu.exe',
      'X/diriduzu',
      at('AppData', 'Roaming', 'npm', 'diriduzu.cmd'),
    ])
  })
})

describe('starting other commands', () => {
  it('hands scripts to the interpreter as one quoted line', () => {
    const script = put(at('my tools', 'run.bat'))
    const line = `""${script}" "a&b" plain "" "say ""hi""""`
    expect(prepareWindowsSpawn(script, ['a&b', 'plain', '', 'say "hi"'])).toEqual({
      command: 'cmd.exe',
      args: ['/d', '/s', '/c', line],
      shell: false,
      verbatim: true,
    })
    const byName = prepareWindowsSpawn('tool', ['a&b'])
    expect(byName).toEqual({ command: 'tool', args: ['a&b'], shell: true })
    expect(resolvePlannedStart(byName)).toEqual({
      command: 'cmd.exe',
      args: ['/d', '/s', '/c', '"tool "a&b""'],
      verbatim: true,
    })
    expect(buildWindowsCmdInvocation('C:\\a b\\x.cmd', ['(1)'])).toBe('"C:\\a b\\x.cmd" "(1)"')
  })

  it('starts programs and the package manager without it', async () => {
    const program = put(at('my tools', 'run.exe'))
    expect(prepareWindowsSpawn(`"${program}"`, ['a&b'])).toEqual({ command: program, args: ['a&b'], shell: false })
    const folder = at('Programs', 'nodejs')
    putNode(folder, 'v24.1.0')
    await lookAnew()
    expect(prepareWindowsSpawn('npm', ['ci']).shell).toBe(true)
    const script = put(path.join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js'))
    expect(prepareWindowsSpawn('NPM.cmd', ['ci'])).toEqual({
      command: path.join(folder, 'node.exe'),
      args: [script, 'ci'],
      shell: false,
    })
  })

  it('finds system tools in the Windows folder', () => {
    const tool = put(at('Windows', 'System32', 'reg.exe'))
    expect(getWindowsSystemExecutablePath('reg.exe')).toBe(tool)
    expect(getWindowsSystemExecutablePath('none.exe')).toBe('none.exe')
  })
})
