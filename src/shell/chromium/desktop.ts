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

/**
 * Of a file this opens the very one: "合同[1].docx" would be a pattern to the command for addresses, and "合同1.docx" open.
 * Windows has no program for many an ending, ".md" among them. Its own desktop lets people choose one then, and so does this.
 * The path travels as a variable, so that nothing in a name can become a command.
 */
const OPEN_ON_WINDOWS = `$target = $env:QUELVAR_TARGET
if (Test-Path -LiteralPath $target) {
  try { Invoke-Item -LiteralPath $target -ErrorAction Stop } catch {
    if (Test-Path -LiteralPath $target -PathType Container) { throw }
    Start-Process -FilePath rundll32.exe -ArgumentList ('shell32.dll,OpenAs_RunDLL ' + $target) -ErrorAction Stop
  }
} else { Start-Process -FilePath $target -ErrorAction Stop }`
/** What the system says itself is written for programmers, and on Windows in signs of its own. */
const NOT_OPENED = '系统没能打开它，可能还没有安装能打开这类文件的应用'

export function planOpening(target: string, platform = process.platform): Command {
  if (platform === 'darwin') return { program: '/usr/bin/open', args: [target] }
  if (platform !== 'win32') return { program: 'xdg-open', args: [target] }
  return {
    program: 'powershell.exe',
    args: ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', OPEN_ON_WINDOWS],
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
        () => NOT_OPENED,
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
