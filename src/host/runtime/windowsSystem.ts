import fs from 'node:fs'
import path from 'node:path'
import { isWindows, machine } from '../core/machine.ts'

/** The host's own spelling of the PATH variable: Windows has "Path", but a parent process may have changed it. */
export const getWindowsPathEnvKey = () =>
  Object.keys(machine().env).find((key) => key.toLowerCase() === 'path') ?? 'Path'

export function getWindowsSystemRoot(): string {
  const { env } = machine()
  return isWindows() ? (env.SystemRoot || env.windir || '').trim() || 'C:\\Windows' : ''
}

export function expandWindowsEnvVars(text: string): string {
  const { env } = machine()
  return text.replace(
    /%([^%]+)%/g,
    (_whole, name: string) => env[name] ?? env[name.toUpperCase()] ?? env[name.toLowerCase()] ?? '',
  )
}

/** The real path of what exists, else the empty text. Quotes around the path are dropped. */
export function normalizeExistingWindowsPath(rawPath: string): string {
  const file = rawPath.trim().replace(/^"+|"+$/g, '')
  if (file === '' || !fs.existsSync(file)) return ''
  try {
    return fs.realpathSync.native(file)
  } catch {
    return file
  }
}

/** A system tool by its full path, so that no program of the same name on the PATH takes its place. */
export function getWindowsSystemExecutablePath(toolName: string): string {
  const name = toolName.trim()
  if (!isWindows() || name === '') return name
  const root = getWindowsSystemRoot()
  return (
    normalizeExistingWindowsPath(name) ||
    [path.join(root, 'System32', name), path.join(root, 'Sysnative', name), path.join(root, name)].find((file) =>
      fs.existsSync(file),
    ) ||
    name
  )
}

export const getWindowsPowerShellExecutablePath = () =>
  getWindowsSystemExecutablePath(path.join('WindowsPowerShell', 'v1.0', 'powershell.exe'))

/** The interpreter's own variable wins: some companies move it. */
export const getWindowsCommandInterpreter = () =>
  machine().env.ComSpec?.trim() || getWindowsSystemExecutablePath('cmd.exe')
