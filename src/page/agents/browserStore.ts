/** The page's view of the user's own Chrome, which agents may use, and when its setup guide opens. */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import type { BrowserConnectionState, BrowserRun } from '#bridge/desktop.ts'
import type { Answer } from '#bridge/index.ts'
import { launcher } from '../launcher/launcher.ts'
import { describeFailure } from '../look/toast.ts'

const NOTHING_KNOWN: BrowserConnectionState = {
  status: 'disconnected',
  code: '',
  message: '',
  chrome: null,
  runs: [],
  pending: [],
  owner: '',
  active: false,
  epoch: '',
}
const OVER: readonly string[] = ['completed', 'cancelled', 'expired', 'error']

interface Context {
  agentId: string
  sessionKey: string
}
type Ask<Data> = (() => Promise<Answer<{ data?: Data }>>) | undefined

/** The first run of the open conversation that waits for the user to let it into Chrome. */
function findRunToGuide(
  { status, chrome, runs, pending }: BrowserConnectionState,
  context: Context,
  guided: ReadonlySet<string>,
  now: number,
): string | undefined {
  if (status === 'connected' || status === 'connecting' || !chrome?.installed || !chrome.supported) return undefined
  const isOpenRun = ({ agentId, sessionKey, status }: BrowserRun) =>
    agentId === context.agentId && sessionKey === context.sessionKey && !OVER.includes(status)
  return pending.find(
    ({ runKey, approvalReady, expiresAt }) =>
      approvalReady &&
      expiresAt > now &&
      !guided.has(runKey) &&
      runs.some((run) => run.key === runKey && isOpenRun(run)),
  )?.runKey
}

function describe(error: unknown): string {
  const text = describeFailure(error, '浏览器操作未完成')
  return /No handler registered|Error invoking remote method/.test(text)
    ? '浏览器功能尚未加载，请在当前任务结束后重启客户端。'
    : text
}

export const useBrowserStore = defineStore('browser', () => {
  const state = shallowRef(NOTHING_KNOWN)
  const setupOpen = ref(false)
  const setupRunKey = ref('')
  const error = ref('')
  const platform = ref('')
  const connected = computed(() => state.value.status === 'connected')
  const connecting = computed(() => state.value.status === 'connecting')

  let context: Context | undefined
  const guided = new Set<string>()
  /** Set while the store follows the host. */
  let unfollow: (() => void) | undefined

  function openSetup(runKey = ''): void {
    setupRunKey.value = runKey
    if (runKey) guided.add(runKey)
    error.value = ''
    setupOpen.value = true
  }
  function guide(): void {
    const runKey = context && !setupOpen.value ? findRunToGuide(state.value, context, guided, Date.now()) : undefined
    if (runKey) openSetup(runKey)
  }

  function accept(next: BrowserConnectionState): void {
    const before = state.value
    state.value = next
    // The gateway has started again: whoever waits now has not been told about yet.
    if (next.epoch !== before.epoch) guided.clear()
    const isNewlyConnected = next.status === 'connected' && before.status !== 'connected'
    if (isNewlyConnected || next.chrome?.installed === false || (next.chrome?.supported === false && setupRunKey.value))
      setupOpen.value = false
    guide()
  }

  /** Never fails; what went wrong stands in `error`. */
  async function ask<Data>(action: Ask<Data>): Promise<Data | undefined> {
    error.value = ''
    try {
      if (!action) throw new Error('请重启客户端以加载浏览器功能。')
      const answer = await action()
      if (!answer.success) throw new Error(answer.error)
      return answer.data
    } catch (failure) {
      error.value = describe(failure)
      return undefined
    }
  }

  async function start(): Promise<void> {
    const { browserStart, onBrowserState, getPlatform } = launcher()
    if (unfollow || !browserStart) return
    const stopListening = onBrowserState?.(accept)
    const mine = (unfollow = () => stopListening?.())
    const before = state.value
    platform.value = (await getPlatform?.().catch(() => '')) ?? ''
    // Stopped meanwhile: the host has been told so, and must not begin now.
    if (unfollow !== mine) return
    const first = await ask(browserStart)
    if (unfollow !== mine) return
    // What the host has told meanwhile is newer.
    if (first && state.value === before) accept(first)
    // The next connection of the gateway tries again.
    if (!first) unfollow = void mine()
  }

  return {
    state,
    setupOpen,
    setupRunKey,
    error,
    platform,
    connected,
    connecting,
    openSetup,
    ask,
    start,
    stop(): void {
      const wasFollowing = unfollow !== undefined
      unfollow = void unfollow?.()
      setupOpen.value = false
      setupRunKey.value = ''
      context = undefined
      if (wasFollowing)
        void launcher()
          .browserSuspend?.()
          .catch(() => undefined)
    },
    /** The conversation that the user looks at; none without both. */
    setActiveContext(agentId = '', sessionKey = ''): void {
      context = agentId && sessionKey ? { agentId, sessionKey } : undefined
      guide()
    },
    runFor: (agentId: string, sessionKey = '') =>
      state.value.runs.findLast((run) => run.agentId === agentId && (!sessionKey || run.sessionKey === sessionKey)),
    connect: () => ask(launcher().browserConnect),
    disconnect: () => ask(launcher().browserDisconnect),
    async cancel(runKey: string): Promise<void> {
      const { browserCancel } = launcher()
      if (runKey) await ask(browserCancel && (() => browserCancel(runKey)))
    },
  }
})
