/** Whose messages the gateway sends to this page: those of the main session and of the agents that work for it, eight sessions at most. */
import { readRecord } from '#shared/values.ts'
import type { Connection } from '../../gateway/slices.ts'

const COLLABORATION_MESSAGE_SUBSCRIPTION_LIMIT = 8
const COLLABORATION_MESSAGE_SUBSCRIPTION_GRACE_MS = 5_000
const REQUEST = { timeoutMs: 3_000 }
const MAX_KEY_LENGTH = 512
/** Older gateways have no such methods; they are asked once in each connection. */
const UNSUPPORTED = /unknown method|not found|unavailable|unsupported/i

export interface SubscriptionNeeds {
  connection: Pick<Connection, 'gatewayConnected' | 'request'>
  /** The main session; empty while another agent is open. */
  mainSession(): string
  /** The sessions of the tasks under way. */
  childSessions(): readonly string[]
}

export function createMessageSubscriptions({ connection, mainSession, childSessions }: SubscriptionNeeds) {
  /** By session: when it was last wanted. */
  const held = new Map<string, number>()
  const asked = new Map<string, Promise<boolean>>()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** What was asked in an earlier connection says nothing about this one. */
  let generation = 0
  let isUnsupported = false

  const readKey = (key: string) => (key.trim().length <= MAX_KEY_LENGTH ? key.trim() : '')

  async function subscribe(key: string): Promise<boolean> {
    const mine = generation
    try {
      const { subscribed } = readRecord(await connection.request('sessions.messages.subscribe', { key }, REQUEST))
      if (mine !== generation || subscribed !== true) return false
      held.set(key, Date.now())
      return true
    } catch (error) {
      if (mine === generation && UNSUPPORTED.test(String(error))) isUnsupported = true
      return false
    }
  }

  async function ensure(session: string): Promise<boolean> {
    const key = readKey(session)
    if (!key || isUnsupported) return false
    if (held.has(key)) {
      held.set(key, Date.now())
      return true
    }
    if (asked.has(key)) return asked.get(key)!
    if (!connection.gatewayConnected.value || !makeRoom()) return false
    const request = subscribe(key)
    asked.set(key, request)
    const isSubscribed = await request
    if (asked.get(key) === request) asked.delete(key)
    if (isSubscribed) sync()
    return isSubscribed
  }

  /** The one that nobody has wanted for longest goes; the main session never does. */
  function makeRoom(): boolean {
    if (held.size + asked.size < COLLABORATION_MESSAGE_SUBSCRIPTION_LIMIT) return true
    const [oldest] = [...held]
      .filter(([key]) => key !== readKey(mainSession()))
      .toSorted(([, one], [, other]) => one - other)
    if (oldest) void release(oldest[0])
    return oldest !== undefined
  }

  async function release(session: string): Promise<boolean> {
    const key = readKey(session)
    // A request under way would leave a subscription behind.
    if (asked.has(key)) await asked.get(key)
    if (!held.delete(key)) return false
    if (connection.gatewayConnected.value)
      connection.request('sessions.messages.unsubscribe', { key }, REQUEST).catch(() => undefined)
    return true
  }

  /** What is no longer wanted goes after a while, or at once. */
  function sync({ immediate = false } = {}): void {
    clearTimeout(timer)
    const desired = new Set(
      [mainSession(), ...childSessions()]
        .map(readKey)
        .filter(Boolean)
        .slice(0, COLLABORATION_MESSAGE_SUBSCRIPTION_LIMIT),
    )
    for (const key of desired) void ensure(key)
    let next = Infinity
    for (const [key, touchedAt] of held) {
      if (desired.has(key)) continue
      const rest = touchedAt + COLLABORATION_MESSAGE_SUBSCRIPTION_GRACE_MS - Date.now()
      if (immediate || rest <= 0) void release(key)
      else next = Math.min(next, rest)
    }
    if (next < Infinity) timer = setTimeout(sync, Math.max(1, Math.ceil(next)))
  }

  return {
    ensure,
    release,
    sync,
    /** Its messages come, or will in a moment. */
    has: (session: string) => held.has(session) || asked.has(session),
    /** The connection is gone, and with it all that was subscribed. */
    reset(): void {
      clearTimeout(timer)
      generation++
      isUnsupported = false
      held.clear()
      asked.clear()
    },
  }
}
export type MessageSubscriptions = ReturnType<typeof createMessageSubscriptions>
