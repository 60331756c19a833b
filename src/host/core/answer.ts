import { messageOf } from './failures.ts'

/** Runs a request and turns a failure into the answer that its channel gives then, which may depend on what went wrong. */
export async function answer<Result extends object, Failure extends object>(
  run: () => Result | Promise<Result>,
  failure: Failure | ((error: unknown) => Failure),
  fallbackText = '',
) {
  try {
    return { success: true, ...(await run()) }
  } catch (error) {
    return {
      success: false,
      error: messageOf(error, fallbackText),
      ...(typeof failure === 'function' ? failure(error) : failure),
    }
  }
}
