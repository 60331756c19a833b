import type { Launcher } from '#bridge/index.ts'

/** The host's methods. One that the running bridge lacks is undefined, so every call asks first: `launcher().resize?.(…)`. */
export const launcher = (): Partial<Launcher> => (globalThis as { launcher?: Partial<Launcher> }).launcher ?? {}
