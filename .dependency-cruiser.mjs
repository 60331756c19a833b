// Who may know whom: docs/architecture.md tells the reasons.
const test = '\\.test\\.ts$'
const forbid = (name, from, to, extra = {}) => ({
  name, severity: 'error', from: { path: from, pathNot: test, ...extra }, to: { path: to },
})

export default {
  forbidden: [
    forbid('shared-knows-only-itself', '^src/shared/', '^(src/(bridge|shell|host|page)|standins|test|scripts)/'),
    forbid('bridge-knows-shared', '^src/bridge/', '^(src/(shell|host|page)|standins|test|scripts)/'),
    forbid('shell-knows-shared', '^src/shell/', '^(src/(bridge|host|page)|standins|test|scripts)/'),
    forbid('host-keeps-off-the-page', '^src/host/', '^(src/page|standins|test|scripts)/'),
    {
      name: 'host-knows-the-shell-interface-only',
      severity: 'error',
      from: { path: '^src/host/', pathNot: [test, '^src/host/main\\.ts$'] },
      to: { path: '^src/shell/', pathNot: '^src/shell/index\\.ts$' },
    },
    forbid('page-keeps-off-the-machine', '^src/page/', '^(src/(host|shell)|standins|test|scripts)/'),
    { name: 'page-without-node', severity: 'error', from: { path: '^src/(page|shared|bridge)/', pathNot: test }, to: { dependencyTypes: ['core'] } },
    forbid('standins-stand-alone', '^standins/', '^(src|scripts|test)/'),
    { name: 'no-test-code-in-the-product', severity: 'error', from: { path: '^(src|standins)/', pathNot: test }, to: { path: test } },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    tsPreCompilationDeps: true,
    enhancedResolveOptions: { extensions: ['.ts', '.mjs', '.js', '.vue', '.json'], conditionNames: ['import', 'node', 'default'] },
  },
}
