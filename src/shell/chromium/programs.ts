import { execFile, spawn, type ChildProcess, type StdioOptions } from 'node:child_process'

/** A program of the system. Texts of others reach it as an argument or a variable, never as part of a script. */
export type Command = {
  program: string
  args: string[]
  env?: Record<string, string>
  /** Windows: the arguments are the command line as it stands, for programs that read it in their own way. */
  verbatim?: boolean
}

/**
 * Detached, a program outlives the client. On Windows that would mean "without any console": a PowerShell that has none
 * ends at once, with code 0 and nothing done. There programs outlive the client anyway.
 */
export const startOptions = ({ verbatim = false }: Pick<Command, 'verbatim'>, platform = process.platform) => ({
  detached: platform !== 'win32',
  windowsHide: true,
  windowsVerbatimArguments: verbatim,
})

/** Starts a program that goes on by itself. */
export const startProgram = (
  command: Command,
  env: NodeJS.ProcessEnv,
  stdio: StdioOptions,
  platform = process.platform,
): ChildProcess =>
  spawn(command.program, command.args, { env: { ...env, ...command.env }, stdio, ...startOptions(command, platform) })

export type AskOptions = { env: NodeJS.ProcessEnv; input?: string; timeoutMs?: number; maxBuffer?: number }

/** Runs a program to its end and answers what it printed. Fails with the program's exit code as `code`, and `killed` after the time limit. */
export function askProgram(
  { program, args, env: extra }: Command,
  { env, input = '', timeoutMs = 0, maxBuffer = 2 ** 20 }: AskOptions,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = execFile(
      program,
      args,
      { env: { ...env, ...extra }, timeout: timeoutMs, maxBuffer, windowsHide: true },
      (error, stdout) => {
        if (error) reject(error)
        else resolve(stdout)
      },
    )
    child.stdin?.on('error', () => undefined)
    child.stdin?.end(input)
  })
}
