// @ts-check
// Without types to strip: the scripts look for the browser before anything is installed, on whatever Node.js there is.
import { accessSync, constants } from 'node:fs'
import path from 'node:path'

/** @typedef {{ platform: NodeJS.Platform, env: NodeJS.ProcessEnv, isExecutable?: (file: string) => boolean }} Machine */

const NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'chromium-browser',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
]
// The distribution's start script only adds time and flags of its own; its program lies here.
const LINUX_PROGRAMS = [
  '/usr/lib/chromium/chromium',
  '/usr/lib64/chromium-browser/chromium-browser',
  '/opt/google/chrome/chrome',
  '/opt/microsoft/msedge/msedge',
]
const MAC_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
  (name) => `Applications/${name}.app/Contents/MacOS/${name}`,
)
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
]

/** @param {string} file */
const canRun = (file) => {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/**
 * The Chromium-family browser to drive: the one that `QUELVAR_BROWSER` names, else the first at the usual places.
 * @param {Machine} machine @returns {string | undefined}
 */
export function findBrowser({ platform, env, isExecutable = canRun }) {
  if (env['QUELVAR_BROWSER']) return env['QUELVAR_BROWSER']
  return listPlaces(platform, env).find(isExecutable)
}

/** @param {NodeJS.Platform} platform @param {NodeJS.ProcessEnv} env @returns {string[]} */
function listPlaces(platform, env) {
  if (platform === 'win32') {
    const roots = [env['PROGRAMFILES'], env['PROGRAMFILES(X86)'], env['LOCALAPPDATA']].filter(
      (root) => root !== undefined,
    )
    return roots.flatMap((root) => WINDOWS_PROGRAMS.map((program) => path.win32.join(root, program)))
  }
  const onPath = (env['PATH'] ?? '')
    .split(':')
    .filter(Boolean)
    .flatMap((folder) => NAMES.map((name) => path.posix.join(folder, name)))
  if (platform === 'darwin')
    return [
      ...['/', env['HOME'] ?? '/'].flatMap((root) => MAC_PROGRAMS.map((program) => path.posix.join(root, program))),
      ...onPath,
    ]
  return [...LINUX_PROGRAMS, ...onPath, '/snap/bin/chromium']
}

export const NO_BROWSER_TEXT = '没有找到可以显示窗口的浏览器。请先安装 Chromium、Google Chrome 或 Microsoft Edge。'
