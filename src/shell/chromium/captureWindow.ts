import type { CaptureWindow, CaptureWindowOptions } from '../index.ts'
import type { ProtocolConnection } from './protocol.ts'

export function createCaptureWindows({ connection }: { connection: ProtocolConnection }) {
  return {
    owns: (_target: { targetId: string }) => false,
    open: async ({ partition }: CaptureWindowOptions): Promise<CaptureWindow> => {
      await connection.browser.send('Browser.getVersion')
      throw new Error(`A capture window for ${partition} cannot be opened yet`)
    },
  }
}
