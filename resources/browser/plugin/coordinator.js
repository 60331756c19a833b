// Lets agent runs take turns in one Chrome. A browser call waits here until the client lets it go on; the run then
// owns Chrome until it ends. The client asks for the state, and is told when it changed.
import { randomUUID } from 'node:crypto'

/** How long a call waits for the user to connect Chrome, or for its turn. */
const CALL_WAIT_MS = 5 * 60_000
/** The client ends its previews itself; one that it forgot must not hold up the agents. */
const PREVIEW_MS = 30_000
/** A run that leaves Chrome alone for so long loses it to one that waits. */
const OWNER_IDLE_MS = 2 * 60_000
const MAX_RUNS = 30
const MAX_STEPS = 50
const FINAL = new Set(['completed', 'cancelled', 'expired', 'error'])
const LOST_CONNECTION = /Chrome MCP|not attached|could not connect|DevToolsActivePort/i
/** These choose a page themselves. */
const PAGELESS_ACTIONS = new Set(['tabs', 'open', 'focus'])

const MESSAGES = {
  cancelled: '用户取消了浏览器操作。不要再次调用浏览器，用其他办法继续，或说明尚未完成的步骤。',
  expired: '用户没有在限定时间内连接 Chrome，本次浏览器操作没有执行。用其他办法继续，或请用户连接浏览器后重试。',
  closedPage: '此前使用的页面已经关闭。请先打开或选择一个页面。',
}

/**
 * @param {{ requestBrowser: (request: object) => Promise<any>, changed: () => void, waitMs?: number, now?: () => number }} services
 */
export function createCoordinator({ requestBrowser, changed, waitMs = CALL_WAIT_MS, now = Date.now }) {
  const epoch = randomUUID()
  const runs = new Map()
  const calls = new Map()
  let connected = false
  let owner = { key: '', since: 0 }
  let active = null
  let preview = null
  /** The page in front, as far as the plugin knows. */
  let frontPage = ''

  const browse = (method, path, body) => requestBrowser({ method, path, query: { profile: 'user' }, ...(body && { body }) })
  /** The run that has Chrome; one that left it alone for long gives way to others. */
  const ownerNow = () => {
    const isIdle = !active && now() - owner.since > OWNER_IDLE_MS
    if (isIdle && [...calls.values()].some((call) => call.runKey !== owner.key)) owner = { key: '', since: 0 }
    return owner.key
  }
  const isFree = (runKey) => !active && !preview && ['', runKey].includes(ownerNow())
  const disown = (runKey) => { if (owner.key === runKey) owner = { key: '', since: 0 } }

  function openRun({ runId, agentId, sessionKey }) {
    const known = runs.get(runId)
    if (known) return known
    const run = { key: runId, agentId, sessionKey, runId, status: 'waiting', steps: [], targetId: '', url: '', startedAt: now() }
    runs.set(runId, run)
    for (const [key, old] of runs) {
      if (runs.size <= MAX_RUNS) break
      if (FINAL.has(old.status)) runs.delete(key)
    }
    return run
  }

  /** Waits for the client's word; answers "released" or why it never came. */
  function waitForRelease(run, toolCallId, signal) {
    return new Promise((resolve) => {
      const key = randomUUID()
      const settle = (outcome) => {
        if (!calls.delete(key)) return
        clearTimeout(timer)
        signal?.removeEventListener('abort', stop)
        resolve(outcome)
      }
      const stop = () => settle('cancelled')
      const timer = setTimeout(() => settle('expired'), waitMs)
      calls.set(key, { key, runKey: run.key, toolCallId, expiresAt: now() + waitMs, settle })
      if (signal?.aborted) stop()
      else signal?.addEventListener('abort', stop)
      changed()
    })
  }

  const settleCalls = (runKey, outcome) => {
    for (const call of calls.values()) if (call.runKey === runKey) call.settle(outcome)
  }

  /** Another run, or the user, may have turned to another page meanwhile. */
  async function returnToPage(run, params) {
    if (!run.targetId || run.targetId === frontPage || params.targetId || PAGELESS_ACTIONS.has(params.action)) return
    await browse('POST', '/tabs/focus', { targetId: run.targetId })
    frontPage = run.targetId
  }

  return {
    /** Before a browser call: answers a text when the call must not happen. */
    async enter({ params, toolCallId, context }) {
      const run = openRun(context)
      if (run.status === 'cancelled') return MESSAGES.cancelled
      if (run.status === 'expired' && !connected) return MESSAGES.expired
      const step = { id: toolCallId, action: String(params.action ?? ''), status: 'waiting', message: '', at: now() }
      run.steps = [...run.steps, step].slice(-MAX_STEPS)
      run.status = 'waiting'
      const outcome = await waitForRelease(run, toolCallId, context.signal)
      if (outcome !== 'released') {
        Object.assign(step, { status: outcome === 'expired' ? 'error' : 'cancelled', message: MESSAGES[outcome] })
        if (!FINAL.has(run.status)) run.status = outcome
        changed()
        return MESSAGES[outcome]
      }
      step.status = run.status = 'running'
      try {
        await returnToPage(run, params)
      } catch {
        run.targetId = run.url = ''
        Object.assign(step, { status: 'error', message: MESSAGES.closedPage })
        active = null
        changed()
        return MESSAGES.closedPage
      }
      changed()
      return ''
    },

    /** After the call: remembers the page that the run works in. */
    async leave({ toolCallId, context, failure }) {
      const run = runs.get(context.runId)
      if (!run || active?.toolCallId !== toolCallId) return
      const step = run.steps.find((candidate) => candidate.id === toolCallId)
      if (step) Object.assign(step, { status: failure ? 'error' : 'completed', message: failure.slice(0, 500) })
      if (LOST_CONNECTION.test(failure)) connected = false
      // Only after a success: asking a lost connection would attach again, and Chrome would ask the user again.
      if (!failure) {
        const { tabs = [] } = await browse('GET', '/tabs').catch(() => ({}))
        const front = tabs.find((tab) => tab.selected)
        if (front) {
          frontPage = run.targetId = front.targetId
          run.url = front.url
        }
      }
      active = null
      owner.since = now()
      if (FINAL.has(run.status)) disown(run.key)
      changed()
    },

    endRun({ runId }, { success, error }) {
      const run = runs.get(runId)
      if (!run) return
      if (!FINAL.has(run.status)) run.status = success ? 'completed' : error ? 'error' : 'cancelled'
      settleCalls(runId, 'cancelled')
      if (active?.runKey === runId) active = null
      disown(runId)
      changed()
    },

    state: () => ({
      connected, epoch, owner: ownerNow(), active: active?.runKey ?? '',
      runs: [...runs.values()].slice(-MAX_RUNS),
      pending: [...calls.values()].map(({ key, runKey, expiresAt }) => ({ key, runKey, expiresAt, approvalReady: isFree(runKey) })),
    }),

    setConnected(value) {
      connected = value === true
      if (!connected) {
        owner = { key: '', since: 0 }
        frontPage = ''
      }
      changed()
    },

    release(key) {
      const call = calls.get(key)
      if (!call) throw new Error('the browser call is no longer waiting')
      if (!connected || !isFree(call.runKey)) throw new Error('Chrome is busy or not connected')
      owner = { key: call.runKey, since: now() }
      active = { runKey: call.runKey, toolCallId: call.toolCallId }
      call.settle('released')
    },

    /** Holds the agents off while the client shows or photographs a run's page. */
    startPreview(runKey) {
      const run = runs.get(runKey)
      if (!connected || active || preview || !run?.targetId) return { acquired: false, targetId: '', id: '' }
      const id = randomUUID()
      const timer = setTimeout(() => { if (preview?.id === id) preview = null }, PREVIEW_MS)
      timer.unref()
      preview = { id, timer }
      frontPage = run.targetId
      return { acquired: true, targetId: run.targetId, id }
    },

    endPreview(id) {
      if (!preview || preview.id !== id) return
      clearTimeout(preview.timer)
      preview = null
      changed()
    },

    cancel(runKey) {
      const run = runs.get(runKey)
      if (!run || FINAL.has(run.status)) return
      run.status = 'cancelled'
      settleCalls(runKey, 'cancelled')
      if (active?.runKey !== runKey) disown(runKey)
      changed()
    },

    stop() {
      for (const call of calls.values()) call.settle('cancelled')
      clearTimeout(preview?.timer)
    },
  }
}
