import type { BuildValues } from './index.ts'
import { buildLauncher, type Transport } from './script.ts'

// Built into one classic script. The shell gives `transport`, the host writes `buildValues` in front.
declare const transport: Transport
declare const buildValues: BuildValues

Object.defineProperty(globalThis, 'launcher', { value: buildLauncher(transport, buildValues), enumerable: true })
