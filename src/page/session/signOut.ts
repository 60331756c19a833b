import { pageRouter } from '../launcher/pageRouter.ts'
import { useUserStore } from './user.ts'

/** Why a session ended; the login screen has a sentence for each. */
export type SessionEndReason = 'token-invalid' | 'app-updated' | 'runtime-model-mismatch' | 'missing-llm-api-key'

/** The one way out of a session that the page itself ends: everybody's resets run, then the login screen says why. */
export async function endSession(reason?: SessionEndReason): Promise<void> {
  useUserStore().clearSession()
  const router = pageRouter()
  if (router.currentRoute.value.name === 'Login') return
  const query = reason ? { reason } : {}
  try {
    const failure = await router.replace({ name: 'Login', query })
    if (failure) throw failure
  } catch {
    location.hash = reason ? `#/?reason=${reason}` : '#/'
  }
}
