import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { machine } from '#host/core/machine.ts'

const HOST = path.join(import.meta.dirname, '..', 'src', 'host')

export type Deed = {
  /** Of the host, as "agents/create.ts". */
  module: string
  call: string
  args: unknown[]
}

/**
 * Does something in a process of its own, on the present test's machine, and kills that process right before one of its
 * moves: of any file, since nothing is written in place, or only of whole folders. Answers whether it came that far.
 */
export async function doAndDie(
  { module, call, args }: Deed,
  move: number,
  { onlyFolders = false } = {},
): Promise<boolean> {
  const { homeDir, workDir, tmpDir } = machine()
  const script = `import fs from 'node:fs'
    import { useMachine } from ${JSON.stringify(path.join(HOST, 'core', 'machine.ts'))}
    import { ${call} } from ${JSON.stringify(path.join(HOST, module))}
    useMachine(${JSON.stringify({ homeDir, workDir, tmpDir })})
    const { renameSync } = fs
    let left = ${move}
    fs.renameSync = (from, to) => {
      if (${onlyFolders ? 'fs.statSync(from).isDirectory()' : 'from !== to'} && left-- === 0) process.kill(process.pid, 'SIGKILL')
      renameSync(from, to)
    }
    await ${call}(...${JSON.stringify(args)})
    process.exit()`
  const file = path.join(tmpDir, 'deed.mjs')
  fs.writeFileSync(file, script)
  const [code, signal] = await once(spawn(process.execPath, [file], { stdio: ['ignore', 'ignore', 'inherit'] }), 'exit')
  if (code !== 0 && signal !== 'SIGKILL') throw new Error(`${call} failed before it was killed`)
  return signal === 'SIGKILL'
}
