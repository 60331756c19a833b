import { getCompileCacheDir } from 'node:module'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { messageOf } from './failures.ts'
import { machine } from './machine.ts'

type ApartOptions = {
  maxMemoryMb?: number
  timeoutMs?: number
  /** Joins the job under this name. Copying a large file would keep the host from answering. */
  bytes?: Uint8Array
}
type Answer = { result: unknown } | { failure: string }

/**
 * Runs a script that computes for seconds on end, or reads what others have made, in a process of its own: the host goes on
 * answering, and lives on when a file eats all memory or breaks its reader. The script calls `workApart`; what it throws fails
 * the call.
 */
export const runApart = <Result>(
  script: URL,
  job: object,
  { maxMemoryMb, timeoutMs, bytes }: ApartOptions = {},
): Promise<Result> =>
  new Promise((resolve, reject) => {
    const limits = maxMemoryMb ? [`--max-old-space-size=${maxMemoryMb}`] : []
    const worker = machine().spawn(process.execPath, [...limits, fileURLToPath(script)], {
      stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
      // Else it compiles its reader each time anew, which takes half of its start.
      env: { ...machine().env, NODE_COMPILE_CACHE: getCompileCacheDir() },
      windowsHide: true,
    })
    const timer =
      timeoutMs &&
      setTimeout(() => {
        reject(new Error('处理超时'))
        worker.kill('SIGKILL')
      }, timeoutMs)
    worker.once('message', (message) => {
      const answer = message as Answer
      if ('failure' in answer) reject(new Error(answer.failure))
      else resolve(answer.result as Result)
    })
    worker.once('error', reject)
    worker.once('close', () => {
      if (timer) clearTimeout(timer)
      reject(new Error('后台处理意外中止'))
    })
    worker.send({ job, hasBytes: bytes !== undefined })
    // It may have ended before it has read all.
    worker.stdin!.once('error', () => undefined)
    worker.stdin!.end(bytes)
  })

/** Systems tell that a parent has gone either by another parent's id, or by none that answers to the old one. */
const WATCH = `const { workerData: parent } = require('node:worker_threads')
const isThere = () => { try { return process.ppid === parent && process.kill(parent, 0) } catch { return false } }
setInterval(() => isThere() || process.kill(process.pid, 'SIGKILL'), 1000)`

/** In a script of `runApart`: does the job that it was started for. */
export function workApart<Job extends object>(work: (job: Job) => unknown): void {
  // A killed host sets no limit any more, and a file that never ends leaves this thread no moment to notice.
  new Worker(WATCH, { eval: true, workerData: process.ppid }).unref()
  const answer = (told: Answer) => process.send!(told, undefined, undefined, () => process.exit())
  process.once('message', (message) => {
    const { job, hasBytes } = message as { job: Job; hasBytes: boolean }
    const read = async () => (hasBytes ? { ...job, bytes: new Uint8Array(await buffer(process.stdin)) } : job)
    read()
      .then(work)
      .then(
        (result) => answer({ result }),
        (error: unknown) => answer({ failure: messageOf(error) }),
      )
  })
}
