import type { ChildProcess } from 'node:child_process'
import { logOutput, type LogStream } from '../core/launcherLog.ts'
import { createChildStreamTextDecoder } from '../runtime/outputText.ts'

const UNFINISHED_LINE_MS = 100
const LONGEST_UNFINISHED_LINE = 64 * 1024

/**
 * Hands on what a child prints, in whole lines: cut in the middle, a console address would not be found and a secret
 * not be hidden. A line that stays open follows after a moment.
 */
export function followChildOutput(child: ChildProcess, listener: (type: LogStream, text: string) => void): void {
  for (const type of ['stdout', 'stderr'] as const) {
    const decode = createChildStreamTextDecoder()
    let open = ''
    let timer: NodeJS.Timeout | undefined
    const handOn = (end = open.length) => {
      clearTimeout(timer)
      timer = undefined
      const text = open.slice(0, end)
      open = open.slice(end)
      if (text !== '') listener(type, text)
    }
    child[type]?.on('data', (chunk: Buffer) => {
      open += decode(chunk)
      const end = open.length > LONGEST_UNFINISHED_LINE ? open.length : open.lastIndexOf('\n') + 1
      if (end > 0) handOn(end)
      if (open !== '') timer ??= setTimeout(handOn, UNFINISHED_LINE_MS)
    })
    child[type]?.on('close', () => handOn())
  }
}

/** Every output of a gateway command goes through here to the log, which hides the secrets in it. */
export const logChildOutput = (type: LogStream, text: string): void => logOutput(type, text)

export type ChildEnd = { code: number | null; signal: NodeJS.Signals | null }
const LATE_OUTPUT_MS = 200

/** Tells the end of a child once its last words are read. Processes that it left behind can hold its output open for ever. */
export function onceChildEnded(child: ChildProcess, listener: (end: ChildEnd) => void): void {
  child.once('exit', (code, signal) => {
    let isTold = false
    const tell = () => {
      clearTimeout(timer)
      if (!isTold) listener({ code, signal })
      isTold = true
    }
    const timer = setTimeout(tell, LATE_OUTPUT_MS)
    child.once('close', tell)
  })
}

/** A child that never ran. Later errors, such as a signal that could not be sent, say nothing of its life. */
export function onceChildFailed(child: ChildProcess, listener: (error: Error) => void): void {
  child.on('error', (error) => {
    if (child.pid === undefined) listener(error)
  })
}
