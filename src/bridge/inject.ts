import type { RunSettings } from './index.ts'
import { buildLauncher, type Transport } from './script.ts'

// Built into one classic script. The shell gives `transport`, the host writes `settings` in front.
declare const transport: Transport
declare const settings: RunSettings

Object.defineProperty(globalThis, 'launcher', { value: buildLauncher(transport, settings), enumerable: true })
