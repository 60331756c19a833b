/*
 * Tells whether the node in use on a Mac comes from nvm. A login shell names the node, its path
 * goes through realPathOf, and the result is held against nvm's folders.
 */
import path from 'node:path'
import { isMac, isWindows } from '../core/machine.ts'
import { sameRealPath } from '../core/paths.ts'
import { buildEnv, getPreferredWindowsNodeBinInfoSync } from './environment.ts'
import { answerNow, type Probing } from './probes.ts'
import { findNvmNodeBinPath, nvmHome, realPathOf } from './scriptRuntimeScan.ts'

/** The folder of the version manager's runtime. */
function getNvmNodeBinPathSync(): string {
  return isWindows() ? (getPreferredWindowsNodeBinInfoSync()?.dir ?? '') : answerNow(findNvmNodeBinPath())
}

/** The runtime that a login shell finds, so the user's profile counts. */
function getCurrentNodeCommandPathSync(): string {
  if (isWindows()) return ''
  const found = answerNow(
    (function* (): Probing<string> {
      return yield { command: 'sh', args: ['-lc', 'command -v node'], timeoutMs: 5000, env: buildEnv() }
    })(),
  )
  // The shell can also answer with an alias or a function name, so an answer that is not an
  // absolute path counts as no node.
  return path.isAbsolute(found) ? realPathOf(found) : ''
}

export function isCurrentNodeManagedByNvmSync(): boolean {
  const node = isMac() ? getCurrentNodeCommandPathSync() : ''
  // Systems other than macOS end here as well, with false.
  if (node === '') return false
  return (
    sameRealPath(path.dirname(node), getNvmNodeBinPathSync()) ||
    node.startsWith(nvmHome() + path.sep) ||
    path.dirname(node).split(path.sep).includes('.nvm')
  )
}
