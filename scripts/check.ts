import { runJobs, tool } from './jobs.ts'

const TYPESCRIPT_ROOMS = ['src/shared', 'src/bridge', 'src/shell', 'src/host', 'standins', 'scripts']

// The native compiler is many times faster; single-file components still need the other one.
const passed = await runJobs([
  ...TYPESCRIPT_ROOMS.map((room) => tool(`types of ${room}`, 'typescript-native/bin/tsc', '-p', room)),
  tool('types of src/page', 'vue-tsc/bin/vue-tsc.js', '-p', 'src/page'),
  tool("types of the page's tests", 'vue-tsc/bin/vue-tsc.js', '-p', 'src/page/tsconfig.test.json'),
  tool('types of the other tests', 'typescript-native/bin/tsc', '-p', '.'),
  tool('lint', 'oxlint/bin/oxlint', '--deny-warnings'),
  tool('format (npm run format mends it)', 'oxfmt/bin/oxfmt', '--check'),
  tool(
    'who may know whom',
    'dependency-cruiser/bin/dependency-cruise.mjs',
    'src',
    'standins',
    '--config',
    '.dependency-cruiser.mjs',
  ),
])
process.exitCode = passed ? 0 : 1
