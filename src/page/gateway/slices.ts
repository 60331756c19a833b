import type { Ref } from 'vue'
import type { GatewayRequestOptions } from '#shared/gateway/protocol.ts'
import { createSlice } from '../look/slice.ts'

type Release = () => void

/** Why the host could not start the gateway. `freePort`: another program holds the gateway's port, and this one is free; 0 for none. */
export interface StartFailure {
  text: string
  freePort: number
}

/** The page's one connection to the local gateway. Listeners go with the scope that added them. */
export interface Connection {
  readonly gatewayConnecting: Readonly<Ref<boolean>>
  readonly gatewayConnected: Readonly<Ref<boolean>>
  /** One line for the user; empty when there is nothing to say. */
  readonly gatewayError: Readonly<Ref<string>>
  /** Set from a start that failed until the gateway is there; `gatewayError` then holds its text. */
  readonly startFailure: Readonly<Ref<StartFailure | undefined>>
  /** `runtime`: an error of a run, which only a forced clear or a later plain error takes away. */
  setGatewayError(message: unknown, options?: { runtime?: boolean }): void
  clearGatewayError(options?: { force?: boolean }): void

  /** Fails with a `GatewayError` whose code tells whether the connection was lost under it. */
  request(method: string, params?: unknown, options?: GatewayRequestOptions): Promise<unknown>
  /** Events by name, "chat" or "sessions.changed"; "*" hears all, in the order in which they came. */
  on(event: string, listener: (payload: unknown, seq: number, event: string) => void): Release
  /** After each handshake, one step after the other in the order of registration; a step may take its time. */
  onReady(step: () => unknown): Release
  onLost(step: () => void): Release

  /** `connectGatewayForChat`: safe to call at any time; a connection that is there or under way is kept. */
  connect(): Promise<void>
  waitForGatewayReady(limitMs?: number): Promise<boolean>
  recoverGatewayRuntimeIfNeeded(trigger: string): Promise<boolean>
  ensureGatewayRuntime(options?: {
    silent?: boolean
    force?: boolean
    reason?: string
    /** The gateway moves there for good. */ port?: number
  }): Promise<boolean>
  /** Signing out and leaving the workbench: from here on nothing connects, recovers or starts any more. */
  dispose(): void
}
export const connectionSlice = createSlice<Connection>('connection')
