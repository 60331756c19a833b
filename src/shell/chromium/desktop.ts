import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Clipboard, Opener } from '../index.ts'
import { askProgram, startProgram, type Command } from './programs.ts'
import type { SessionRules } from './storageSession.ts'
import type { ShellWindow } from './window.ts'

/** A browser in front keeps running under the opener's name, so one that has not failed by then has accepted. */
const ACCEPTED_AFTER_MS = 3000

function runOpener(env: NodeJS.ProcessEnv, command: Command): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = startProgram(command, env, ['ignore', 'ignore', 'pipe'])
    let errors = ''
    const timer = setTimeout(resolve, ACCEPTED_AFTER_MS)
    child.stderr?.on('data', (chunk) => {
      if (errors.length < 2000) errors += chunk
    })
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

export function planOpening(target: string, platform = process.platform): Command {
  if (platform === 'darwin') return { program: '/usr/bin/open', args: [target] }
  if (platform !== 'win32') return { program: 'xdg-open', args: [target] }
  return {
    program: 'powershell.exe',
    args: [
      '-NoProfile',
      '-WindowStyle',
      'Hidden',
      '-Command',
      'Start-Process -FilePath $env:QUELVAR_TARGET -ErrorAction Stop',
    ],
    env: { QUELVAR_TARGET: target },
  }
}

/**
 * The explorer reads its own command line, and opens the user's documents when the whole word stands in quotation marks.
 * No name there can hold one, and a backslash before the closing one would take it away.
 */
const planExplorer = (file: string): Command => ({
  program: 'explorer.exe',
  args: [`/select,"${file.replaceAll('/', '\\').replace(/\\+$/, '')}"`],
  verbatim: true,
})

export function planShowing(file: string, platform = process.platform): Command {
  if (platform === 'win32') return planExplorer(file)
  if (platform === 'darwin') return { program: '/usr/bin/open', args: ['-R', file] }
  return {
    program: 'dbus-send',
    args: [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${pathToFileURL(file).href.replaceAll(',', '%2C')}`,
      'string:',
    ],
  }
}

/** Who double-clicks a link or a folder means one window. */
const SAME_WISH_MS = 1000

export function createOpener(env: NodeJS.ProcessEnv, platform = process.platform): Opener {
  let last: { wish: string; at: number; done: Promise<void> } | undefined
  const run = (command: Command) => {
    const wish = JSON.stringify(command)
    const at = performance.now()
    if (!last || last.wish !== wish || at - last.at > SAME_WISH_MS) last = { wish, at, done: runOpener(env, command) }
    return last.done
  }
  const open = (target: string) => run(planOpening(target, platform))
  return {
    openExternal: open,
    openPath: (file) =>
      open(file).then(
        () => '',
        (error: Error) => error.message,
      ),
    showItemInFolder: async (file) => {
      const command = planShowing(file, platform)
      if (platform === 'darwin') return run(command)
      // The explorer answers 1 also when all went well.
      if (platform === 'win32') return run(command).catch(() => undefined)
      await askProgram(command, { env, timeoutMs: ACCEPTED_AFTER_MS }).catch(() => open(path.dirname(file)))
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
    readText: async () =>
      String((await session.withPermission('clipboard-read', () => run('navigator.clipboard.readText()'))) ?? ''),
    writeText: async (text) => {
      await session.withPermission('clipboard-write', () =>
        run(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
      )
    },
  }
}
