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
  /** The model endpoint behind this one, when the user named one. */
  upstream: Upstream | undefined
  log(line: string): void
}

export interface Upstream {
  baseUrl: string
  apiKey: string
  models: string[]
}
