import type { Machine } from '#host/core/machine.ts'

/** System tools of another platform: the first name that the command line holds gives the recorded output. */
export function recordedTools(outputs: Record<string, string | (() => string)>) {
  const lines: string[] = []
  const spawnSync = ((command: string, args: string[]) => {
    const line = [command, ...args].join(' ')
    lines.push(line)
    const output = Object.entries(outputs).find(([name]) => line.includes(name))?.[1] ?? ''
    return { status: 0, stdout: typeof output === 'string' ? output : output(), stderr: '' }
  }) as unknown as Machine['spawnSync']
  return { spawnSync, lines }
}
