import { Worker } from 'node:worker_threads'

/**
 * Runs a script that computes for seconds on end in a thread of its own, so that the host goes on answering.
 * The script finds its input in `workerData` and posts one answer; what it throws fails the call.
 */
export const runInThread = <Result>(script: URL, input: unknown, options: { maxMemoryMb?: number } = {}): Promise<Result> =>
  new Promise((resolve, reject) => {
    const thread = new Worker(script, {
      workerData: input, ...(options.maxMemoryMb ? { resourceLimits: { maxOldGenerationSizeMb: options.maxMemoryMb } } : {}),
    })
    thread.once('message', resolve)
    thread.once('error', reject)
    thread.once('exit', () => reject(new Error('后台处理意外中止')))
  })
