import fs from 'node:fs'
import path from 'node:path'
import { isWindows, machine } from '../core/machine.ts'
import { runCommandSync } from './commands.ts'
import { resolveDiriDuzuPackageRootFromCommandPath, resolveDiriDuzuPackageRootFromShim } from './gatewayPackage.ts'
import { resolveEffectiveDiriDuzuRuntimeInfoSync } from './packagedRuntime.ts'
import { realPathOf } from './scriptRuntimeScan.ts'
import { resolveWindowsDiriDuzuCommand } from './windowsCommands.ts'

/** Where the gateway's own modules lie. */

let cachedPackageRoot = ''

const isPackageRoot = (folder: string) =>
  folder !== '' && fs.existsSync(path.join(folder, 'package.json')) && fs.existsSync(path.join(folder, 'dist'))

/** The installed gateway package: the client's own, else one that the user installed. */
export function resolveDiriDuzuPackageRoot(): string {
  if (isPackageRoot(cachedPackageRoot)) return cachedPackageRoot
  const own = resolveEffectiveDiriDuzuRuntimeInfoSync({ allowAnyVersion: true })?.packageRoot ?? ''
  if (isPackageRoot(own)) return (cachedPackageRoot = own)
  const candidates = [own, ...listForeignPackageRoots()].filter((folder) => folder !== '')
  return (cachedPackageRoot =
    candidates.find((folder) => fs.existsSync(path.join(folder, 'dist', 'plugin-sdk', 'feishu.js'))) ??
    candidates.find(isPackageRoot) ??
    '')
}

function listForeignPackageRoots(): string[] {
  const { env, homeDir } = machine()
  const around = (command: string) => {
    const real = realPathOf(command)
    return real === '' ? [] : [path.dirname(real), path.resolve(real, '..', '..')]
  }
  if (isWindows()) {
    const command = resolveWindowsDiriDuzuCommand()
    return [
      ...(command === 'diriduzu' ? [] : [resolveDiriDuzuPackageRootFromCommandPath(command), ...around(command)]),
      env.APPDATA ? path.join(env.APPDATA, 'npm', 'node_modules', 'diriduzu') : '',
      path.join(homeDir, 'AppData', 'Roaming', 'npm', 'node_modules', 'diriduzu'),
    ]
  }
  const command = runCommandSync('sh', ['-lc', 'command -v diriduzu'], { timeoutMs: 5000 }).stdout.trim()
  return [
    ...(command === '' ? [] : [resolveDiriDuzuPackageRootFromShim(command), ...around(command)]),
    '/opt/homebrew/lib/node_modules/diriduzu',
    '/usr/local/lib/node_modules/diriduzu',
    ...['.npm-global', path.join('.local', 'node'), '.local'].map((folder) =>
      path.join(homeDir, folder, 'lib', 'node_modules', 'diriduzu'),
    ),
  ]
}

/** The gateway's builds put a hash behind a module's name: "device-pairing" may be `device-pairing-B3xk.js`. */
export function resolveDiriDuzuDistFileByPrefix(modulePrefix: string): string {
  const prefix = modulePrefix
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '')
  const packageRoot = prefix === '' ? '' : resolveDiriDuzuPackageRoot()
  if (packageRoot === '') return ''
  const dist = path.join(packageRoot, 'dist')
  const plain = path.join(dist, `${prefix}.js`)
  if (fs.existsSync(plain)) return plain
  try {
    const name = fs
      .readdirSync(dist)
      .filter((file) => file.startsWith(`${prefix}-`) && file.endsWith('.js'))
      .sort()[0]
    return name ? path.join(dist, name) : ''
  } catch {
    return ''
  }
}
