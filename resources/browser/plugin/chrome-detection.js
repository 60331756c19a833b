// Looks for the user's Chrome. The host and the gateway's plugin share this file, so that both judge alike.
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'

/** The first version in which the user can allow remote debugging of the running browser. */
const FIRST_SUPPORTED_MAJOR = 144

/** @returns the first existing candidate, or an empty text */
export function chromeExecutable(platform = process.platform, env = process.env, home = os.homedir(), exists = fs.existsSync) {
  try {
    return candidates(platform, env, home).find((file) => exists(file)) ?? ''
  } catch {
    return ''
  }
}

function candidates(platform, env, home) {
  if (platform === 'darwin') {
    const application = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
    return [application, path.posix.join(home, application)]
  }
  if (platform === 'win32') {
    return ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].map((name) => env[name]).filter(Boolean)
      .map((folder) => path.win32.join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'))
  }
  return ['/usr/bin/google-chrome', '/usr/bin/google-chrome-stable']
}

export const hasLocalChrome = (...machine) => chromeExecutable(...machine) !== ''

const runProgram = async (file, args, options) => (await promisify(execFile)(file, args, { encoding: 'utf8', windowsHide: true, ...options })).stdout

/** Reads the version without opening a browser window. */
async function readVersion(executable, platform, env, run) {
  if (platform === 'darwin') {
    const properties = path.posix.join(executable.slice(0, executable.indexOf('/Contents/')), 'Contents', 'Info.plist')
    return run('/usr/libexec/PlistBuddy', ['-c', 'Print :CFBundleShortVersionString', properties], { timeout: 4000 })
  }
  if (platform === 'win32') {
    const command = '(Get-Item -LiteralPath $env:QUELVAR_CHROME_VERSION_PATH).VersionInfo.ProductVersion'
    const options = { timeout: 5000, env: { ...env, QUELVAR_CHROME_VERSION_PATH: executable } }
    return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', command], options)
  }
  return /\d+(?:\.\d+)+/.exec(await run(executable, ['--version'], { timeout: 4000 }))?.[0] ?? ''
}

/** @returns {Promise<{ installed: boolean, supported: boolean, version: string, executable: string }>} */
export async function detectChrome({ platform = process.platform, env = process.env, home = os.homedir(), exists = fs.existsSync, run = runProgram } = {}) {
  const executable = chromeExecutable(platform, env, home, exists)
  if (!executable) return { installed: false, supported: false, version: '', executable: '' }
  const version = await readVersion(executable, platform, env, run).then((output) => String(output).trim(), () => '')
  const major = Number.parseInt(version, 10)
  // A Chrome that does not tell its version may still try.
  return { installed: true, supported: Number.isNaN(major) || major >= FIRST_SUPPORTED_MAJOR, version, executable }
}

/** Answers the state of Chrome at once most of the time: it is detected again only when it was installed or removed. */
export function createChromeWatch(detect = detectChrome, installed = hasLocalChrome) {
  let known
  let wasInstalled
  return async () => {
    const isInstalled = installed()
    if (!known || isInstalled !== wasInstalled) {
      wasInstalled = isInstalled
      known = detect()
    }
    const { executable: _, ...chrome } = await known
    return chrome
  }
}
