import { isMac, isWindows } from '../core/machine.ts'
import { runCommandSync } from './commands.ts'

/** The host stands still meanwhile. */
const LIMIT = { timeout: 5000 }
const ask = (command: string, ...args: string[]) => runCommandSync(command, args, LIMIT)

/** A Mac without the developer tools has a program of this name that only asks people to install them. */
const isInvitation = (command: string): boolean =>
  isMac() && ask('which', command).stdout.trim() === `/usr/bin/${command}` && ask('xcode-select', '-p').status !== 0

/** The command that runs Python on this machine; empty when there is none. */
export const resolvePythonCommand = (): string =>
  (isWindows() ? ['python', 'py'] : ['python3', 'python']).find((command) => {
    if (isInvitation(command)) return false
    const { status, error } = ask(command, '--version')
    return status === 0 && !error
  }) ?? ''
