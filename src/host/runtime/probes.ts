import { machine } from '../core/machine.ts'
import { decodeChildProcessBuffer } from './outputText.ts'

/** A short question to another program. Its answer is the trimmed standard output; a failed probe answers nothing. */
export type Probe = { command: string; args: string[]; timeoutMs: number; env?: NodeJS.ProcessEnv; verbatim?: boolean }

/**
 * Look-ups yield their probes instead of running them, so the same rules can answer at once, for callers that
 * cannot wait, or beside the event loop, so that the window never freezes.
 */
export type Probing<T> = Generator<Probe, T, string>

const optionsOf = ({ timeoutMs, env, verbatim }: Probe) => ({
  env: env ?? machine().env,
  timeout: timeoutMs,
  windowsHide: true,
  windowsVerbatimArguments: verbatim ?? false,
})

function runProbeNow(probe: Probe): string {
  try {
    const { status, stdout } = machine().spawnSync(probe.command, probe.args, {
      ...optionsOf(probe),
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return status === 0 ? decodeChildProcessBuffer(stdout).trim() : ''
  } catch {
    return ''
  }
}

const LAST_OUTPUT_MS = 500

function runProbe(probe: Probe): Promise<string> {
  return new Promise((resolve) => {
    try {
      const child = machine().spawn(probe.command, probe.args, {
        ...optionsOf(probe),
        stdio: ['ignore', 'pipe', 'ignore'],
      })
      const chunks: Buffer[] = []
      child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk))
      child.on('error', () => resolve(''))
      const answer = (code: number | null) =>
        resolve(code === 0 ? decodeChildProcessBuffer(Buffer.concat(chunks)).trim() : '')
      child.on('close', answer)
      // What a shell's profile starts can hold the pipe open for as long as it lives.
      child.on('exit', (code) => {
        setTimeout(answer, code === 0 ? LAST_OUTPUT_MS : 0, code)
      })
    } catch {
      resolve('')
    }
  })
}

export function answerNow<T>(steps: Probing<T>): T {
  let step = steps.next()
  while (!step.done) step = steps.next(runProbeNow(step.value))
  return step.value
}

export async function answerAside<T>(steps: Probing<T>): Promise<T> {
  let step = steps.next()
  while (!step.done) step = steps.next(await runProbe(step.value))
  return step.value
}
