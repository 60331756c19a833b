import { Worker } from 'node:worker_threads'

/**
 * Some seconds after a thread has ended, the host's own thread gives its memory back, and answers nobody meanwhile.
 * With little room for what lives briefly, that is soon done.
 */
const YOUNG_MEMORY_MB = 3

export type ThreadOptions = {
  maxMemoryMb?: number
  timeoutMs?: number
  /** Memory of the input that goes over instead of being copied, which takes 0.2 s for 20 MB. The host can't use it any more. */
  transfer?: ArrayBuffer[]
}

/**
 * Runs a script that computes for seconds on end in a thread of its own, so that the host goes on answering.
 * The script finds its input in `workerData` and posts one answer; what it throws fails the call.
 */
export const runInThread = <Result>(script: URL, input: unknown, options: ThreadOptions = {}): Promise<Result> =>
  new Promise((resolve, reject) => {
    const thread = new Worker(script, {
      workerData: input,
      transferList: options.transfer ?? [],
      resourceLimits: {
        maxYoungGenerationSizeMb: YOUNG_MEMORY_MB,
        ...(options.maxMemoryMb ? { maxOldGenerationSizeMb: options.maxMemoryMb } : {}),
      },
    })
    thread.once('message', resolve)
    thread.once('error', reject)
    const timer =
      options.timeoutMs &&
      setTimeout(() => {
        reject(new Error('处理超时'))
        void thread.terminate()
      }, options.timeoutMs)
    thread.once('exit', () => {
      if (timer) clearTimeout(timer)
      reject(new Error('后台处理意外中止'))
    })
  })
