import { spawnSync } from 'node:child_process'
import { ensureBrowser } from './browser.mjs'
import { ROOT, say } from './prepare.mjs'

/** Every check and every test, each step in plain sight; the first that fails ends the run. */
const steps: Array<[title: string, script: string, ...args: string[]]> = [
  ['Checking types, lint and import rules', 'scripts/check.ts'],
  ['Building', 'scripts/build.ts'],
  ['Running the tests', 'node_modules/vitest/vitest.mjs', 'run', '--project', 'node', '--project', 'page'],
  ['Using the client from first launch to first reply', 'scripts/journeys.ts'],
]

const browser = ensureBrowser()
for (const [title, script, ...args] of steps) {
  say(`\n${title} …`)
  const { status } = spawnSync(process.execPath, [script, ...args], {
    cwd: ROOT,
    stdio: 'inherit',
    env: { ...process.env, QUELVAR_BROWSER: browser },
  })
  if (status !== 0) {
    say(`\nFailed: ${title}.`)
    process.exit(1)
  }
}
say('\nEverything passed.')
