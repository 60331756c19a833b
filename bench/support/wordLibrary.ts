import { parentPort, workerData } from 'node:worker_threads'
import mammoth from 'mammoth'

/** What reads Word documents, by itself, in a thread like the client's. */
const { value } = await mammoth.extractRawText({ buffer: Buffer.from(workerData as Uint8Array) })
// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread has no origin
parentPort?.postMessage(value.length)
