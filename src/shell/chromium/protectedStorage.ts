import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { ProtectedStorage } from '../index.ts'
import { patiently } from './heldFiles.ts'
import { askProgram } from './programs.ts'

const MARK = 'v1:'
const SERVICE = 'quelvar protected storage'
/** Without an answer the new key goes into a file. */
const WRITE_TIMEOUT_MS = 10_000
/**
 * Beside a virus scanner, the first PowerShell of a day takes many seconds, and some stores ask their user first. Whoever
 * takes "not yet" for "no" sends a signed-in user to the sign-in.
 */
const READ_TIMEOUT_MS = 60_000
const MOST_READS = 2

type Settings = { folder: string; env: NodeJS.ProcessEnv; platform?: NodeJS.Platform }
type KeyStore = { read(timeoutMs?: number): Promise<string>; write(key: string): Promise<void> }

/**
 * One key encrypts all texts. The system's key store keeps it where there is one that answers, else a file for the
 * user alone. Whichever took the first key stays its place: a key store that is locked today must not start a new key.
 */
export function createProtectedStorage({ folder, env, platform = process.platform }: Settings): ProtectedStorage {
  const keyFile = path.join(folder, 'protected-storage.key')
  const store = findKeyStore(platform, env, path.join(folder, 'protected-storage.dpapi'))
  let key: Promise<Buffer> | undefined

  const loadKey = async (): Promise<Buffer> => {
    const kept = await patiently(() => readFile(keyFile, 'utf8')).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return ''
      throw error
    })
    if (kept === 'key store') return readKey(store ? await readPatiently(store) : '')
    // What a damaged key protected is lost; the user must still be able to sign in again.
    if (kept && !isKey(kept)) await rename(keyFile, `${keyFile}.damaged`)
    else if (kept) return readKey(kept)
    const fresh = randomBytes(32).toString('base64')
    const isStored = store
      ? await store
          .write(fresh)
          .then(async () => (await store.read()) === fresh)
          .catch(() => false)
      : false
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const temporary = `${keyFile}.${process.pid}`
    await writeFile(temporary, isStored ? 'key store' : fresh, { mode: 0o600 })
    await patiently(() => rename(temporary, keyFile))
    return readKey(fresh)
  }
  const useKey = () => {
    key ??= loadKey()
    key.catch(() => {
      key = undefined
    })
    return key
  }

  return {
    encrypt: async (text) => {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', await useKey(), nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return MARK + Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64')
    },
    decrypt: async (secret) => {
      if (!secret.startsWith(MARK)) throw new Error('This text was not made by the protected storage')
      const data = Buffer.from(secret.slice(MARK.length), 'base64')
      const decipher = createDecipheriv('aes-256-gcm', await useKey(), data.subarray(0, 12), { authTagLength: 16 })
      decipher.setAuthTag(data.subarray(12, 28))
      return Buffer.concat([decipher.update(data.subarray(28)), decipher.final()]).toString('utf8')
    },
  }
}

async function readPatiently(store: KeyStore): Promise<string> {
  for (let reads = 1; ; reads++) {
    try {
      return await store.read(READ_TIMEOUT_MS)
    } catch (error) {
      // Only a store that answers can refuse.
      if (!(error as { killed?: boolean }).killed || reads === MOST_READS) throw error
    }
  }
}

const isKey = (text: string) => Buffer.from(text.trim(), 'base64').length === 32

function readKey(text: string): Buffer {
  if (!isKey(text)) throw new Error('The key of the protected storage cannot be read')
  return Buffer.from(text.trim(), 'base64')
}

/** Keys go to these programs on standard input or in a variable: command lines can be read by everybody. */
function findKeyStore(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, dpapiFile: string): KeyStore | undefined {
  const run = async (
    program: string,
    args: string[],
    {
      input = '',
      extra = {},
      timeoutMs = WRITE_TIMEOUT_MS,
    }: { input?: string; extra?: Record<string, string>; timeoutMs?: number | undefined } = {},
  ) => (await askProgram({ program, args, env: extra }, { env, input, timeoutMs })).trim()
  if (platform === 'darwin') {
    return {
      read: (timeoutMs) =>
        run('/usr/bin/security', ['find-generic-password', '-s', SERVICE, '-a', 'quelvar', '-w'], { timeoutMs }),
      write: async (key) => {
        await run('/usr/bin/security', ['-i'], {
          input: `add-generic-password -U -s "${SERVICE}" -a quelvar -w "${key}"\n`,
        })
      },
    }
  }
  if (platform === 'win32') {
    const powershell = (script: string, key = '', timeoutMs?: number) =>
      run(
        'powershell.exe',
        ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', `Add-Type -AssemblyName System.Security; ${script}`],
        { extra: { QUELVAR_KEY: key, QUELVAR_KEY_FILE: dpapiFile }, timeoutMs },
      )
    return {
      read: (timeoutMs) =>
        powershell(
          '[Text.Encoding]::ASCII.GetString([Security.Cryptography.ProtectedData]::Unprotect([IO.File]::ReadAllBytes($env:QUELVAR_KEY_FILE), $null, "CurrentUser"))',
          '',
          timeoutMs,
        ),
      write: async (key) => {
        await mkdir(path.dirname(dpapiFile), { recursive: true })
        await powershell(
          '[IO.File]::WriteAllBytes($env:QUELVAR_KEY_FILE, [Security.Cryptography.ProtectedData]::Protect([Text.Encoding]::ASCII.GetBytes($env:QUELVAR_KEY), $null, "CurrentUser"))',
          key,
        )
      },
    }
  }
  if (!env['DBUS_SESSION_BUS_ADDRESS']) return undefined
  return {
    read: (timeoutMs) => run('secret-tool', ['lookup', 'service', SERVICE], { timeoutMs }),
    write: async (key) => {
      await run('secret-tool', ['store', `--label=${SERVICE}`, 'service', SERVICE], { input: key })
    },
  }
}
