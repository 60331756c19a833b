import { readRecord, readText } from '#shared/values.ts'

/** Programs read HTTP status, the service's own code and its data, people the message. */
export class RequestError extends Error {
  readonly status?: number
  readonly data?: unknown
  readonly code?: unknown
  constructor(message: string, details: { status?: number; data?: unknown; code?: unknown } = {}) {
    super(message)
    this.name = 'RequestError'
    Object.assign(this, details)
  }
}

/**
 * The `data` of a REST answer with code 200; any other answer fails with the server's text or the given one, its code and data.
 * Most of the service speaks in `message`; the market puts what the user should read into `msg`.
 */
export function unwrapResult(answer: unknown, fallback: string, speaksIn: 'message' | 'msg' = 'message'): unknown {
  const { code, data, message, msg } = readRecord(answer)
  if (Number(code) === 200) return data
  const texts = [readText(message), readText(msg)]
  const [first, second] = speaksIn === 'msg' ? texts.reverse() : texts
  throw new RequestError(first || second || fallback, { code, data })
}
