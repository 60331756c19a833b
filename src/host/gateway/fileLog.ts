import { appendLauncherLogFile, type LogStream } from '../core/launcherLog.ts'

/** A line for the log file alone; the page does not get it. */
export const logToFile = (text: string, type: LogStream = 'stdout'): void => {
  appendLauncherLogFile(type, `${text}\n`)
}

export const yesNo = (flag: unknown): 'yes' | 'no' => (flag === true ? 'yes' : 'no')
