import { onScopeDispose, ref, watch, type Ref } from 'vue'
import { refreshWallet } from '../payments/wallet.ts'
import { pollClientState } from '../service/account.ts'
import { onSignOut } from '../session/signOutResets.ts'
import { useUserStore } from '../session/user.ts'

const CLIENT_POLL_INTERVAL_MS = 30_000

/**
 * What the service has to say about the account and the client: once at the start, then every 30 s until the session ends. What an agent
 * has spent shows as soon as it is done: whoever has no points left is told so, and where to buy some, before the next question.
 */
export function useClientPoll(isAgentBusy: Readonly<Ref<boolean>>) {
  const user = useUserStore()
  /** The newest answer has been applied, also to what follows from it. */
  const clientVersionCheckResolved = ref(false)
  const steps: (() => unknown)[] = []
  let timer: ReturnType<typeof setInterval> | undefined
  let isDisposed = false

  async function poll(): Promise<void> {
    if (!user.isLoggedIn || isDisposed) return
    const { token } = user
    void refreshWallet().catch(() => undefined)
    try {
      const news = await pollClientState({ version: user.appVersion, build: user.appBuild })
      clientVersionCheckResolved.value = false
      if (user.token !== token || isDisposed) return
      user.applyPollPayload(news)
      await Promise.all(steps.map((step) => step()))
      clientVersionCheckResolved.value = !isDisposed
    } catch {
      // The next one comes in half a minute.
    }
  }

  function start(): void {
    clearInterval(timer)
    if (isDisposed) return
    void poll()
    timer = setInterval(() => void poll(), CLIENT_POLL_INTERVAL_MS)
  }

  function dispose(): void {
    isDisposed = true
    clearInterval(timer)
    forget()
  }
  watch(isAgentBusy, (isBusy) => {
    if (!isBusy && user.isLoggedIn && !isDisposed) void refreshWallet(true).catch(() => undefined)
  })
  const forget = onSignOut(dispose)
  onScopeDispose(dispose)

  return {
    clientVersionCheckResolved,
    start,
    /** What else is looked after each time the service has answered; the poll ends with it. */
    afterEach(step: () => unknown): void {
      steps.push(step)
    },
  }
}
