// @ts-check
// Looked for before the packages are installed: nobody waits a minute to read that something else is missing.
import { spawnSync } from 'node:child_process'
import { findBrowser } from '../src/shell/chromium/findBrowser.mjs'
import { giveUp, say } from './prepare.mjs'

const find = () => findBrowser({ platform: process.platform, env: process.env })
/** @param {string} name */
const hasCommand = (name) => spawnSync(name, ['--version'], { stdio: 'ignore' }).status === 0
/** A machine without a browser rarely has letters for Chinese text, and would show boxes. */
const PACKAGES = ['chromium', 'fonts-noto-cjk']

/** The client's window is an installed browser's. Without one: install it where that is possible, else say what is missing. */
export function ensureBrowser() {
  const found = find()
  if (found) return found
  const isRoot = process.getuid?.() === 0
  if (process.platform === 'linux' && hasCommand('apt-get')) {
    if (!isRoot)
      giveUp(
        `No browser found for the window. Install one, with fonts for Chinese text: sudo apt-get install ${PACKAGES.join(' ')}`,
      )
    say('Installing Chromium for the window …')
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('apt-get', ['update', '-qq'], { stdio: 'inherit', env })
    spawnSync('apt-get', ['install', '-y', '-qq', ...PACKAGES], { stdio: ['ignore', 'ignore', 'inherit'], env })
    const installed = find()
    if (installed) return installed
  }
  return giveUp(
    'No browser found for the window. Install Chromium, Google Chrome or Microsoft Edge, or name one in QUELVAR_BROWSER.',
  )
}
