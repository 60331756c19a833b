import type { Microphone } from '../index.ts'

/**
 * The system's permission belongs to the browser's program, and the system asks when the page first listens. Only a
 * packaged program could ask ahead of that, so nothing stands in the page's way here.
 */
export const createMicrophone = (): Microphone => ({ status: async () => 'granted', request: async () => true })
