import { messageOf } from './failures.ts'

/** Runs a request and turns a failure into the answer that its channel gives then. */
export async function answer<Result extends object, Failure extends object>(run: () => Result | Promise<Result>, failure: Failure, fallbackText = '') {
  try {
    return { success: true, ...await run() }
  } catch (error) {
    return { success: false, error: messageOf(error, fallbackText), ...failure }
  }
}
