// @ts-check
// node scripts/with-node.mjs SCRIPT [ARGUMENTS]: runs a script on the project's own Node.js.
import { spawn } from 'node:child_process'
import path from 'node:path'
import { forgetBrokenPackages, prepare, ROOT } from './prepare.mjs'

/**
 * With `isTied` the script hears by a 'disconnect' when this process is gone, however it ended.
 * @param {string} script @param {string[]} args @param {{ isTied?: boolean }} [options]
 */
export async function runScript(script, args, { isTied = false } = {}) {
  const node = await prepare()
  const child = spawn(node, [path.resolve(ROOT, script), ...args], {
    cwd: ROOT,
    stdio: isTied ? ['inherit', 'inherit', 'inherit', 'ipc'] : 'inherit',
    env: {
      ...process.env,
      PATH: `${path.dirname(node)}${path.delimiter}${process.env.PATH ?? ''}`,
      // Everything that this starts keeps its compiled modules there, which saves half of their loading time.
      NODE_COMPILE_CACHE: path.join(ROOT, '.cache', 'compiled'),
    },
  })
  // The child decides how it ends; this process only passes the wish on.
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP']))
    process.on(signal, () => child.kill(signal))
  /** @param {number} code */
  const end = (code) => {
    if (code === 0 || !forgetBrokenPackages()) process.exit(code)
    void runScript(script, args, { isTied })
  }
  child.once('error', () => end(1))
  child.once('exit', (code, signal) => end(code ?? (signal ? 1 : 0)))
}

const [script, ...args] = process.argv.slice(2)
if (script && process.argv[1]?.endsWith('with-node.mjs')) await runScript(script, args)
