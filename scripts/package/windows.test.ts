import { spawn, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { compileScript } from './windows.ts'

const isInstalled = (program: string) => spawnSync(program, ['--version'], { stdio: 'ignore' }).error === undefined
const canTry = isInstalled('makensis') && isInstalled('wine')

/** Holds the client's runtime as a scanner does, until the file "release" is there. */
const HOLDER = String.raw`
Unicode true
Target amd64-unicode
RequestExecutionLevel user
SilentInstall silent
Section
  FileOpen $0 "$EXEDIR\client\quelvar-runtime.exe" r
  FileOpen $1 "$EXEDIR\held" w
  FileClose $1
  wait:
  Sleep 100
  IfFileExists "$EXEDIR\release" 0 wait
SectionEnd`

/** In Wine, which keeps Windows' rules for files in use. */
it.skipIf(!canTry)(
  'an update that is refused or cut off leaves the old client whole, and one that is not the new one',
  async () => {
    const root = fs.mkdtempSync(path.join(os.tmpdir(), 'installer-'))
    const env = {
      ...process.env,
      WINEPREFIX: path.join(root, 'wine'),
      WINEDEBUG: '-all',
      WINEDLLOVERRIDES: 'mscoree,mshtml=',
      DISPLAY: '',
    }
    const wine = (...line: string[]) => spawnSync('wine', line, { env, stdio: 'ignore', timeout: 50_000 }).status
    onTestFinished(() => {
      spawnSync('wineserver', ['-k'], { env })
      fs.rmSync(root, { recursive: true, force: true })
    })
    wine('winecfg', '/v', 'win10')
    const client = path.join(root, 'client')
    const PARTS = ['quelvar.exe', 'quelvar-runtime.exe', 'resources/app/out/host/main.js']
    const read = (folder: string) => PARTS.map((part) => fs.readFileSync(path.join(folder, part), 'latin1'))
    const [older, newer] = ['older', 'newer'].map((name) => {
      const tree = path.join(root, name)
      fs.mkdirSync(path.join(tree, 'resources/app/out/host'), { recursive: true })
      for (const part of PARTS) fs.writeFileSync(path.join(tree, part), name)
      compileScript('launcher.nsi', tree, path.join(tree, 'quelvar.exe'))
      fs.appendFileSync(path.join(tree, 'quelvar.exe'), name)
      const setup = path.join(root, `${name}-setup.exe`)
      compileScript('installer.nsi', tree, setup, 2)
      return { tree, install: () => wine(setup, '/S', `/D=Z:${client.replaceAll('/', '\\')}`) }
    }) as [{ tree: string; install: () => number }, { tree: string; install: () => number }]
    expect([older.install(), read(client)]).toEqual([0, read(older.tree)])

    fs.writeFileSync(path.join(root, 'holder.nsi'), HOLDER)
    spawnSync('makensis', ['-V1', `-XOutFile "${root}/holder.exe"`, path.join(root, 'holder.nsi')])
    const holder = spawn('wine', [path.join(root, 'holder.exe')], { env, stdio: 'ignore' })
    await expect.poll(() => fs.existsSync(path.join(root, 'held')), { timeout: 20_000 }).toBe(true)
    expect([newer.install(), read(client)]).toEqual([2, read(older.tree)])
    fs.writeFileSync(path.join(root, 'release'), '')
    await new Promise((resolve) => holder.once('exit', resolve))

    // The power went when the new resources were in place already, and the new runtime was not.
    fs.cpSync(newer.tree, path.join(client, 'new'), { recursive: true })
    fs.mkdirSync(path.join(client, 'old'))
    for (const part of ['resources', 'quelvar-runtime.exe'])
      fs.renameSync(path.join(client, part), path.join(client, 'old', part))
    fs.renameSync(path.join(client, 'new/resources'), path.join(client, 'resources'))
    wine(path.join(client, 'quelvar.exe'))
    expect(read(client)).toEqual(read(older.tree))

    expect([newer.install(), read(client)]).toEqual([0, read(newer.tree)])
    expect(fs.readdirSync(client).sort()).toEqual(['quelvar-runtime.exe', 'quelvar.exe', 'resources', 'uninstall.exe'])
  },
)
