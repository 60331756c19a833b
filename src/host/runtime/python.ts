import { isWindows } from '../core/machine.ts'
import { runCommandSync } from './commands.ts'

/** The command that runs Python on this machine; empty when there is none. */
export const resolvePythonCommand = (): string =>
  (isWindows() ? ['python', 'py'] : ['python3', 'python']).find((command) => {
    const { status, error } = runCommandSync(command, ['--version'])
    return status === 0 && !error
  }) ?? ''
