// @ts-check
import { execFile } from 'node:child_process'
import { ensureBrowser } from './browser.mjs'
import { runScript } from './with-node.mjs'

ensureBrowser()
await runScript('scripts/start.ts', process.argv.slice(2), { isTied: true })

// A killed npm cannot pass on that it was killed, and the shell between it and this process only waits.
if (process.env.npm_lifecycle_event && process.platform !== 'win32') {
  execFile('ps', ['-o', 'ppid=', '-o', 'args=', '-p', String(process.ppid)], (_error, row) => {
    const [, shellParent = '', command = ''] = /^\s*(\d+)\s+(.*)/.exec(row) ?? []
    const npm = command.startsWith('npm') ? process.ppid : Number(shellParent)
    if (npm > 1)
      setInterval(() => {
        if (!isRunning(npm)) process.exit(1)
      }, 500).unref()
  })
}

/** @param {number} pid */
function isRunning(pid) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === 'EPERM'
  }
}
