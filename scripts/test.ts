import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { ensureBrowser } from './browser.mjs'
import { ROOT, say } from './prepare.mjs'

const browser = ensureBrowser()
const failed: string[] = []

/** Runs a script in plain sight; answers whether it passed. */
async function run(title: string, script: string, ...args: string[]): Promise<boolean> {
  say(`\n${title} …`)
  const step = spawn(process.execPath, [script, ...args], {
    cwd: ROOT,
    stdio: 'inherit',
    env: { ...process.env, QUELVAR_BROWSER: browser },
  })
  const [status] = await once(step, 'exit')
  if (status !== 0) failed.push(title)
  return status === 0
}

/** Every check and every test. Checking the page's types keeps one or two cores busy for long; the tests use the others. */
await Promise.all([
  run('Checking types, lint and import rules', 'scripts/check.ts'),
  run('Building', 'scripts/build.ts').then(
    (isBuilt) =>
      isBuilt &&
      run('Running the tests', 'node_modules/vitest/vitest.mjs', 'run', '--project', 'node', '--project', 'page'),
  ),
])
if (failed.length === 0) await run('Using the client from first launch to first reply', 'scripts/journeys.ts')
say(failed.length > 0 ? `\nFailed: ${failed.join('; ')}.` : '\nEverything passed.')
process.exitCode = failed.length > 0 ? 1 : 0
