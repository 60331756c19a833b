import { readRecord, readText } from '#shared/values.ts'

/** The `data` of a REST answer with code 200; any other answer fails with the server's text or the given one. */
export function unwrapResult(answer: unknown, fallback: string): unknown {
  const { code, data, message, msg } = readRecord(answer)
  if (Number(code) === 200) return data
  throw new Error(readText(message) || readText(msg) || fallback)
}
