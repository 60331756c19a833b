import { runJobs, tool } from './jobs.ts'

const TYPESCRIPT_ROOMS = ['src/shared', 'src/bridge', 'src/shell', 'src/host', 'standins', 'scripts']

const passed = await runJobs([
  ...TYPESCRIPT_ROOMS.map((room) => tool(`types of ${room}`, 'typescript/bin/tsc', '-p', room)),
  tool('types of src/page', 'vue-tsc/bin/vue-tsc.js', '-p', 'src/page'),
  tool('types of the tests', 'vue-tsc/bin/vue-tsc.js', '-p', '.'),
  tool('lint', 'oxlint/bin/oxlint', '--deny-warnings'),
  tool('who may know whom', 'dependency-cruiser/bin/dependency-cruise.mjs', 'src', 'standins', '--config', '.dependency-cruiser.mjs'),
])
process.exitCode = passed ? 0 : 1
