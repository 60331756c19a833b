import type { Pinia } from 'pinia'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { launcher } from '../launcher/launcher.ts'
import {
  createUserState,
  readClientConfig,
  readModelInputKinds,
  readOnboarding,
  readVersionCheck,
} from './userRecord.ts'
import type { UserState } from './userRecord.ts'
import { useUserStore } from './user.ts'

const STORAGE_KEY = 'user'
const BEFORE_PROTECTED_STORAGE = '0'
type SecureSession = Pick<UserState, 'token' | 'llmApiKey'>

/** Never in page storage: the first two are secrets, the others belong to one run. */
const KEPT_OUT: ReadonlySet<string> = new Set<keyof UserState>([
  'token',
  'llmApiKey',
  'expiringPoints7Days',
  'expiryBalanceSource',
  'guidePages',
])

/**
 * Gives the user store its session of the last run and keeps what changes from now on: token and
 * model key in the host's protected storage, the rest in page storage.
 */
export async function restoreSession(stores: Pinia): Promise<void> {
  const user = useUserStore(stores)
  const stored = parseStoredUser()
  user.$patch(readStoredUser(stored))

  let saved: SecureSession | undefined = { token: '', llmApiKey: '' }
  try {
    const secure = await launcher().secureSessionLoad?.()
    saved = { token: readText(secure?.token), llmApiKey: readText(secure?.llmApiKey) }
    user.$patch(saved)
  } catch (error) {
    console.error('The stored session could not be read; the user signs in again.', error)
  }

  // Older clients left the token here. Such a session ends like any other that an update ends, and the user hears why.
  if (saved.token === '' && readText(stored.token) !== '')
    user.$patch({ token: readText(stored.token), appVersion: BEFORE_PROTECTED_STORAGE })

  let saving = Promise.resolve()
  user.$subscribe(
    (_mutation, state) => {
      storeUser(state)
      const { token, llmApiKey } = state
      if (token === saved?.token && llmApiKey === saved.llmApiKey) return
      const session = (saved = { token, llmApiKey })
      // One after the other: a sign-out must never be overtaken by the sign-in before it.
      saving = saving.then(async () => {
        // A full disk may have room again by the next change.
        if (!(await saveSecrets(session)) && saved === session) saved = undefined
      })
    },
    { detached: true },
  )
}

async function saveSecrets(session: SecureSession): Promise<boolean> {
  try {
    const answer = await launcher().secureSessionSave?.(session)
    if (answer?.success === false) throw new Error(answer.error)
    return true
  } catch (error) {
    console.error('The session could not be stored; it lasts until the client quits.', error)
    return false
  }
}

/** What lies inside these can have gaps too. */
const READERS: { [Name in keyof UserState]?: (value: unknown) => UserState[Name] } = {
  versionCheck: readVersionCheck,
  clientConfig: readClientConfig,
  onboarding: (value) => readOnboarding(value, ''),
  llmModelInput: readModelInputKinds,
  profileOverride: (value) => ({
    nickname: readText(readRecord(value).nickname),
    avatar: readText(readRecord(value).avatar),
  }),
}

/** The fields of the stored record that still have the form of this build's. */
function readStoredUser(stored: UnknownRecord): Partial<Omit<UserState, 'guidePages'>> {
  const initial: UnknownRecord = createUserState()
  const fits = (name: string) =>
    name === 'userId'
      ? ['string', 'number'].includes(typeof stored[name])
      : typeof stored[name] === typeof initial[name] &&
        Array.isArray(stored[name]) === Array.isArray(initial[name]) &&
        stored[name] !== null
  return Object.fromEntries(
    Object.keys(initial)
      .filter((name) => !KEPT_OUT.has(name) && fits(name))
      .map((name) => [name, READERS[name as keyof UserState]?.(stored[name]) ?? stored[name]]),
  )
}

function parseStoredUser(): UnknownRecord {
  try {
    return readRecord(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null'))
  } catch {
    return {}
  }
}

function storeUser(state: UserState): void {
  try {
    localStorage.setItem(
      STORAGE_KEY,
      JSON.stringify(Object.fromEntries(Object.entries(state).filter(([name]) => !KEPT_OUT.has(name)))),
    )
  } catch {
    // Page storage is full or missing: the session still holds for this run.
  }
}
