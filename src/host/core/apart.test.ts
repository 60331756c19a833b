import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, expect, it, vi } from 'vitest'
import { runApart } from './apart.ts'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'apart-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

/** A script whose work is this. */
function scriptOf(name: string, work: string): URL {
  const file = path.join(folder, `${name}.mjs`)
  const workApart = JSON.stringify(new URL('./apart.ts', import.meta.url).href)
  fs.writeFileSync(file, `import { workApart } from ${workApart}\nworkApart(async (job) => { ${work} })`)
  return pathToFileURL(file)
}

it('a script gets its job and its bytes, and what it throws fails the call', async () => {
  const measure = scriptOf('measure', 'return [job.name, job.bytes.at(-1), job.bytes.length]')
  const bytes = new Uint8Array(3_000_000).fill(7)
  expect(await runApart(measure, { name: '报价.pdf' }, { bytes })).toEqual(['报价.pdf', 7, 3_000_000])
  await expect(runApart(scriptOf('refuse', "throw new Error('文档受密码保护')"), {})).rejects.toThrow('文档受密码保护')
})

it('the host lives on when a script eats all memory, breaks its process, or never ends', async () => {
  const eat = scriptOf('eat', 'const all = []; for (;;) all.push(Array(1000).fill(all.length))')
  const failures = [
    runApart(eat, {}, { maxMemoryMb: 64 }),
    runApart(scriptOf('break', "process.kill(process.pid, 'SIGSEGV'); for (;;);"), {}),
    runApart(scriptOf('stay', 'for (;;);'), {}, { timeoutMs: 1000 }),
  ].map((run) => run.catch((error: Error) => error.message))
  expect(await Promise.all(failures)).toEqual(['后台处理意外中止', '后台处理意外中止', '处理超时'])
})

it('a script that never ends goes with a host that is killed', async () => {
  const note = path.join(folder, 'pid')
  const stay = scriptOf(
    'outlive',
    `process.getBuiltinModule('node:fs').writeFileSync(job.note, String(process.pid))
    process.kill(process.ppid, 'SIGKILL')
    for (;;);`,
  )
  const host = path.join(folder, 'host.mjs')
  const apart = JSON.stringify(new URL('./apart.ts', import.meta.url).href)
  const job = JSON.stringify({ note })
  fs.writeFileSync(host, `import { runApart } from ${apart}\nrunApart(new URL('${stay}'), ${job})`)
  expect(await once(spawn(process.execPath, [host]), 'exit')).toEqual([null, 'SIGKILL'])
  const pid = Number(fs.readFileSync(note, 'utf8'))
  expect(process.kill(pid, 0)).toBe(true)
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), { timeout: 20_000 })
})
