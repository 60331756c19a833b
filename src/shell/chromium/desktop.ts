import { execFile, spawn } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Clipboard, Opener } from '../index.ts'
import type { SessionRules } from './storageSession.ts'
import type { ShellWindow } from './window.ts'

/** A browser in front keeps running under the opener's name, so one that has not failed by then has accepted. */
const ACCEPTED_AFTER_MS = 3000

function runOpener(env: NodeJS.ProcessEnv, program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env, detached: true, stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true })
    let errors = ''
    const timer = setTimeout(resolve, ACCEPTED_AFTER_MS)
    child.stderr.on('data', (chunk) => { if (errors.length < 2000) errors += chunk })
    child.on('error', (error) => {
      clearTimeout(timer)
      reject(new Error(`The system's opener could not be started: ${error.message}`))
    })
    child.on('exit', (code) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(errors.trim() || `The system's opener failed with code ${code}`))
    })
    child.unref()
  })
}

export function createOpener(env: NodeJS.ProcessEnv, platform = process.platform): Opener {
  const open = (target: string) => {
    if (platform === 'darwin') return runOpener(env, '/usr/bin/open', [target])
    // The text travels as a variable: inside a command line it could become a command.
    if (platform === 'win32') return runOpener({ ...env, QUELVAR_TARGET: target }, 'powershell.exe', ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', 'Start-Process -FilePath $env:QUELVAR_TARGET -ErrorAction Stop'])
    return runOpener(env, 'xdg-open', [target])
  }
  return {
    openExternal: open,
    openPath: (file) => open(file).then(() => '', (error: Error) => error.message),
    showItemInFolder: async (file) => {
      if (platform === 'darwin') return runOpener(env, '/usr/bin/open', ['-R', file])
      // The explorer answers 1 also when all went well.
      if (platform === 'win32') return runOpener(env, 'explorer.exe', [`/select,${file}`]).catch(() => undefined)
      const isShown = await new Promise<boolean>((resolve) => {
        execFile('dbus-send', [
          '--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', 'org.freedesktop.FileManager1.ShowItems',
          `array:string:${pathToFileURL(file).href.replaceAll(',', '%2C')}`, 'string:',
        ], { env, timeout: ACCEPTED_AFTER_MS }, (error) => resolve(!error))
      })
      return isShown ? undefined : open(path.dirname(file))
    },
  }
}

/** The browser owns a way to the clipboard on every system; it only wants to believe that its page is in front. */
export function createClipboard(window: () => ShellWindow | undefined, session: SessionRules): Clipboard {
  const run = async (expression: string) => {
    const current = window()
    if (!current || current.host.isDestroyed()) throw new Error('There is no window to reach the clipboard through')
    return current.runAsFocused(expression)
  }
  return {
    readText: async () => String(await session.withPermission('clipboard-read', () => run('navigator.clipboard.readText()')) ?? ''),
    writeText: async (text) => { await session.withPermission('clipboard-write', () => run(`navigator.clipboard.writeText(${JSON.stringify(text)})`)) },
  }
}
