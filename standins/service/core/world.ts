import type { Order } from '../payments/orders.ts'
import type { Fields } from './router.ts'
import type { Script } from './script.ts'
import type { Store } from './store.ts'

/** What every area of the service may use. */
export interface World {
  store: Store
  /** What a test asked to go differently. */
  script: Script
  /** Where the REST API is reached, without a trailing slash. */
  apiUrl: string
  /** Where stored objects and pictures are reached, without a trailing slash. */
  filesUrl: string
  stateFolder: string
  /** The only origin whose pages may read answers; empty for any. */
  pageOrigin: string
  /** The model endpoint behind this one, when the user named one. */
  upstream: Upstream | undefined
  /** Sends a frame to the messaging sockets of a user; false when none is open. */
  send(userId: number, frame: Fields): boolean
  /** Ends the messaging sockets that are open. */
  cutSockets(): void
  /** Sends once more what the users' sockets got last, as after a lost connection. */
  replay(): void
  /** What happens when an order of a kind is paid; its answer becomes the order's result. */
  deliveries: Record<string, (world: World, order: Order) => Fields>
  log(line: string): void
}

export interface Upstream {
  baseUrl: string
  apiKey: string
  models: string[]
}
