import type { KeyboardInput, KeyPattern } from '../index.ts'
import { callInPage } from './pageScripts.ts'
import type { ProtocolSession } from './protocol.ts'

const WORLD = 'quelvar window'
const REPORT_NAME = 'quelvarReport'

type Report = Record<string, unknown>

/** A world of the shell's own in the window's page: the page's scripts neither see what runs there nor hear what it reports. */
export function createShellWorld(page: ProtocolSession, frameId: string, origin: string) {
  const listeners = new Map<string, Array<(details: Report) => void>>()
  let keys: KeyPattern[] = []
  let onKey: (input: KeyboardInput) => void = () => undefined

  const addWindowScript = () =>
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: callInPage('window', { reportName: REPORT_NAME, keys, isMac: process.platform === 'darwin', origin }),
      worldName: WORLD,
    })
  let windowScript = addWindowScript()
  const prepared = Promise.all([
    windowScript,
    // Bindings exist only while this is on.
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: REPORT_NAME, executionContextName: WORLD }),
  ])

  const onReport = (kind: string, listener: (details: Report) => void) => {
    listeners.set(kind, [...(listeners.get(kind) ?? []), listener])
  }
  page.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== REPORT_NAME) return
    const report = JSON.parse(payload) as { kind: string } & Report
    for (const listener of listeners.get(report.kind) ?? []) listener(report)
  })
  onReport('key', ({ input }) => onKey(input as KeyboardInput))

  const run = async (expression: string) => {
    const { executionContextId } = await page.send('Page.createIsolatedWorld', { frameId, worldName: WORLD })
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression,
      contextId: executionContextId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as unknown
  }

  return {
    prepared,
    onReport,
    run,
    takeKeys(next: KeyPattern[], listener: (input: KeyboardInput) => void): void {
      keys = next
      onKey = listener
      const old = windowScript
      windowScript = addWindowScript()
      old.then(
        ({ identifier }) => page.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier }),
        () => undefined,
      )
      run(`globalThis.quelvarTakeKeys?.(${JSON.stringify(keys)})`).catch(() => undefined)
    },
  }
}
