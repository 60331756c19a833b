import { spawnSync } from 'node:child_process'
import { findBrowser } from '../src/shell/chromium/findBrowser.ts'
import { giveUp, say } from './prepare.mjs'

const find = () => findBrowser({ platform: process.platform, env: process.env })
const hasCommand = (name: string) => spawnSync(name, ['--version'], { stdio: 'ignore' }).status === 0

/** The client's window is an installed browser's. Without one: install it where that is possible, else say what is missing. */
export function ensureBrowser(): string {
  const found = find()
  if (found) return found
  const isRoot = process.getuid?.() === 0
  if (process.platform === 'linux' && hasCommand('apt-get')) {
    if (!isRoot) giveUp('No browser found for the window. Install one with: sudo apt-get install chromium')
    say('Installing Chromium for the window …')
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('apt-get', ['update', '-qq'], { stdio: 'inherit', env })
    // The fonts are for Chinese text: a machine without a browser rarely has them.
    spawnSync('apt-get', ['install', '-y', '-qq', 'chromium', 'fonts-noto-cjk'], { stdio: ['ignore', 'ignore', 'inherit'], env })
    const installed = find()
    if (installed) return installed
  }
  return giveUp('No browser found for the window. Install Chromium, Google Chrome or Microsoft Edge, or name one in QUELVAR_BROWSER.')
}
