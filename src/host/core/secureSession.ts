/*
 * Keeps the session as encrypted JSON in one file of the app's data folder. Loading answers an
 * empty session when a step throws, while saving lets its errors reach the caller. Both reduce
 * each field to a string and pass it to `rememberSecret`.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { SecureSession } from '#bridge/core.ts'
import { rememberSecret } from './redact.ts'
import { shell } from './shellAccess.ts'
import { isPlainObject, writeStateFile } from './stateFiles.ts'
import { readAnyText } from './textFiles.ts'

const EMPTY: SecureSession = { token: '', llmApiKey: '' }
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
const sessionFile = () => path.join(shell().app.paths.data, 'session.secret')

/**
 * Tells only that the file exists: loading it can still give `EMPTY`.
 */
export const hasSecureSession = (): boolean => fs.existsSync(sessionFile())

/** A session that this machine's key store does not open any more is no session: the user signs in again. */
export async function loadSecureSession(): Promise<SecureSession> {
  try {
    const value: unknown = JSON.parse(await shell().protectedStorage.decrypt(readAnyText(sessionFile())))
    if (!isPlainObject(value)) return EMPTY
    const session = { token: textOf(value.token), llmApiKey: textOf(value.llmApiKey) }
    rememberSecret(session.token)
    rememberSecret(session.llmApiKey)
    return session
  } catch {
    return EMPTY
  }
}

export async function saveSecureSession(given: unknown): Promise<void> {
  // Anything but a plain object, such as null, counts as two empty texts and so deletes the file
  // below.
  const { token, llmApiKey } = isPlainObject(given) ? given : {}
  const session: SecureSession = { token: textOf(token), llmApiKey: textOf(llmApiKey) }
  rememberSecret(session.token)
  rememberSecret(session.llmApiKey)
  if (!session.token && !session.llmApiKey) {
    // With `force`, a file that is already gone is no error.
    fs.rmSync(sessionFile(), { force: true })
    return
  }
  fs.mkdirSync(path.dirname(sessionFile()), { recursive: true })
  // Encryption finishes before writing begins, so if it fails, the earlier file stays.
  writeStateFile(sessionFile(), await shell().protectedStorage.encrypt(JSON.stringify(session)))
}
